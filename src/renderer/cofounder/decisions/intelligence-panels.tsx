/** What the co-founder suspects, has tried out and saw released: that is what its analyses go by. */

import type { UseQueryResult } from '@tanstack/react-query';
import { FlaskConical, Lightbulb, Tag } from 'lucide-react';
import type { ExperimentOutcome } from '#common/api/actions.ts';
import { formatPercent, formatRelativeTime } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useEvals, useHypotheses, useReleases } from '../data/observations.ts';
import { formatDue } from '../due-day.ts';

const OUTCOMES: Readonly<Record<ExperimentOutcome, string>> = {
  won: 'Worked',
  lost: 'Underperformed',
  neutral: 'No measurable change',
  inconclusive: 'Inconclusive',
  too_early: 'Measuring',
};

/** Draws nothing until there is something of the app to show. */
export function IntelligencePanels({ appId }: { appId: string }) {
  const hypotheses = useHypotheses(appId);
  const evals = useEvals(appId);
  const releases = useReleases(appId);
  const hasNews =
    hypotheses.data?.hypotheses.length || evals.data?.total || releases.data?.releases.length;
  if (!hasNews) return null;
  return (
    <div className="grid gap-4">
      <IntelligencePanel
        title="Open hypotheses"
        icon={Lightbulb}
        empty="Nothing to prove right now"
        query={hypotheses}
        rowsOf={(reply) =>
          reply.hypotheses.map(({ id, statement, confidence, due_at }) => {
            const sure = Math.round((confidence ?? 0) * 100);
            return {
              id,
              title: statement,
              meta: `${formatPercent(sure / 100, 0)} sure, verdict ${formatDue(due_at)}`,
            };
          })
        }
      />
      <IntelligencePanel
        title="Experiments"
        icon={FlaskConical}
        empty="No changes in the last 90 days"
        query={evals}
        rowsOf={(reply) =>
          reply.rows.map(({ id, title, changedAt, outcome, summary }) => ({
            id,
            title,
            meta: joined(formatRelativeTime(changedAt), outcome && OUTCOMES[outcome], summary),
          }))
        }
      />
      <IntelligencePanel
        title="Releases"
        icon={Tag}
        empty="No releases on GitHub yet"
        query={releases}
        rowsOf={(reply) =>
          reply.releases.map((release) => ({
            id: release.id,
            title: release.release_name || release.tag_name,
            meta: joined(formatRelativeTime(release.published_at), release.correlation_summary),
          }))
        }
      />
    </div>
  );
}

const joined = (...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(' · ');

type IntelligencePanelProps<Reply> = {
  title: string;
  icon: Icon;
  /** In place of rows. */
  empty: string;
  query: UseQueryResult<Reply>;
  rowsOf: (reply: Reply) => { id: string; title: string; meta: string }[];
};

function IntelligencePanel<Reply>({
  title,
  icon,
  empty,
  query,
  rowsOf,
}: IntelligencePanelProps<Reply>) {
  const count = query.data ? rowsOf(query.data).length : 0;
  return (
    <DashboardPanel
      title={title}
      action={count > 0 && <code className="text-caption text-faint">{count}</code>}
      bodyClassName="max-h-60 overflow-y-auto"
    >
      <QueryView
        query={query}
        dense
        loading={<Skeleton className="m-4 h-10" />}
        failure="Couldn't load this"
        isEmpty={(reply) => rowsOf(reply).length === 0}
        empty={<EmptyState dense tone="plain" icon={icon} title={empty} />}
      >
        {(reply) => (
          <ul aria-label={title} className="divide-y divide-border">
            {rowsOf(reply).map((row) => (
              <li key={row.id} className="grid gap-0.5 px-4 py-2">
                <span title={row.title} className="truncate font-medium">
                  {row.title}
                </span>
                <span title={row.meta} className="line-clamp-2 text-label text-muted">
                  {row.meta}
                </span>
              </li>
            ))}
          </ul>
        )}
      </QueryView>
    </DashboardPanel>
  );
}
