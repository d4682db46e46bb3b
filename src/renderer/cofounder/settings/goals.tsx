/** What the owner is aiming at, and whether it will be there in time. */

import { Plus } from 'lucide-react';
import { useState } from 'react';
import { type Goal, type GoalPace, METRIC_LABELS } from '#common/api/ledger.ts';
import { counted } from '#common/counted.ts';
import { AppOptionLabel, SegmentedProgress } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { type UserApp, useLiveApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useActiveGoals, useArchiveGoal } from '../data/ledger.ts';
import { formatGoalMetricValue, offTrackFirst, progressOf } from '../goal-metrics.ts';
import { GoalDialog } from './goal-dialog.tsx';

export function GoalsTab() {
  const { userId } = useSession();
  const apps = useLiveApps(userId).data ?? [];
  const archive = useArchiveGoal();
  const [edited, setEdited] = useState<Goal | 'new' | null>(null);
  return (
    <div className="grid gap-4">
      <div className="flex items-start justify-between gap-6">
        <p className="text-muted">
          Set the targets your co-founder works toward. Every briefing ranks its actions by
          contribution to these goals, brings their figures up to date, and gives you a heads-up
          when one falls behind.
        </p>
        <Button variant="outline" size="sm" onClick={() => setEdited('new')}>
          <Plus aria-hidden />
          New goal
        </Button>
      </div>
      <QueryView
        query={useActiveGoals()}
        loading={<Placeholders />}
        failure="Couldn't load goals"
        dense
        isEmpty={({ goals }) => goals.length === 0}
        empty={
          <EmptyState
            tone="dashed"
            dense
            title="No active goals yet"
            description="Give your co-founder a north star — e.g. “10,000 MRR by end of Q3”."
          />
        }
      >
        {({ goals }) => (
          <ul className="grid gap-3 xl:grid-cols-2">
            {offTrackFirst(goals).map((goal) => (
              <GoalCard
                key={goal.id}
                goal={goal}
                app={apps.find(({ app_id }) => String(app_id) === goal.appId)}
                onEdit={() => setEdited(goal)}
                onArchive={() => archive.mutateAsync({ id: goal.id })}
              />
            ))}
          </ul>
        )}
      </QueryView>
      {edited && (
        <GoalDialog
          apps={apps}
          existing={edited === 'new' ? null : edited}
          onClose={() => setEdited(null)}
        />
      )}
    </div>
  );
}

const Placeholders = () => (
  <div className="grid gap-3 xl:grid-cols-2">
    <Skeleton className="h-36 rounded-panel" />
    <Skeleton className="h-36 rounded-panel" />
  </div>
);

type GoalCardProps = {
  goal: Goal & { pace: GoalPace | null };
  app: UserApp | undefined;
  onEdit: () => void;
  onArchive: () => Promise<unknown>;
};

function GoalCard({ goal, app, onEdit, onArchive }: GoalCardProps) {
  const { label, metric, deadline, pace } = goal;
  const { current, percent, isOffTrack } = progressOf(goal);
  const target = formatGoalMetricValue(metric, goal.targetValue);
  const title = label || `${METRIC_LABELS[metric]} → ${target}`;
  return (
    <li>
      <Panel className="grid gap-3 bg-card">
        <header className="grid gap-1">
          <div className="flex items-start gap-1">
            <h3 className="flex min-w-0 flex-1 flex-wrap items-center gap-2 font-semibold wrap-anywhere">
              {title}
              {percent !== null && (
                <Badge variant={isOffTrack ? 'destructive' : 'muted'} size="sm">
                  {isOffTrack ? 'Off track' : 'On track'}
                </Badge>
              )}
            </h3>
            <Button variant="ghost" size="xs" onClick={onEdit}>
              Edit
            </Button>
            <ConfirmDialog
              title="Archive this goal?"
              description="Your co-founder no longer works toward it, and it leaves this list."
              confirmLabel="Archive"
              run={onArchive}
              trigger={
                <Button variant="ghost" size="xs">
                  Archive
                </Button>
              }
            />
          </div>
          <p className="flex flex-wrap items-center gap-x-1.5 text-label text-muted">
            {METRIC_LABELS[metric]} ·{' '}
            {goal.scope === 'portfolio' ? (
              'Portfolio'
            ) : app ? (
              <AppOptionLabel app={app} />
            ) : (
              `App ${goal.appId}`
            )}{' '}
            · Due {deadline}
          </p>
        </header>
        <SegmentedProgress value={percent ?? 0} destructive={isOffTrack} aria-label={title} />
        <footer className="flex flex-wrap justify-between gap-x-4 text-label tabular-nums">
          <span>
            {formatGoalMetricValue(metric, current)} / {target}
            {percent !== null && ` (${formatPercent(percent / 100, 0)})`}
          </span>
          {pace && <span className="text-muted">{timeLeft(pace)}</span>}
        </footer>
      </Panel>
    </li>
  );
}

function timeLeft({ daysToDeadline, projectedMissDays }: GoalPace): string {
  const late = (projectedMissDays ?? 0) > 0 ? ` · ~${projectedMissDays}d late at this pace` : '';
  return `${counted(daysToDeadline, 'day')} left${late}`;
}
