/** Daily revenue by Apple Ads keyword, added up over all projects that the user's RevenueCat keys reach. */

import type { DayWindow } from '#bridge/local-data.ts';
import { addDays } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import {
  extractRevenueDailyBySegment,
  type RevenueDay,
  resolveRevenueSegmentId,
} from '#integrations/apple-ads/revenue-join.ts';
import { rcFetch } from '../local-data/revenuecat-api.ts';
import {
  fetchRevenueCatProjects,
  listRevenueCatKeys,
  mergeProjectsByKey,
  revenueCatKeyId,
} from '../local-data/revenuecat-keys.ts';
import { getCredentials } from './store.ts';

export type AttributedRevenue = {
  /** Null when it is unknown now, so that what is stored still counts. */
  rows: RevenueDay[] | null;
  problem?: string;
};

/** The most keywords and days that one chart shows. */
const MAX_SEGMENTS = 200;
const MAX_CHART_DAYS = 365;

/** `currency` is that of the ad spend, so that the two can be set off against each other. */
export async function readAttributedRevenue(
  window: DayWindow,
  currency: string,
): Promise<AttributedRevenue> {
  const primary = (await getCredentials())?.revenueCat?.apiKey;
  const keys = new Map(
    [primary, ...(await listRevenueCatKeys())].flatMap((key) =>
      key ? [[revenueCatKeyId(key), key]] : [],
    ),
  );
  if (keys.size === 0) return { rows: null };
  try {
    const outcomes = await Promise.all(
      [...keys].map(async ([keyId, key]) => ({
        keyId,
        projects: await fetchRevenueCatProjects(key),
      })),
    );
    const sums = new Map<string, RevenueDay>();
    for (const { keyId, project } of mergeProjectsByKey(outcomes)) {
      const chart = `/projects/${encodeURIComponent(project.id)}/charts/revenue`;
      for (const row of await projectRevenue(keys.get(keyId) ?? '', chart, window, currency)) {
        const key = `${row.metric_date}|${row.segment_id}`;
        const sum = sums.get(key);
        if (sum) sum.revenue += row.revenue;
        else sums.set(key, row);
      }
    }
    return { rows: [...sums.values()] };
  } catch (error) {
    return { rows: null, problem: errorMessage(error) };
  }
}

async function projectRevenue(
  key: string,
  chart: string,
  window: DayWindow,
  currency: string,
): Promise<RevenueDay[]> {
  const segment = resolveRevenueSegmentId(await rcFetch(key, `${chart}/options`), 'keyword');
  if (!segment) return [];
  const rows: RevenueDay[] = [];
  for (let from = window.from; from <= window.to; from = addDays(from, MAX_CHART_DAYS)) {
    const end = addDays(from, MAX_CHART_DAYS - 1);
    const answer = await rcFetch(key, chart, {
      start_date: from,
      end_date: end < window.to ? end : window.to,
      resolution: 'day',
      segment,
      limit_num_segments: MAX_SEGMENTS,
      currency,
      aggregate: 'total',
    });
    rows.push(...extractRevenueDailyBySegment(answer, currency));
  }
  return rows;
}
