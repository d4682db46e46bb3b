/**
 * RevenueCat's figures as of the last sync, which answer at once and without RevenueCat's limits. Every
 * project is asked for by itself: added up, each app would have the revenue of all.
 */

import { monthlyChurn } from '#common/churn.ts';
import { addDays, isoDaysAgo } from '#common/days.ts';
import { meanOf, medianOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { supabase } from '#server/database/client.ts';
import type { ChartPoint, SyncedChart } from './charts.ts';

/** Credentials name one. */
export type RevenueCatProject = {
  ownerEmail: string;
  /** Null until a sync has asked the key what it reaches: then nothing is stored either. */
  projectId: string | null;
};

export type OverviewMetric = {
  id: string;
  name: string;
  description: string | null;
  value: number;
  unit: string | null;
  period: string | null;
};

/** Null when nothing is stored. */
export async function loadRevenueCatOverviewFromCache({
  ownerEmail,
  projectId,
}: RevenueCatProject): Promise<OverviewMetric[] | null> {
  if (!projectId) return null;
  const { data } = await supabase
    .from('revenuecat_overview_snapshots')
    .select('metric_id, name, description, unit, period, value')
    .eq('owner_email', ownerEmail)
    .eq('project_id', projectId)
    .order('metric_id');
  if (data.length === 0) return null;
  return data.map(({ metric_id: id, name, value, ...metric }) => ({
    id,
    name: name ?? id,
    value: Number(value),
    ...metric,
  }));
}

/** Oldest first, both days included; null when nothing is stored. */
export async function loadRevenueCatChartSeriesFromCache(
  project: RevenueCatProject,
  chart: SyncedChart,
  { startDate, endDate }: { startDate?: string | undefined; endDate?: string | undefined } = {},
): Promise<ChartPoint[] | null> {
  const points = await readCharts(project, [chart], startDate);
  const wanted = points
    .filter(({ metricDate }) => !endDate || metricDate <= endDate)
    .map(({ metricDate, value }) => ({ metricDate, value }));
  return wanted.length > 0 ? wanted : null;
}

export type RetentionSummary = {
  trialConversionPct: number | null;
  /** Of one day. */
  churnRatePct: number | null;
  churnDay: string | null;
  avgChurnPct30d: number | null;
  /** Of an ordinary day, with two decimals: days on which many leave don't change it. */
  usualChurnPct: number | null;
  monthlyChurnPct: number | null;
  netSubscribers30d: number | null;
  activeSubscriptions: number | null;
};

const RETENTION_DAYS = 40;

export async function loadRevenueCatRetentionFromCache(
  project: RevenueCatProject,
): Promise<RetentionSummary> {
  const charts = ['churn', 'actives', 'trial_conversion'] as const;
  const points = await readCharts(project, charts, isoDaysAgo(RETENTION_DAYS));
  const of = (wanted: SyncedChart) => points.filter(({ chart }) => chart === wanted);
  return {
    trialConversionPct: meanNormalizedPct(of('trial_conversion')),
    churnRatePct: normalizeChurnRatePct(latestChartValue(of('churn'))),
    churnDay: of('churn').at(-1)?.metricDate ?? null,
    avgChurnPct30d: meanNormalizedPct(of('churn')),
    usualChurnPct: usualChurnPct(of('churn')),
    monthlyChurnPct: monthlyChurnPct(of('churn')),
    netSubscribers30d: seriesDelta(of('actives'), 30),
    activeSubscriptions: latestChartValue(of('actives')),
  };
}

async function readCharts(
  { ownerEmail, projectId }: RevenueCatProject,
  charts: readonly SyncedChart[],
  startDate?: string,
): Promise<(ChartPoint & { chart: string })[]> {
  if (!projectId) return [];
  const stored = supabase
    .from('revenuecat_chart_daily_metrics')
    .select('chart_name, metric_date, value')
    .eq('owner_email', ownerEmail)
    .eq('project_id', projectId)
    .in('chart_name', charts);
  const { data } = await (startDate ? stored.gte('metric_date', startDate) : stored).order(
    'metric_date',
  );
  return data.map(({ chart_name: chart, metric_date: metricDate, value }) => ({
    chart,
    metricDate,
    value: Number(value),
  }));
}

// Figures out of a series

export function latestChartValue(points: readonly ChartPoint[]): number | null {
  return points.findLast(({ value }) => Number.isFinite(value))?.value ?? null;
}

/** A share of 1 as a percentage with one decimal; what is larger is one already. */
export function normalizeChurnRatePct(rate: number | null | undefined): number | null {
  if (rate === null || rate === undefined) return null;
  return Math.round(rate * (rate <= 1 ? 1000 : 10)) / 10;
}

/** Of the last 30 points. */
export function meanNormalizedPct(points: readonly ChartPoint[]): number | null {
  const mean = meanOf(points.slice(-30).map(({ value }) => normalizeChurnRatePct(value) ?? 0));
  return mean === null ? null : rounded(mean, 1);
}

/** Of the last 30 points, which tell the shares that single days lost. */
export function monthlyChurnPct(points: readonly ChartPoint[]): number | null {
  const daily = meanOf(points.slice(-30).map(({ value }) => value));
  return daily === null ? null : rounded(monthlyChurn(daily) * 100, 1);
}

/** Of the last 30 points. */
export const usualChurnPct = (points: readonly ChartPoint[]): number | null =>
  points.length > 0
    ? rounded(medianOf(points.slice(-30).map(({ value }) => value)) * 100, 2)
    : null;

/** How a level has changed within so many days, or since the first point when that is later. */
export function seriesDelta(points: readonly ChartPoint[], days: number): number | null {
  const last = points.at(-1);
  if (!last || points.length < 2) return null;
  const day = addDays(last.metricDate, -days);
  const prior = points.findLast(({ metricDate }) => metricDate <= day) ?? points[0];
  return Math.round(last.value - (prior?.value ?? 0));
}
