/** In which order rows of ad figures stand: by what they cost, or by what they brought. */

import {
  type AdsIntelligencePayload,
  type AdsPerformanceRow,
  type AdsTotals,
  isNamed,
  totalsForAdsRows,
} from './ads-payloads.ts';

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

/** Which rows a page shows. */
export type AdsRowsQuery = {
  /** A part of the names that count. */
  search?: string;
  /** What cost most stands first unless it says otherwise. */
  order?: AdsOrder;
  offset?: number;
  limit?: number;
};

/** Totals are those of all rows that the search leaves. */
export type AdsPage<Payload extends AdsIntelligencePayload = AdsIntelligencePayload> = Payload & {
  /** How many the search leaves, of which `rows` are a part. */
  rowCount: number;
};

const PAGE_ROWS = 60;

/** The part of the rows that a page shows: thousands would take it seconds. */
export function adsPage<Payload extends AdsIntelligencePayload>(
  payload: Payload,
  { search = '', order = COSTLIEST_FIRST, offset = 0, limit = PAGE_ROWS }: AdsRowsQuery,
  totalsOf: (rows: readonly AdsPerformanceRow[]) => AdsTotals = totalsForAdsRows,
): AdsPage<Payload> {
  const { currency } = payload;
  const found = inAdsOrder(payload.rows.filter(isNamed(search)), order, currency);
  return {
    ...payload,
    // Amounts in other currencies have no place in a sum.
    ...(search && { totals: totalsOf(found.filter((row) => row.currency === currency)) }),
    rows: found.slice(offset, offset + limit),
    rowCount: found.length,
  };
}
