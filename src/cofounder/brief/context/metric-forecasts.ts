/** Where an app's downloads and revenue are heading if nothing changes. */

import type { Forecast } from '#common/daily-report-schemas.ts';
import { spanInWords } from '#common/day-span.ts';
import { isoDaysAgo } from '#common/days.ts';
import { grouped, meanOf, meanOfKnown, moneyText } from '#common/figures.ts';
import { changeOf, type DailyFigure } from '#common/periods.ts';
import { type AppInItsStore, readStoreHistory } from '../../figures/store-history.ts';
import { type DailyPoint, holtWintersForecast, WEEK } from './daily-series-models.ts';

export type MetricSeries = {
  metricPath: string;
  label: string;
  /** In US dollars, or else a number of people. */
  isMoney: boolean;
  /** Oldest first. */
  values: DailyPoint[];
};

const HORIZON_DAYS = 14;
const LOOK_BACK_DAYS = 90;

/** The share of days with a sales report from which on these tell how revenue goes. */
const MIN_REVENUE_COVERAGE = 0.6;

/** Three weeks show which of their days repeat themselves. */
const DAYS_WITH_A_WEEK = 21;

/** Of the newest days that the store has told of; none where a forecast from them would be over by now. */
export async function loadMetricSeries(app: AppInItsStore): Promise<MetricSeries[]> {
  const { downloads, revenue } = await readStoreHistory(app, LOOK_BACK_DAYS);
  const isGoogle = app.platform === 'google';
  const isRevenueKnown = (revenue?.days ?? 0) >= (downloads?.days ?? 0) * MIN_REVENUE_COVERAGE;
  return [
    {
      metricPath: isGoogle ? 'play.installs' : 'asc.downloads',
      label: isGoogle ? 'Google Play installs' : 'App Store downloads',
      isMoney: false,
      values: currentDays(downloads),
    },
    {
      metricPath: isGoogle ? 'play.revenue' : 'asc.revenue',
      label: isGoogle ? 'Google Play revenue' : 'App Store proceeds',
      isMoney: true,
      values: isRevenueKnown ? currentDays(revenue) : [],
    },
  ];
}

const currentDays = (figure: DailyFigure | null) =>
  figure && figure.to > isoDaysAgo(HORIZON_DAYS) ? figure.series : [];

export const projectionOf = (values: readonly DailyPoint[], days: number) =>
  holtWintersForecast(values, days, { isWeekly: values.length >= DAYS_WITH_A_WEEK });

/** Its last week against the newest known one. Null where the figures follow no pattern. */
export function forecastOf({ metricPath, label, isMoney, values }: MetricSeries): Forecast | null {
  const projection = projectionOf(values, HORIZON_DAYS);
  const last = projection?.points.at(-1);
  if (!projection?.isConfident || !last) return null;
  const week = projection.points.slice(-WEEK);
  const foretold = (name: 'value' | 'lo80' | 'hi80') =>
    meanOf(week.map((point) => point[name])) ?? 0;
  const end = { value: foretold('value'), lo80: foretold('lo80'), hi80: foretold('hi80') };
  const now = values.slice(-WEEK).map(({ value }) => value);
  // Weekends differ: without a day that could not be read, the same weekday goes on both sides.
  const sameDays = week.flatMap(({ value }, day) => (now[day] == null ? [] : value));
  const change = changeOf(meanOfKnown(now), meanOf(sameDays));
  const until = spanInWords({ from: last.date, to: last.date });
  const [about, least, most] = [end.value, end.lo80, end.hi80].map((value) =>
    isMoney ? moneyText(value) : grouped(Math.round(value)),
  );
  const offBy = Math.max(projection.fitMape, projection.lastWeekMape);
  return {
    metricPath,
    label,
    horizonDays: HORIZON_DAYS,
    expected: `${label} expected to ${describeDirection(change)} until ${until}: about ${about} a day, between ${least} and ${most}.`,
    ifNothingChanges: `If nothing changes: about ${about} a day by ${until}.`,
    confidence: offBy < 10 ? 'high' : offBy < 20 ? 'medium' : 'low',
  };
}

/** Of a change in per cent; null is one from nothing. */
function describeDirection(change: number | null): string {
  if (change === null) return 'remain near zero';
  if (Math.abs(change) < 5) return 'stay roughly flat';
  if (change > 0) return change >= 25 ? 'grow strongly' : 'grow modestly';
  return change <= -25 ? 'drop sharply' : 'drift down';
}
