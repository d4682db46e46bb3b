import type { CofounderRun } from '#common/api/runs.ts';
import { counted } from '#common/counted.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { useActions } from './data/actions.ts';
import { usePreferences } from './data/preferences.ts';
import { useReports, useRuns } from './data/runs.ts';

type Tone = 'text-success' | 'text-warning' | 'text-muted';

const WAITING = '…';

type CofounderSidebarStatsProps = { collapsed: boolean; onOpenActions: () => void };

/** In the window's sidebar: whether the co-founder is at work, what it did, and how much waits for the owner. */
export function CofounderSidebarStats({ collapsed, onOpenActions }: CofounderSidebarStatsProps) {
  const settings = usePreferences();
  const { data: preferences } = settings;
  // The chat proposes changes before any settings are saved.
  const actions = useActions({
    status: 'proposed',
    limit: 5,
    enabled: preferences !== undefined,
  });
  const isStatusUnknown = useLoadError(settings) !== null;
  const hasFailed = useLoadError(actions) !== null || isStatusUnknown;
  const { data } = actions;
  const count = data && (data.total ?? data.actions.length);
  const isCountUnknown = count === undefined && hasFailed;
  const pending = `${count ?? WAITING} pending`;

  const isSetUp = Boolean(preferences);
  const newest = useRuns({ limit: 1, enabled: isSetUp }).data?.runs[0];
  const status = isStatusUnknown ? NO_STATUS : statusOf(preferences, newest);
  const reports = useReports({ limit: 1, enabled: isSetUp }).data?.total;
  const summary = [
    status.value,
    isCountUnknown ? 'proposals not loaded' : pending,
    ...(newest ? [`last run ${formatRelativeTime(newest.started_at)}${outcomeOf(newest)}`] : []),
    ...(reports ? [counted(reports, 'report')] : []),
  ].join(' · ');
  return (
    <Tooltip>
      <TooltipTrigger
        aria-label={summary}
        onClick={onOpenActions}
        className={cx(
          'flex items-center gap-2 rounded-control text-caption whitespace-nowrap tabular-nums',
          collapsed && 'size-8 justify-center',
          isCountUnknown ? NO_STATUS.tone : status.tone,
        )}
      >
        <span aria-hidden className="size-2 shrink-0 rounded-full bg-current" />
        {!collapsed && Boolean(count) && <span className="text-warning">{pending}</span>}
      </TooltipTrigger>
      <TooltipContent side="right">{summary}</TooltipContent>
    </Tooltip>
  );
}

const outcomeOf = ({ status }: CofounderRun) => (status === 'failed' ? ' (failed)' : '');

const NO_STATUS = { value: 'Settings not loaded', tone: 'text-warning' } as const;

/** Undefined while they load, null for an owner who hasn't saved any. */
function statusOf(
  preferences: { enabled: boolean } | null | undefined,
  newest: CofounderRun | undefined,
): { value: string; tone: Tone } {
  if (preferences === undefined) return { value: WAITING, tone: 'text-muted' };
  if (preferences === null) return { value: 'Setup', tone: 'text-muted' };
  if (!preferences.enabled) return { value: 'Paused', tone: 'text-warning' };
  return { value: 'Active', tone: newest?.status === 'failed' ? 'text-warning' : 'text-success' };
}
