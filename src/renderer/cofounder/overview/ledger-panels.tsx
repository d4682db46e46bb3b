/** What the owner is aiming at and has promised, as far as the co-founder keeps track of it. */

import type { ReactNode } from 'react';
import type { GoalMetric } from '#common/api/ledger.ts';
import { AppIcon, SegmentedProgress } from '#renderer/data/app-labels.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricGrid } from '#renderer/ui/layout/tiles.tsx';
import { useActiveGoals, useOpenCommitments } from '../data/ledger.ts';
import { isOverdue } from '../due-day.ts';
import { CofounderLink, cofounderPath } from '../navigation.tsx';

const SHOWN = 4;

type HeadingLinkProps = { href: string; children: ReactNode };

/** At the end of a panel's heading. */
export const HeadingLink = ({ href, children }: HeadingLinkProps) => (
  <CofounderLink href={href} className="text-label text-muted hover:text-foreground">
    {children}
  </CofounderLink>
);

/** To where the owner sets what the panel shows. */
export const ManageLink = ({ tab }: { tab: string }) => (
  <HeadingLink href={cofounderPath({ section: 'settings', search: { tab } })}>Manage →</HeadingLink>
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

const MONEY_METRICS: readonly GoalMetric[] = ['mrr', 'revenue'];

export const formatGoalMetricValue = (metric: GoalMetric, value: number): string =>
  MONEY_METRICS.includes(metric) ? formatUsd(value) : formatNumber(value);

/** Draws nothing without any goal. */
export function GoalsProgressPanel({ appById }: { appById: ReadonlyMap<string, UserApp> }) {
  const goals = useActiveGoals().data?.goals.slice(0, SHOWN) ?? [];
  if (goals.length === 0) return null;
  const columns = goals.length === 4 ? '4' : goals.length === 3 ? '3' : '2';
  return (
    <DashboardPanel title="Defined goals" action={<ManageLink tab="goals" />}>
      <MetricGrid columns={columns} className="p-4">
        {goals.map((goal) => {
          const { metric, pace, appId } = goal;
          const percent = Math.min(
            Math.max(Math.round((pace?.progressFraction ?? 0) * 100), 0),
            100,
          );
          const isOffTrack = pace?.onTrack === false;
          const label = goal.label ?? metric.toUpperCase();
          const current = goal.currentValue ?? goal.baselineValue ?? 0;
          return (
            <KpiTile
              key={goal.id}
              label={label}
              trailing={
                <span className={isOffTrack ? 'text-destructive' : 'text-muted'}>{percent}%</span>
              }
              value={
                <>
                  {formatGoalMetricValue(metric, current)}
                  <span className="text-label text-muted">
                    {' '}
                    / {formatGoalMetricValue(metric, goal.targetValue)}
                  </span>
                </>
              }
              footer={
                <span className="grid gap-2">
                  <SegmentedProgress value={percent} destructive={isOffTrack} aria-label={label} />
                  {(pace || appId) && (
                    <span className="flex items-center justify-between">
                      {pace ? formatDaysLeft(pace.daysToDeadline) : <span />}
                      {appId && <AppIcon size="sm" app={appById.get(appId)} appId={appId} />}
                    </span>
                  )}
                </span>
              }
            />
          );
        })}
      </MetricGrid>
    </DashboardPanel>
  );
}

/** Draws nothing without any promise. */
export function CommitmentsPanel() {
  const commitments = useOpenCommitments().data?.commitments.slice(0, SHOWN) ?? [];
  if (commitments.length === 0) return null;
  return (
    <DashboardPanel title="Your commitments" action={<ManageLink tab="commitments" />}>
      <ul className="divide-y divide-border">
        {commitments.map(({ id, body, dueAt }) => (
          <li key={id} className="flex items-center justify-between gap-4 px-4 py-2">
            <span title={body} className="truncate">
              {body}
            </span>
            {dueAt && (
              <span className="shrink-0 text-label text-muted">
                {isOverdue(dueAt) ? (
                  <span className="text-destructive">overdue</span>
                ) : (
                  dueAt.slice(0, 10)
                )}
              </span>
            )}
          </li>
        ))}
      </ul>
    </DashboardPanel>
  );
}
