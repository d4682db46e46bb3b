import { TrendingUp, TriangleAlert } from 'lucide-react';
import type { AnalyticsRange, AnomalyAlert } from '#common/analytics.ts';
import { isServerAppKey } from '#common/api/analytics.ts';
import { counted } from '#common/counted.ts';
import { formatDay, formatPercent } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useAnalyticsAnomalies } from '../data/views.ts';

const SHOWN = 4;

const METRIC_LABELS: Readonly<Record<string, string>> = {
  installs: 'Installs',
  revenue: 'Revenue',
  trials: 'Trials',
  conversion: 'Conversion',
};

export const newestAlerts = (alerts: readonly AnomalyAlert[]): AnomalyAlert[] =>
  alerts.toSorted((one, other) => other.day.localeCompare(one.day)).slice(0, SHOWN);

type AnomaliesBannerProps = {
  appId: string;
  range: AnalyticsRange;
  /** The figures below are those of a part; these never are. */
  isFiltered: boolean;
};

/** A day that isn't over is compared with nothing. */
export const useUnusualDays = (appId: string, range: AnalyticsRange) =>
  useAnalyticsAnomalies(appId, range === 'today' ? '7d' : range);

/** Nothing while every day was like the others. */
export function AnomaliesBanner({ appId, range, isFiltered }: AnomaliesBannerProps) {
  const query = useUnusualDays(appId, range);
  if (!query.data) return <LoadFailure what="unusual days" query={query} />;
  const { alerts } = query.data;
  if (alerts.length === 0) return null;
  const hasDrop = alerts.some(({ direction }) => direction === 'drop');
  const days = new Set(alerts.map(({ day }) => day)).size;
  return (
    <Panel tone={hasDrop ? 'warning' : 'success'} padding="sm" className="grid gap-2">
      <p className="flex flex-wrap items-center gap-1.5">
        {hasDrop ? (
          <TriangleAlert aria-hidden className="size-3.5 text-warning" />
        ) : (
          <TrendingUp aria-hidden className="size-3.5 text-success" />
        )}
        <span className="font-semibold">{counted(days, 'unusual day')}</span>
        <span className="text-label text-muted">
          {alerts.length > SHOWN && '· the newest below '}· far from the 14-day median
          {isFiltered && ' of the whole app'}
          {!isServerAppKey(appId) && ', also sent to your Alerts bot on Telegram'}
        </span>
      </p>
      <ul className="grid gap-1 text-label">
        {newestAlerts(alerts).map(({ day, metric, direction, changePct, message }) => (
          <li key={`${day} ${metric}`} className="flex items-center gap-2">
            <Badge size="sm" variant={direction === 'drop' ? 'warning' : 'success'}>
              {METRIC_LABELS[metric] ?? metric} {changePct > 0 && '+'}
              {formatPercent(changePct / 100)}
            </Badge>
            <span className="min-w-0 flex-1 truncate" title={message}>
              {message}
            </span>
            <span className="shrink-0 text-muted">{formatDay(day)}</span>
          </li>
        ))}
      </ul>
    </Panel>
  );
}
