/** What the daily reports of a vendor add up to, day by day, for whoever syncs them. */

import { trimmedText } from '#common/loose-values.ts';
import type { UsdRates } from '#integrations/exchange-rates.ts';
import { gunzipped } from '#node/request.ts';
import type { AscResource } from './client/request.ts';
import {
  type AscSalesDailyRow,
  type AscSkuCatalog,
  ascDailyRow,
  parseSalesTsv,
  parseSubscriptionTsv,
  type SalesBooks,
} from './sales-reports.ts';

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
  books: SalesBooks,
  day: string,
  report: Buffer,
  rates: UsdRates,
): boolean {
  const rows = books.daily.size;
  parseSalesTsv(books, day, gunzipped(report).toString('utf8'), rates);
  return books.daily.size > rows;
}

export const bookSubscriptions = (books: SalesBooks, day: string, report: Buffer): void =>
  parseSubscriptionTsv(books, day, gunzipped(report).toString('utf8'));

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
