/** What an ad account's money was worth when it was spent. */

import type { MetaAdAccount, MetaAdsConnection } from '#common/ad-connections.ts';
import { parseNumber } from '#common/loose-values.ts';
import { cache } from '#server/cache.ts';
import { unitsPerDollar } from '../exchange-rates.ts';
import { getMetaInsights } from './graph-operations.ts';
import { readAllPages } from './transport.ts';

const CACHE_MS = 30 * 60_000;

/** How many units of the account's currency a dollar bought on those days; null where nobody knows. */
export async function metaUnitsPerDollar(
  token: MetaAdsConnection,
  { id, currency }: Pick<MetaAdAccount, 'id' | 'currency'>,
  { since, until }: { since: string; until: string },
): Promise<number | null> {
  if (!currency || currency === 'USD') return unitsPerDollar(currency);
  const key = `meta-ads-days:${token.ownerEmail}:${id}:${since}:${until}`;
  const days = await cache.get(key, CACHE_MS, () =>
    readAllPages((page) =>
      getMetaInsights(token, 'ad_account', id, {
        ...{ fields: 'spend', since, until, timeIncrement: 1 },
        ...page,
      }),
    ),
  );
  const spent = days.map((day) => [String(day.date_start), parseNumber(day.spend) ?? 0] as const);
  return unitsPerDollar(currency, new Map(spent));
}
