/** Where an app's downloads and revenue are heading if nothing changes. */

import type { Forecast } from '#common/daily-report-schemas.ts';
import { isoDaysAgo } from '#common/days.ts';
import { moneyText } from '#common/figures.ts';
import { supabase } from '#server/database/client.ts';
import { PLAY_INSTALL_COLUMNS, reportedInstalls } from '../../figures/google-play-days.ts';
import { type DailyPoint, holtWintersForecast } from './daily-series-models.ts';

export type MetricSeries = {
  metricPath: string;
  label: string;
  /** In US dollars, or else a number of people. */
  isMoney: boolean;
  /** Oldest first. */
  values: DailyPoint[];
};

type ForecastTarget =
  | { platform: 'google'; ownerEmail: string; packageName: string }
  | { platform: 'apple'; userId: string; appId: string };

const HORIZON_DAYS = 14;
const LOOK_BACK_DAYS = 90;

/** The share of days with a sales report from which on these tell how revenue goes. */
const MIN_REVENUE_COVERAGE = 0.6;

/** Three weeks show which of their days repeat themselves. */
const DAYS_WITH_A_WEEK = 21;

export const loadMetricSeries = (target: ForecastTarget): Promise<MetricSeries[]> =>
  target.platform === 'google'
    ? loadGooglePlaySeries(target)
    : loadDownloadAndRevenueSeries(target);

export const projectionOf = (values: readonly DailyPoint[], days: number) =>
  holtWintersForecast(values, days, { isWeekly: values.length >= DAYS_WITH_A_WEEK });

async function loadDownloadAndRevenueSeries({
  userId,
  appId,
}: {
  userId: string;
  appId: string;
}): Promise<MetricSeries[]> {
  const { data } = await supabase
    .from('asc_daily_metrics')
    .select('metric_date, downloads, revenue')
    .eq('user_id', userId)
    .eq('app_apple_id', appId)
    .gte('metric_date', isoDaysAgo(LOOK_BACK_DAYS))
    .order('metric_date');
  const valuesOf = (column: 'downloads' | 'revenue') =>
    data.map((row) => ({ date: row.metric_date, value: row[column] ?? 0 }));
  return [
    {
      metricPath: 'asc.downloads',
      label: 'Downloads',
      isMoney: false,
      values: valuesOf('downloads'),
    },
    { metricPath: 'asc.revenue', label: 'Revenue', isMoney: true, values: valuesOf('revenue') },
  ];
}

async function loadGooglePlaySeries({
  ownerEmail,
  packageName,
}: {
  ownerEmail: string;
  packageName: string;
}): Promise<MetricSeries[]> {
  const { data } = await supabase
    .from('google_play_daily_metrics')
    .select(`metric_date, ${PLAY_INSTALL_COLUMNS}, estimated_revenue`)
    .eq('owner_email', ownerEmail)
    .eq('package_name', packageName)
    .gte('metric_date', isoDaysAgo(LOOK_BACK_DAYS))
    .order('metric_date');
  const valuesOf = (read: (row: (typeof data)[number]) => number | null) =>
    data.flatMap((row) => {
      const value = read(row);
      return value === null ? [] : { date: row.metric_date, value };
    });
  const revenue = valuesOf((row) => row.estimated_revenue);
  const isRevenueKnown = revenue.length >= data.length * MIN_REVENUE_COVERAGE;
  return [
    {
      metricPath: 'play.installs',
      label: 'Installs',
      isMoney: false,
      values: valuesOf(reportedInstalls),
    },
    {
      metricPath: 'play.revenue',
      label: 'Revenue',
      isMoney: true,
      values: isRevenueKnown ? revenue : [],
    },
  ];
}

/** Null where the figures follow no pattern. */
export function forecastOf({ metricPath, label, isMoney, values }: MetricSeries): Forecast | null {
  const projection = projectionOf(values, HORIZON_DAYS);
  const [baseline, end] = [values.at(-1)?.value ?? 0, projection?.points.at(-1)];
  if (!projection?.isConfident || !end) return null;
  const change = baseline === 0 ? null : ((end.value - baseline) / baseline) * 100;
  const perDay = (value: number) => `${isMoney ? moneyText(value) : number(value)}/day`;
  const range = `${isMoney ? moneyText(end.lo80) : number(end.lo80)}–${perDay(end.hi80)}`;
  const course =
    change === null
      ? 'stays roughly flat (~'
      : `${change >= 0 ? 'rises' : 'falls'} ~${Math.abs(Math.round(change))}% to ~`;
  const { fitMape } = projection;
  return {
    metricPath,
    label,
    horizonDays: HORIZON_DAYS,
    expected: `${label} expected to ${describeDirection(change)} over the next ${HORIZON_DAYS}d. Best estimate: ${perDay(end.value)} (range ${range}; daily values, not a 7d total).`,
    ifNothingChanges: `If nothing changes, ${label.toLowerCase()} ${course}${perDay(end.value)} by ${end.date}${change === null ? ')' : ''}.`,
    confidence: fitMape < 10 ? 'high' : fitMape < 20 ? 'medium' : 'low',
  };
}

const number = (value: number) => value.toLocaleString('en-US', { maximumFractionDigits: 0 });

/** Of a change in per cent; null is one from nothing. */
function describeDirection(change: number | null): string {
  if (change === null) return 'remain near zero';
  if (Math.abs(change) < 5) return 'stay roughly flat';
  if (change > 0) return change >= 25 ? 'grow strongly' : 'grow modestly';
  return change <= -25 ? 'drop sharply' : 'drift down';
}
