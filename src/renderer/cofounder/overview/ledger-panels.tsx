/** What the owner is aiming at and has promised, as far as the co-founder keeps track of it. */

import type { ReactNode } from 'react';
import { type Commitment, METRIC_LABELS } from '#common/api/ledger.ts';
import { AppIcon, SegmentedProgress } from '#renderer/data/app-labels.tsx';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { formatDateLong, formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { useActiveGoals, useOpenCommitments } from '../data/ledger.ts';
import { isOverdue } from '../due-day.ts';
import { formatGoalMetricValue, offTrackFirst, progressOf } from '../goal-metrics.ts';
import { CofounderLink, cofounderPath } from '../navigation.tsx';

const SHOWN = 4;

type HeadingLinkProps = { href: string; children: ReactNode };

/** At the end of a panel's heading. */
export const HeadingLink = ({ href, children }: HeadingLinkProps) => (
  <CofounderLink href={href} className="text-label text-muted hover:text-foreground">
    {children}
  </CofounderLink>
);

type ManageLinkProps = {
  tab: string;
  /** How many there are, of which the panel may show the first. */
  count?: number;
};

/** To where the owner sets what the panel shows. */
export const ManageLink = ({ tab, count = 0 }: ManageLinkProps) => (
  <HeadingLink href={cofounderPath({ section: 'settings', search: { tab } })}>
    {count > SHOWN ? `All ${formatNumber(count)}` : 'Manage'} →
  </HeadingLink>
);

const DAYS_A_MONTH = 30.44;
const LONG_DAYS = 45;

/** "3d overdue", "Due today", "2 months left". */
export function formatDaysLeft(days: number): string {
  if (days < 0) return `${-days}d overdue`;
  if (days === 0) return 'Due today';
  const isLong = days >= LONG_DAYS;
  const count = isLong ? Math.round(days / DAYS_A_MONTH) : days;
  return `${count} ${isLong ? 'month' : 'day'}${count === 1 ? '' : 's'} left`;
}

/** Draws nothing without any goal. */
export function GoalsProgressPanel({ appById }: { appById: ReadonlyMap<string, UserApp> }) {
  const goals = offTrackFirst(useActiveGoals().data?.goals ?? []);
  if (goals.length === 0) return null;
  return (
    <DashboardSection
      title="Defined goals"
      action={<ManageLink tab="goals" count={goals.length} />}
    >
      <MetricStrip>
        {goals.slice(0, SHOWN).map((goal) => {
          const { metric, pace, appId } = goal;
          const { current, percent, isOffTrack } = progressOf(goal);
          const label = goal.label ?? METRIC_LABELS[metric];
          const app = appById.get(appId ?? '');
          return (
            <KpiTile
              key={goal.id}
              label={label}
              trailing={
                percent !== null && (
                  <span className={isOffTrack ? 'text-destructive' : 'text-muted'}>{percent}%</span>
                )
              }
              value={formatGoalMetricValue(metric, current)}
              footer={
                <span className="grid gap-2">
                  <span className="grid">
                    <span>of {formatGoalMetricValue(metric, goal.targetValue)}</span>
                    {pace && <span>{formatDaysLeft(pace.daysToDeadline)}</span>}
                  </span>
                  <SegmentedProgress
                    value={percent ?? 0}
                    destructive={isOffTrack}
                    aria-label={label}
                  />
                  <span className="flex min-h-5 items-center gap-1.5">
                    {appId && <AppIcon size="sm" app={app} appId={appId} />}
                    <span className="truncate">{appId ? app && appTitle(app) : 'All apps'}</span>
                  </span>
                </span>
              }
            />
          );
        })}
      </MetricStrip>
    </DashboardSection>
  );
}

/** Those without a day come last. */
const soonestFirst = (commitments: readonly Commitment[]): Commitment[] =>
  commitments.toSorted((one, other) =>
    one.dueAt && other.dueAt
      ? one.dueAt.localeCompare(other.dueAt)
      : Number(!one.dueAt) - Number(!other.dueAt),
  );

/** Draws nothing without any promise. */
export function CommitmentsPanel() {
  const commitments = soonestFirst(useOpenCommitments().data?.commitments ?? []);
  if (commitments.length === 0) return null;
  return (
    <DashboardSection
      title="Your commitments"
      action={<ManageLink tab="commitments" count={commitments.length} />}
    >
      <ul className="divide-y divide-border rounded-panel border border-border bg-card">
        {commitments.slice(0, SHOWN).map(({ id, body, dueAt }) => (
          <li key={id} className="flex items-center justify-between gap-4 px-3 py-2">
            <span title={body} className="truncate">
              {body}
            </span>
            {dueAt && (
              <span className="shrink-0 text-label text-muted">
                {isOverdue(dueAt) ? (
                  <span className="text-destructive">overdue</span>
                ) : (
                  formatDateLong(dueAt.slice(0, 10))
                )}
              </span>
            )}
          </li>
        ))}
      </ul>
    </DashboardSection>
  );
}
