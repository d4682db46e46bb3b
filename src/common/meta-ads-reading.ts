/** What Meta ads cost, as the core API tells it page by page: for syncs and for the screens. */

import type { MetaAdAccount } from './ad-connections.ts';
import {
  type AdsIntelligencePayload,
  coverageNote,
  inDollars,
  mapMetaInsightsToAdsPayload,
  mapMetaObjectsToAdsPayload,
  mergeMetaAdsPayloads,
} from './ads-payloads.ts';
import { type MetaInsightsLevel, type MetaPage, metaAdsRoutes } from './api/ad-networks.ts';
import type { AskApi } from './api/route.ts';
import { fieldsOf, type LooseRecord, trimmedText } from './loose-values.ts';
import { lastDaysIn } from './time-zones.ts';

export type MetaLevel = MetaInsightsLevel;

const LISTS = {
  campaign: metaAdsRoutes.listCampaigns,
  adset: metaAdsRoutes.listAdSets,
  ad: metaAdsRoutes.listAds,
} as const;

export const META_LEVELS = Object.keys(LISTS) as MetaLevel[];

export type MetaAccount = Pick<MetaAdAccount, 'id' | 'name' | 'currency'> &
  Partial<Pick<MetaAdAccount, 'timezone_name'>>;

/** Those that the owner works with, and how many there are in all. */
export async function readMetaAccounts(
  ask: AskApi,
): Promise<{ accounts: MetaAccount[]; known: number }> {
  const status = await ask(metaAdsRoutes.getStatus, {});
  if (!status.connected) throw new Error('Meta Ads is not connected.');
  const { selectedAdAccounts: chosen, defaultAdAccountId: id } = status;
  const accounts = chosen.length > 0 || !id ? chosen : [{ id, name: status.defaultAdAccountName }];
  if (accounts.length === 0) {
    throw new Error(
      'Meta Ads is connected, but no ad accounts are selected. Pick one or more ad accounts in Ads integrations.',
    );
  }
  const stored = await ask(metaAdsRoutes.listStoredAdAccounts, {});
  return {
    accounts: accounts.map(
      (account) => stored.find((one) => one.id === account.id) ?? { ...account, currency: null },
    ),
    known: stored.length,
  };
}

export const metaCoverage = (accounts: readonly MetaAccount[], known: number): string[] =>
  coverageNote(
    accounts.map(({ id, name }) => name ?? id),
    known,
    'ad accounts',
  );

type MetaLevelReading = {
  payload: AdsIntelligencePayload;
  /** Why names, budgets and states are missing; the figures count without them. */
  listError: unknown;
};

export async function readMetaLevel(
  ask: AskApi,
  level: MetaLevel,
  days: number,
  { id, currency, timezone_name: timeZone }: MetaAccount,
  /** Hears of each page of figures behind which there are more. */
  onRead?: (rows: number) => void,
): Promise<MetaLevelReading> {
  const window = lastDaysIn(timeZone, days);
  const range = { since: window.from, until: window.to };
  const [insights, objects] = await Promise.allSettled([
    readAll(
      (page) =>
        ask(metaAdsRoutes.getInsights, {
          ...{ targetType: 'ad_account', level, ...range, adAccountId: id, ...page },
        }),
      onRead,
    ),
    readAll((page) => ask(LISTS[level], { adAccountId: id, ...page })),
  ]);
  if (insights.status === 'rejected') throw insights.reason;
  const { unitsPerDollar } = insights.value;
  const figures = mapMetaInsightsToAdsPayload(insights.value, level, window);
  if (objects.status === 'rejected') {
    return { payload: inDollars(figures, unitsPerDollar), listError: objects.reason };
  }
  const listed = mapMetaObjectsToAdsPayload(objects.value, level, window, currency ?? undefined);
  const payload = mergeMetaAdsPayloads(figures, listed);
  return { payload: inDollars(payload, unitsPerDollar), listError: null };
}

const PAGE_SIZE = 200;

/** The first page, with the rows of all. */
async function readAll<Page extends MetaPage>(
  read: (page: { limit: number; after: string | undefined }) => Promise<Page>,
  onRead?: (rows: number) => void,
): Promise<Page> {
  const rows: LooseRecord[] = [];
  let first: Page | undefined;
  let after: string | undefined;
  do {
    const page = await read({ limit: PAGE_SIZE, after });
    first ??= page;
    rows.push(...page.data);
    const { next, cursors } = fieldsOf(page.paging);
    after = next ? (trimmedText(fieldsOf(cursors).after) ?? undefined) : undefined;
    if (after) onRead?.(page.data.length);
  } while (after);
  return { ...first, data: rows };
}
