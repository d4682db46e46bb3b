import { cx } from '#renderer/ui/cx.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { useActions } from './data/actions.ts';
import { usePreferences } from './data/preferences.ts';

type Stat = { label: string; value: string; tone: 'text-success' | 'text-warning' | 'text-muted' };

const WAITING = '…';

/** In the window's sidebar: whether the co-founder is at work, and how much waits for the owner. */
export function CofounderSidebarStats({ collapsed }: { collapsed: boolean }) {
  const { data: preferences } = usePreferences();
  const isSetUp = Boolean(preferences);
  const { data } = useActions({ status: 'proposed', limit: 5, enabled: isSetUp });
  const count = data && (data.total ?? data.actions.length);
  const pending = String(count ?? WAITING);
  const status = statusOf(preferences);
  const stats: Stat[] = [
    { label: 'Status', ...status },
    { label: 'Pending actions', value: pending, tone: count ? 'text-warning' : 'text-muted' },
  ];

  if (collapsed) {
    const summary = `${status.value} · ${pending} pending`;
    return (
      <Tooltip>
        <TooltipTrigger
          aria-label={summary}
          className="grid size-8 place-items-center rounded-control"
        >
          <span className={cx('size-2 rounded-full bg-current', status.tone)} />
        </TooltipTrigger>
        <TooltipContent side="right">{summary}</TooltipContent>
      </Tooltip>
    );
  }
  return (
    <dl className="grid grid-cols-2 gap-2 px-2 py-1.5 tabular-nums">
      {stats.map(({ label, value, tone }) => (
        <Tooltip key={label}>
          <TooltipTrigger asChild>
            <div>
              <dt className="truncate text-caption text-muted">{label}</dt>
              <dd className={cx('truncate text-label', tone)}>{value}</dd>
            </div>
          </TooltipTrigger>
          <TooltipContent side="top">{`${label}: ${value}`}</TooltipContent>
        </Tooltip>
      ))}
    </dl>
  );
}

/** Undefined while they load, null for an owner who hasn't saved any. */
function statusOf(preferences: { enabled: boolean } | null | undefined): Omit<Stat, 'label'> {
  if (preferences === undefined) return { value: WAITING, tone: 'text-muted' };
  if (preferences === null) return { value: 'Setup', tone: 'text-muted' };
  return preferences.enabled
    ? { value: 'Active', tone: 'text-success' }
    : { value: 'Paused', tone: 'text-warning' };
}
