/** RevenueCat's charts: what each is called where, and the value of each day in an answer. */

import { isoDay } from '#common/days.ts';
import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  parseNumber,
} from '#common/loose-values.ts';
import type { Reading } from '#common/periods.ts';

/** What a sync keeps, under the names by which it is kept. */
export const REVENUECAT_SYNCED_CHARTS = [
  'revenue',
  'proceeds',
  'mrr',
  'actives',
  'trials',
  'customers_new',
  'churn',
  'trial_conversion',
] as const;

export type SyncedChart = (typeof REVENUECAT_SYNCED_CHARTS)[number];

const API_NAMES = new Map([
  ['trial_conversion', 'trial_conversion_rate'],
  ['active_subscriptions', 'actives'],
]);

/** How RevenueCat is asked for a chart, which we call by another name. */
export function rcChartRequest(chart: string): { name: string; selectors?: string } {
  if (chart === 'proceeds') {
    return { name: 'revenue', selectors: JSON.stringify({ revenue_type: 'proceeds' }) };
  }
  return { name: API_NAMES.get(chart) ?? chart };
}

/** Null for a chart that no sync keeps. */
export function resolveSyncedChartName(chart: string): SyncedChart | null {
  const nameOf = (wanted: string) => REVENUECAT_SYNCED_CHARTS.find((name) => name === wanted);
  return nameOf(chart) ?? nameOf(rcChartRequest(chart).name) ?? null;
}

export type ChartPoint = {
  metricDate: string;
  /** Rates are shares of 1. */
  value: number;
};

/** Of points without gaps, oldest first. */
export const readingOf = (points: readonly ChartPoint[]): Reading => {
  const [first, last] = [points[0], points.at(-1)];
  return {
    known: first && last ? { from: first.metricDate, to: last.metricDate } : null,
    days: new Map(points.map(({ metricDate, value }) => [metricDate, value])),
  };
};

export function parseRcChartDailyPoints(chart: LooseRecord): ChartPoint[] {
  const read = chartPointReader(chart);
  return asArray(chart.values).flatMap((entry) => read(entry) ?? []);
}

/** All measures of a chart, one row for each complete period: its first day and a value a measure. */
export function rcChartTable(chart: LooseRecord) {
  const entries = asArray(chart.values).map(fieldsOf);
  const complete = entries.filter(({ incomplete }) => incomplete !== true);
  const periods = Map.groupBy(complete, ({ cohort }) => dayOf(cohort));
  return {
    measures: asArray(chart.measures).map((measure) => {
      const { display_name: name, unit } = fieldsOf(measure);
      return `${name} (${unit})`;
    }),
    values: [...periods].map(([day, own]) => [day, ...own.map(({ value }) => value)]),
  };
}

/**
 * Reads one entry of the chart's values; null for one that says nothing of its figure. A chart has
 * several measures: of churn and trials the rate is wanted, of the others the first.
 */
export function chartPointReader(chart: LooseRecord): (entry: unknown) => ChartPoint | null {
  // An older form has a column for each, which it calls segments.
  const measures = asArray(chart.measures ?? chart.segments).map(fieldsOf);
  const rate = measures.findIndex(({ unit }) => unit === '%');
  const wanted = Math.max(rate, 0);
  const pointOf = (time: unknown, value: unknown): ChartPoint | null => {
    const metricDate = dayOf(time);
    const number = parseNumber(value) ?? 0;
    return metricDate ? { metricDate, value: rate < 0 ? number : number / 100 } : null;
  };
  return (entry) => {
    if (Array.isArray(entry)) {
      const [time, ...values] = entry;
      return pointOf(time, values[measures.length > 0 ? wanted : values.length - 1]);
    }
    const record = asRecord(entry);
    // More may still come: a day has just begun, or its trials still run.
    if (!record || record.incomplete === true) return null;
    if ((record.measure ?? wanted) !== wanted) return null;
    return pointOf(record.cohort ?? record.date ?? record.timestamp, record.value);
  };
}

/** Periods come as days, as times, or as seconds or milliseconds since 1970. */
function dayOf(time: unknown): string | null {
  if (typeof time === 'string' && /^\d{4}-\d{2}-\d{2}/.test(time)) return time.slice(0, 10);
  const number = parseNumber(time);
  const instant = number === null ? Date.parse(String(time)) : number * (number > 1e12 ? 1 : 1000);
  return instant > 0 ? isoDay(instant) : null;
}
