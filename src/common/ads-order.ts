/** In which order rows of ad figures stand: by what they cost, or by what they brought. */

import type { AdsPerformanceRow } from './ads-payloads.ts';

export type AdsOrderKey =
  'spend' | 'taps' | 'impressions' | 'installs' | 'avgCpa' | 'avgCpt' | 'ttr' | 'revenue' | 'roas';

export type AdsOrder = { key: AdsOrderKey; isDescending: boolean };

export const COSTLIEST_FIRST: AdsOrder = { key: 'spend', isDescending: true };

const AMOUNTS: readonly AdsOrderKey[] = ['spend', 'avgCpa', 'avgCpt', 'revenue'];

/** What can't be ranked stands last: the unknown, and amounts in other currencies than the totals. */
export function inAdsOrder(
  rows: readonly AdsPerformanceRow[],
  { key, isDescending }: AdsOrder,
  currency: string | undefined,
): AdsPerformanceRow[] {
  const rankOf = (row: AdsPerformanceRow) => {
    const isForeign = AMOUNTS.includes(key) && row.currency !== currency;
    return row[key] === null ? 2 : Number(isForeign);
  };
  const sign = isDescending ? -1 : 1;
  return rows.toSorted(
    (one, other) =>
      rankOf(one) - rankOf(other) ||
      sign * ((one[key] ?? 0) - (other[key] ?? 0)) ||
      other.spend - one.spend,
  );
}
