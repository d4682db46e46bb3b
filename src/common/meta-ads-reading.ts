/** What Meta ads cost, as the core API tells it page by page: for syncs and for the screens. */

import type { MetaAdAccount, MetaAdsConnectionStatus } from './ad-connections.ts';
import {
  type AdsIntelligencePayload,
  mapMetaInsightsToAdsPayload,
  mapMetaObjectsToAdsPayload,
  mergeMetaAdsPayloads,
} from './ads-payloads.ts';
import { isoDaysAgo } from './days.ts';
import { asArray, fieldsOf, type LooseRecord, trimmedText } from './loose-values.ts';

const LISTS = { campaign: '/campaigns', adset: '/adsets', ad: '/ads' } as const;

export type MetaLevel = keyof typeof LISTS;

export const META_LEVELS = Object.keys(LISTS) as MetaLevel[];

type Query = Record<string, string | undefined>;

/** Answers what the API's envelope holds. */
export type AskMetaApi = <Answer>(path: string, query?: Query) => Promise<Answer>;

export type MetaAccount = Pick<MetaAdAccount, 'id' | 'name' | 'currency'>;

/** Those that the owner works with. */
export async function readMetaAccounts(ask: AskMetaApi): Promise<MetaAccount[]> {
  const status = await ask<MetaAdsConnectionStatus>('/credentials/status');
  if (!status.connected) throw new Error('Meta Ads is not connected.');
  const { selectedAdAccounts: chosen, defaultAdAccountId: id } = status;
  const accounts = chosen.length > 0 || !id ? chosen : [{ id, name: status.defaultAdAccountName }];
  if (accounts.length === 0) {
    throw new Error(
      'Meta Ads is connected, but no ad accounts are selected. Pick one or more ad accounts in Ads integrations.',
    );
  }
  const stored = await ask<MetaAdAccount[]>('/ad-accounts/stored');
  return accounts.map(
    (account) => stored.find((one) => one.id === account.id) ?? { ...account, currency: null },
  );
}

type MetaLevelReading = {
  payload: AdsIntelligencePayload;
  /** Why names, budgets and states are missing; the figures count without them. */
  listError: unknown;
};

export async function readMetaLevel(
  ask: AskMetaApi,
  level: MetaLevel,
  days: number,
  { id, currency }: MetaAccount,
): Promise<MetaLevelReading> {
  const range = { since: isoDaysAgo(days - 1), until: isoDaysAgo(0) };
  const [insights, objects] = await Promise.allSettled([
    readAll(ask, '/insights', { targetType: 'ad_account', level, ...range, adAccountId: id }),
    readAll(ask, LISTS[level], { adAccountId: id }),
  ]);
  if (insights.status === 'rejected') throw insights.reason;
  const figures = mapMetaInsightsToAdsPayload(insights.value, level, days);
  if (objects.status === 'rejected') return { payload: figures, listError: objects.reason };
  const listed = mapMetaObjectsToAdsPayload(objects.value, level, days, currency ?? undefined);
  return { payload: mergeMetaAdsPayloads(figures, listed), listError: null };
}

const PAGE = '200';

async function readAll(
  ask: AskMetaApi,
  path: string,
  query: Query,
): Promise<{ data: LooseRecord[] }> {
  const rows: LooseRecord[] = [];
  let after: string | undefined;
  do {
    const page = await ask<LooseRecord>(path, { limit: PAGE, ...query, after });
    rows.push(...asArray(page.data).map(fieldsOf));
    const { next, cursors } = fieldsOf(page.paging);
    after = next ? (trimmedText(fieldsOf(cursors).after) ?? undefined) : undefined;
  } while (after);
  return { data: rows };
}
