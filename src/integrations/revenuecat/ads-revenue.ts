/** What a RevenueCat project earned through Apple Ads, day by day, split by campaign, ad group or keyword. */

import { addDays, type DayWindow } from '#common/days.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import type { AttributionLevel } from '../apple-ads/level-revenue.ts';
import {
  describeRcChartShape,
  extractRevenueDailyBySegment,
  MOST_SEGMENTS,
  type RevenueDay,
  resolveRevenueSegmentId,
} from '../apple-ads/revenue-chart.ts';
import { type ChartPoint, parseRcChartDailyPoints, rcChartRequest } from './charts.ts';
import { getChartData, getChartOptions, patientCall, type RevenueCatCall } from './client.ts';

const log = createLogger('revenuecat-ads');

/** The most that one chart shows. */
const MAX_CHART_DAYS = 365;

type LevelRevenue = {
  /** By which RevenueCat splits the revenue; null where it doesn't offer the level. */
  segmentId: string | null;
  /** RevenueCat didn't say which levels it offers. */
  isGuessed: boolean;
  rows: RevenueDay[];
};

type Wanted<Level extends AttributionLevel> = {
  levels: readonly Level[];
  window: DayWindow;
  /** That of the ad spend, so that the two can be set off against each other. */
  currency: string;
};

export async function readAdsRevenue<Level extends AttributionLevel>(
  apiKey: string,
  projectId: string,
  { levels, ...wanted }: Wanted<Level>,
): Promise<Map<Level, LevelRevenue>> {
  const call = patientCall();
  const offered = await getChartOptions(apiKey, projectId, 'revenue', call).catch((error) => {
    log.warn('chart options unknown, going on with the usual segments', error);
    return null;
  });
  const revenue = new Map<Level, LevelRevenue>();
  for (const level of levels) {
    const segmentId = resolveRevenueSegmentId(offered, level);
    const rows = segmentId ? await readSegment(apiKey, projectId, segmentId, wanted, call) : [];
    revenue.set(level, { segmentId, isGuessed: offered === null, rows });
  }
  return revenue;
}

async function readSegment(
  apiKey: string,
  projectId: string,
  segment: string,
  wanted: Omit<Wanted<AttributionLevel>, 'levels'>,
  call: RevenueCatCall,
): Promise<RevenueDay[]> {
  const split = { segment, limit_num_segments: String(MOST_SEGMENTS) };
  const charts = await readCharts(apiKey, projectId, split, wanted, call);
  const rows = charts.flatMap((chart) => extractRevenueDailyBySegment(chart, wanted.currency));
  if (rows.length === 0) {
    log.warn('rc attribution revenue empty', {
      segment,
      shape: describeRcChartShape(charts.at(-1)),
    });
  }
  return rows;
}

/** What a project earned in all, and what the stores left of it: a part of its revenue keeps that share. */
export async function readProjectTotals(
  apiKey: string,
  projectId: string,
  wanted: Omit<Wanted<AttributionLevel>, 'levels'>,
): Promise<Record<'revenue' | 'proceeds', ChartPoint[]>> {
  const call = patientCall();
  const read = async (chart: 'revenue' | 'proceeds') => {
    const { selectors } = rcChartRequest(chart);
    const charts = await readCharts(apiKey, projectId, { selectors }, wanted, call);
    return charts.flatMap(parseRcChartDailyPoints);
  };
  return { revenue: await read('revenue'), proceeds: await read('proceeds') };
}

/** One chart after the other, where one alone can't show all days. */
async function readCharts(
  apiKey: string,
  projectId: string,
  options: Parameters<typeof getChartData>[3],
  { window, currency }: Omit<Wanted<AttributionLevel>, 'levels'>,
  call: RevenueCatCall,
): Promise<LooseRecord[]> {
  const charts: LooseRecord[] = [];
  for (let from = window.from; from <= window.to; from = addDays(from, MAX_CHART_DAYS)) {
    const end = addDays(from, MAX_CHART_DAYS - 1);
    const days = { start_date: from, end_date: end < window.to ? end : window.to };
    const asked = { ...options, ...days, currency };
    charts.push(await getChartData(apiKey, projectId, 'revenue', asked, call));
  }
  return charts;
}
