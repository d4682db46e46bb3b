/** What ads cost and earned: Apple's from the local store, others also from the networks themselves. */

import { keepPreviousData, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import type { AdNetwork } from '#common/ad-connections.ts';
import type { AdsOrder } from '#common/ads-order.ts';
import {
  type AdsIntelligencePayload,
  type AdsPerformanceRow,
  mapTikTokPerformanceToAdsPayload,
  mergeAccountPayloads,
} from '#common/ads-payloads.ts';
import { metaAdsRoutes, tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { errorMessage } from '#common/error-message.ts';
import { sumOf } from '#common/figures.ts';
import { type MetaLevel, readMetaAccounts, readMetaLevel } from '#common/meta-ads-reading.ts';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { readInParts } from '#renderer/data/in-parts.ts';
import { LIVE_ADS_KEY } from './connections.ts';
import type { AdsLevel } from './levels.ts';

type AppleAds = {
  appId: string | null;
  days: number;
  level: AdsLevel;
  search: string;
  order: AdsOrder;
};

/** Of all apps for null. Another range, level or app comes without the page going blank. */
export function useAdsIntelligence(asked: AppleAds) {
  return useInfiniteQuery({
    queryKey: localDataKeys.adsIntelligence(asked),
    queryFn: ({ pageParam: offset, signal }) =>
      desktop().getKeywordIntelligence({ ...asked, offset }, signal),
    initialPageParam: 0,
    getNextPageParam: ({ rowCount }, pages) => {
      const loaded = sumOf(pages.map(({ rows }) => rows.length));
      return loaded < rowCount ? loaded : undefined;
    },
    select: ({ pages }) => pages[0] && { ...pages[0], rows: pages.flatMap((page) => page.rows) },
    placeholderData: keepPreviousData,
  });
}

const EXPORTED_AT_ONCE = 1000;

/** In parts: one large reply would hold up all others. */
export async function readAllAdsRows(asked: AppleAds): Promise<AdsPerformanceRow[]> {
  const rows: AdsPerformanceRow[] = [];
  let rowCount = 1;
  while (rows.length < rowCount) {
    const page = { ...asked, offset: rows.length, limit: EXPORTED_AT_ONCE };
    const part = await desktop().getKeywordIntelligence(page);
    if (part.rows.length === 0) break;
    rows.push(...part.rows);
    ({ rowCount } = part);
  }
  return rows;
}

/** The playbook judges keywords, whatever the table shows. */
export function useRoasWorkflow(appId: string | null, rangeDays: number) {
  return useQuery({
    queryKey: localDataKeys.roasWorkflow(appId, rangeDays),
    queryFn: ({ signal }) => desktop().getRoasWorkflow({ appId, days: rangeDays }, signal),
    placeholderData: keepPreviousData,
  });
}

/**
 * Of Meta or TikTok: as the network tells it now, for so many days up to today, or for null as the last
 * sync found it. Null when nothing is connected, or nothing was synced.
 */
export function useNetworkAds(network: AdNetwork, level: AdsLevel, rangeDays: number | null) {
  return useQuery({
    queryKey:
      rangeDays === null
        ? localDataKeys.networkAds(network, level)
        : [...LIVE_ADS_KEY, network, level, rangeDays],
    queryFn: () =>
      rangeDays === null ? readSynced(network, level) : readLive(network, level, rangeDays),
    placeholderData: keepPreviousData,
    retry: false,
  });
}

async function readSynced(
  network: AdNetwork,
  level: AdsLevel,
): Promise<AdsIntelligencePayload | null> {
  const { getMetaAdsIntelligenceLocal, getTikTokAdsIntelligenceLocal } = desktop();
  const read = network === 'meta_ads' ? getMetaAdsIntelligenceLocal : getTikTokAdsIntelligenceLocal;
  let first: AdsIntelligencePayload | null = null;
  const rows = await readInParts(async (offset) => {
    const part = await read({ level, offset });
    first ??= part;
    return part?.rows ?? [];
  });
  return first && { ...(first as AdsIntelligencePayload), rows };
}

async function readLive(
  network: AdNetwork,
  level: AdsLevel,
  days: number,
): Promise<AdsIntelligencePayload | null> {
  const { getStatus } = network === 'meta_ads' ? metaAdsRoutes : tiktokAdsRoutes;
  const { connected } = await callApi<object, { connected: boolean }>(getStatus, {});
  if (!connected) return null;
  if (network === 'meta_ads') return readMeta(level as MetaLevel, days);
  const performance = await callApi(tiktokAdsRoutes.getPerformance, { days, level });
  return mapTikTokPerformanceToAdsPayload(performance, level);
}

/** An account that refuses, such as a closed one, is named; the others are shown. */
async function readMeta(level: MetaLevel, days: number): Promise<AdsIntelligencePayload> {
  const accounts = await readMetaAccounts(callApi);
  const failures: unknown[] = [];
  const warnings = new Set<string>();
  const payloads = await Promise.all(
    accounts.map(async (account) => {
      try {
        const { payload, listError } = await readMetaLevel(callApi, level, days, account);
        if (listError) warnings.add(`Budgets and states are missing: ${errorMessage(listError)}`);
        return payload;
      } catch (error) {
        failures.push(error);
        warnings.add(`Without ${account.name ?? account.id}: ${errorMessage(error)}`);
        return null;
      }
    }),
  );
  const known = payloads.filter((payload) => payload !== null);
  if (known.length === 0) throw failures[0];
  const payload = mergeAccountPayloads(known);
  return { ...payload, warnings: [...payload.warnings, ...warnings] };
}
