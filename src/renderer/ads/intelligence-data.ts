/** What ads cost and earned: Apple's from the local store, others also from the networks themselves. */

import { keepPreviousData, useInfiniteQuery, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { KeywordIntelligencePage } from '#bridge/revenue.ts';
import type { AdNetwork } from '#common/ad-connections.ts';
import { type AdsOrder, type AdsPage, adsPage } from '#common/ads-order.ts';
import {
  type AdsIntelligencePayload,
  type AdsPerformanceRow,
  mergeAccountPayloads,
  tiktokCoverage,
} from '#common/ads-payloads.ts';
import { metaAdsRoutes, tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { errorMessage } from '#common/error-message.ts';
import { sumOf } from '#common/figures.ts';
import {
  type MetaLevel,
  metaCoverage,
  readMetaAccounts,
  readMetaLevel,
} from '#common/meta-ads-reading.ts';
import { readTikTokLevel } from '#common/tiktok-ads-reading.ts';
import { localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { LIVE_ADS_KEY } from './connections.ts';
import type { AdsLevel } from './levels.ts';

/** Which rows of a table, and how they stand. */
export type AdsTable = { level: AdsLevel; search: string; order: AdsOrder };

type AppleAds = AdsTable & { appId: string | null; days: number };

type ReadPage<Page> = (
  part: { offset: number; limit?: number },
  signal?: AbortSignal,
) => Promise<Page>;

const readApple =
  (asked: AppleAds): ReadPage<KeywordIntelligencePage> =>
  (part, signal) =>
    desktop().getKeywordIntelligence({ ...asked, ...part }, signal);

const readSynced =
  (network: AdNetwork, asked: AdsTable): ReadPage<AdsPage | null> =>
  (part) => {
    const { getMetaAdsIntelligenceLocal, getTikTokAdsIntelligenceLocal } = desktop();
    const isMeta = network === 'meta_ads';
    const read = isMeta ? getMetaAdsIntelligenceLocal : getTikTokAdsIntelligenceLocal;
    return read({ ...asked, ...part });
  };

/** Another range, level or app comes without the page going blank. */
const pagesOf = <Page extends AdsPage | null>(read: ReadPage<Page>) => ({
  queryFn: ({ pageParam: offset, signal }: { pageParam: number; signal: AbortSignal }) =>
    read({ offset }, signal),
  initialPageParam: 0,
  getNextPageParam: (last: Page, pages: Page[]) => {
    const loaded = sumOf(pages.map((page) => page?.rows.length ?? 0));
    return last && loaded < last.rowCount ? loaded : undefined;
  },
  select: ({ pages }: { pages: Page[] }) =>
    (pages[0] && { ...pages[0], rows: pages.flatMap((page) => page?.rows ?? []) }) as Page,
  placeholderData: keepPreviousData,
});

/** Of all apps for null. */
export const useAdsIntelligence = (asked: AppleAds) =>
  useInfiniteQuery({
    queryKey: localDataKeys.adsIntelligence(asked),
    ...pagesOf(readApple(asked)),
  });

/** Of Meta or TikTok, as the last sync found it; null when nothing was synced. */
export const useSyncedAds = (network: AdNetwork, asked: AdsTable, enabled: boolean) =>
  useInfiniteQuery({
    queryKey: localDataKeys.networkAds(network, asked),
    ...pagesOf(readSynced(network, asked)),
    enabled,
  });

const EXPORTED_AT_ONCE = 1000;

/** In parts: one large reply would hold up all others. */
async function readAll(read: ReadPage<AdsPage | null>): Promise<AdsPerformanceRow[]> {
  const rows: AdsPerformanceRow[] = [];
  let rowCount = 1;
  while (rows.length < rowCount) {
    const part = await read({ offset: rows.length, limit: EXPORTED_AT_ONCE });
    if (!part || part.rows.length === 0) break;
    rows.push(...part.rows);
    ({ rowCount } = part);
  }
  return rows;
}

export const readAllAdsRows = (asked: AppleAds) => readAll(readApple(asked));
export const readAllSyncedRows = (network: AdNetwork, asked: AdsTable) =>
  readAll(readSynced(network, asked));

/** The playbook judges keywords, whatever the table shows. */
export function useRoasWorkflow(appId: string | null, rangeDays: number) {
  return useQuery({
    queryKey: localDataKeys.roasWorkflow(appId, rangeDays),
    queryFn: ({ signal }) => desktop().getRoasWorkflow({ appId, days: rangeDays }, signal),
    placeholderData: keepPreviousData,
  });
}

/**
 * Of Meta or TikTok, as the network tells it now, for so many days up to today; null when it isn't connected.
 * `read` is how many rows have come so far where there are many.
 */
export function useLiveAds(
  network: AdNetwork,
  { level, ...shown }: AdsTable,
  days: number,
  enabled: boolean,
) {
  const [read, setRead] = useState(0);
  const query = useQuery({
    queryKey: [...LIVE_ADS_KEY, network, level, days],
    queryFn: () => {
      setRead(0);
      return readLive(network, level, days, (rows) => setRead((before) => before + rows));
    },
    placeholderData: keepPreviousData,
    retry: false,
    enabled,
  });
  const { data } = query;
  return { ...query, data: data && adsPage(data, { ...shown, limit: data.rows.length }), read };
}

async function readLive(
  network: AdNetwork,
  level: AdsLevel,
  days: number,
  onRead: (rows: number) => void,
): Promise<AdsIntelligencePayload | null> {
  if (network === 'meta_ads') {
    const { connected } = await callApi(metaAdsRoutes.getStatus, {});
    return connected ? readMeta(level as MetaLevel, days, onRead) : null;
  }
  const status = await callApi(tiktokAdsRoutes.getStatus, {});
  if (!status.connected) return null;
  const payload = await readTikTokLevel(callApi, { days, level });
  return { ...payload, warnings: [...tiktokCoverage(status), ...payload.warnings] };
}

/** An account that refuses, such as a closed one, is named; the others are shown. */
async function readMeta(
  level: MetaLevel,
  days: number,
  onRead: (rows: number) => void,
): Promise<AdsIntelligencePayload> {
  const { accounts, known: accountCount } = await readMetaAccounts(callApi);
  const failures: unknown[] = [];
  const warnings = new Set(metaCoverage(accounts, accountCount));
  const payloads = await Promise.all(
    accounts.map(async (account) => {
      try {
        const { payload, listError } = await readMetaLevel(callApi, level, days, account, onRead);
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
