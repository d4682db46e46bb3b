/** What the daily reports of a vendor add up to, day by day, for whoever syncs them. */

import { trimmedText } from '#common/loose-values.ts';
import type { UsdRates } from '#integrations/exchange-rates.ts';
import { gunzipped } from '#node/request.ts';
import type { AscResource } from './client/request.ts';
import {
  type AscCountryDailyRow,
  type AscFxStats,
  type AscSalesDailyRow,
  type AscSkuCatalog,
  ascDailyRow,
  newFxStats,
  parseSalesTsv,
  parseSubscriptionTsv,
} from './sales-reports.ts';

export type SalesBooks = {
  daily: Map<string, AscSalesDailyRow>;
  countries: Map<string, AscCountryDailyRow>;
  catalog: AscSkuCatalog;
  amounts: AscFxStats;
};

export const openBooks = (catalog: AscSkuCatalog): SalesBooks => ({
  daily: new Map(),
  countries: new Map(),
  catalog,
  amounts: newFxStats(),
});

export function skuCatalogFrom(
  apps: readonly Pick<AscResource, 'id' | 'attributes'>[],
): AscSkuCatalog {
  const catalog: AscSkuCatalog = new Map();
  for (const { id, attributes } of apps) {
    const sku = trimmedText(attributes?.sku);
    if (sku && id) catalog.set(sku, { id, name: trimmedText(attributes?.name) ?? sku });
  }
  return catalog;
}

/** Whether anything was sold that day; to be called before the day's subscriptions are booked. */
export function bookSales(
  { daily, countries, catalog, amounts }: SalesBooks,
  day: string,
  report: Buffer,
  rates: UsdRates,
): boolean {
  const rows = daily.size;
  const text = gunzipped(report).toString('utf8');
  parseSalesTsv(text, day, daily, countries, catalog, rates, amounts);
  return daily.size > rows;
}

export function bookSubscriptions(
  { daily, catalog }: SalesBooks,
  day: string,
  report: Buffer,
): void {
  parseSubscriptionTsv(gunzipped(report).toString('utf8'), day, daily, catalog);
}

/** Where Apple doesn't tell a day's subscriptions now, those count that it told before. */
export function keepSubscriptions(
  { daily }: SalesBooks,
  stored: readonly Omit<AscSalesDailyRow, 'downloads' | 'revenue' | 'iap_count'>[],
): void {
  for (const { app_apple_id, app_name, metric_date, subscriptions, trials } of stored) {
    if (subscriptions === 0 && trials === 0) continue;
    const row = ascDailyRow(daily, app_apple_id, app_name, metric_date);
    row.subscriptions = subscriptions;
    row.trials = trials;
  }
}
