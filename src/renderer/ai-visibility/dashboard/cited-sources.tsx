/** On which sites the assistants' answers rest. */

import type { AiVisibilitySource, AiVisibilitySources } from '#common/ai-visibility.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { SiteIcon } from '#renderer/data/site-icon.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { Badge, EmptyState } from '#renderer/ui/states.tsx';
import { ModelMark } from '../reference/marks.tsx';

const SHOWN_APPS = 4;

export function CitedSourcesPanel({ sources: found }: { sources: AiVisibilitySources }) {
  const { answersTotal, answersWithCitations, ownerDomain, sources } = found;
  if (answersTotal === 0) return null;
  return (
    <DashboardSection
      title="Sources AI assistants cite"
      description="Sites the assistants used to answer your tracked queries at the last scan. Getting listed on them is the most direct way into their answers."
      action={
        <span className="text-label text-muted">
          {answersWithCitations}/{answersTotal} answers cited a source
        </span>
      }
    >
      {sources.length === 0 ? (
        <EmptyState
          dense
          tone="dashed"
          title="No sources cited yet"
          description="Only answers produced with web search return sources — Perplexity always searches, so enabling it in settings is the quickest way to see which sites the assistants trust for your queries."
        />
      ) : (
        <>
          <ul className="divide-y divide-border rounded-panel border border-border">
            {sources.map((source) => (
              <SourceRow key={source.domain} source={source} />
            ))}
          </ul>
          <div className="text-label text-muted">
            {answersWithCitations > 0 && answersWithCitations < answersTotal && (
              <p>
                Only answers produced with web search return sources, so answers without citations
                aren't reflected here.
              </p>
            )}
            {!ownerDomain && (
              <p>Link a website in an SEO project to see whether your own pages are cited.</p>
            )}
          </div>
        </>
      )}
    </DashboardSection>
  );
}

function SourceRow({ source }: { source: AiVisibilitySource }) {
  const { domain, url, title, count, citesOwner, appsMentioned, models } = source;
  const others = appsMentioned.length - SHOWN_APPS;
  const backed =
    appsMentioned.length > 0 &&
    `Backs ${appsMentioned.slice(0, SHOWN_APPS).join(', ')}${others > 0 ? ` +${others}` : ''}`;
  return (
    <li className={cx('flex items-center gap-3 px-4 py-2', citesOwner && 'bg-selected')}>
      <span className="w-8 shrink-0 text-right text-label text-muted tabular-nums">{count}×</span>
      <SiteIcon domain={domain} isPrivate={hostedService().isLocal} />
      <span className="grid min-w-0 flex-1">
        <span className="flex items-center gap-1.5">
          <a
            href={url}
            target="_blank"
            rel="noreferrer"
            title={url}
            className="truncate font-medium hover:underline"
          >
            {domain}
          </a>
          {citesOwner && (
            <Badge size="sm" variant="success">
              Your site
            </Badge>
          )}
        </span>
        {(backed || title) && (
          <span className="truncate text-label text-muted" title={title ?? undefined}>
            {backed || title}
          </span>
        )}
      </span>
      <span className="flex shrink-0 items-center gap-1.5">
        {models.map((model) => (
          <ModelMark key={model} model={model} isNamed />
        ))}
      </span>
    </li>
  );
}
