import { useState } from 'react';
import { type AiVisibilitySources, assistantLabel } from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { YouBadge } from '../reference/pieces.tsx';

type IntentSectionProps = { appId: string; intentId: string; country: string };

export const useIntentSources = (intent: IntentSectionProps) =>
  useApiQuery(aiVisibilityRoutes.getIntentSources, intent, { staleTime: MINUTE_MS });

const FIRST_SOURCES = 8;

/** The sites behind the answers to one intent. */
export function IntentSourcesSection(intent: IntentSectionProps) {
  const query = useIntentSources(intent);
  const { data } = query;
  return (
    <DashboardSection
      title={data ? `Sources cited (${data.sources.length})` : 'Sources cited'}
      action={
        Boolean(data?.answersTotal) && (
          <span className="text-label text-muted">
            {data?.answersWithCitations}/{data?.answersTotal} answers cited a source
          </span>
        )
      }
    >
      <QueryView
        dense
        query={query}
        loading={<LoadingState size="sm" label="Loading sources…" />}
        failure="Couldn't load sources"
        isEmpty={({ sources }) => sources.length === 0}
        empty={
          <EmptyState
            dense
            tone="dashed"
            title="No citations yet"
            description={
              data?.answersTotal === 0
                ? 'They come with the first answers to the prompts of this intent.'
                : 'ChatGPT, Claude and Gemini answer from memory; Perplexity is the model that shows its sources. Enable it in settings to see who the assistants trust here.'
            }
          />
        }
      >
        {(found) => <SourceList {...found} />}
      </QueryView>
    </DashboardSection>
  );
}

function SourceList({ sources, ownerDomain }: AiVisibilitySources) {
  const [isExpanded, setIsExpanded] = useState(false);
  const isCited = sources.some(({ citesOwner }) => citesOwner);
  return (
    <>
      {ownerDomain ? (
        <p className={cx('text-label', isCited ? 'text-success' : 'text-warning')}>
          Your site ({ownerDomain}) is {isCited ? 'cited' : 'never cited'} for this intent.
        </p>
      ) : (
        <p className="text-label text-muted">
          Link a website in an SEO project to see whether your own pages are cited.
        </p>
      )}
      <ul className="divide-y divide-border">
        {(isExpanded ? sources : sources.slice(0, FIRST_SOURCES)).map((source) => (
          <li key={source.domain} className="flex items-baseline gap-2.5 py-1.5 text-label">
            <span className="w-7 shrink-0 text-right text-muted tabular-nums">{source.count}×</span>
            <span className="grid min-w-0 flex-1">
              <span className="flex items-center gap-1.5">
                <a
                  href={source.url}
                  target="_blank"
                  rel="noreferrer"
                  title={source.url}
                  className="truncate font-medium hover:underline"
                >
                  {source.domain}
                </a>
                {source.citesOwner && <YouBadge />}
              </span>
              {source.title && <span className="truncate text-muted">{source.title}</span>}
            </span>
            <span className="shrink-0 text-faint max-md:hidden">
              {source.models.map(assistantLabel).join(' · ')}
            </span>
          </li>
        ))}
      </ul>
      {sources.length > FIRST_SOURCES && (
        <Button
          variant="ghost"
          size="xs"
          className="self-start"
          onClick={() => setIsExpanded(!isExpanded)}
        >
          {isExpanded ? 'Show fewer' : `Show all ${sources.length}`}
        </Button>
      )}
    </>
  );
}
