/** Downloads, revenue and active subscriptions of each App Store app, from the daily vendor reports. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { pMap } from '#common/p-map.ts';
import { isPassingFailure } from '#common/service-error.ts';
import { AppStoreConnectError } from '#integrations/app-store-connect/client/error.ts';
import {
  downloadDailyReport,
  nullWhenThereIsNone,
} from '#integrations/app-store-connect/client/reports.ts';
import { listAllAscApps } from '#integrations/app-store-connect/client/resources.ts';
import type { AscCredentials } from '#integrations/app-store-connect/client/token.ts';
import {
  bookSales,
  bookSubscriptions,
  keepSubscriptions,
  openBooks,
  skuCatalogFrom,
} from '#integrations/app-store-connect/sales-books.ts';
import type { AscSkuCatalog } from '#integrations/app-store-connect/sales-reports.ts';
import { getUsdRates } from '#integrations/exchange-rates.ts';
import { getMeta, setMeta } from '#main/databases/connector-store.ts';
import { SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { syncDays } from '#main/datasets/sync-days.ts';
import { REPORT_CONCURRENCY, requireAscCreds, requireVendorNumber } from '../sync-engine.ts';
import { inAppleWords } from './failure-words.ts';
import { noteMissingAscDays, readAscDaily, replaceAscMetricsForDates } from './rows.ts';

type Tally = { ok: number; empty: number; error: number };

type AscSalesSummary = {
  ok: boolean;
  days: number;
  from: string;
  to: string;
  dailyRows: number;
  countryRows: number;
  rows: number;
  sales: Tally;
  subscriptions: Tally;
  errorsSample: string[];
  failures: SyncFailure[];
};

export async function syncAscMetrics(options: { days?: number } = {}): Promise<AscSalesSummary> {
  const credentials = await requireAscCreds();
  const vendorNumber = await requireVendorNumber();
  const { dates, ...window } = syncDays(options.days, 30);
  const books = openBooks(await skuCatalogOf(credentials));
  const sales: Tally = { ok: 0, empty: 0, error: 0 };
  const subscriptions: Tally = { ok: 0, empty: 0, error: 0 };
  const errors = new SyncErrors();
  const subscriptionErrors = new SyncErrors();

  const salesRead = countProgress('Sales and downloads', dates.length, 'day');
  await pMap(dates, REPORT_CONCURRENCY, async (date) => {
    try {
      const [report, rates] = await Promise.all([
        downloadDailyReport(credentials, vendorNumber, date, 'SALES').catch(nullWhenThereIsNone),
        getUsdRates(date),
      ]);
      const hasSales = report && (await bookSales(books, date, report, rates));
      sales[hasSales ? 'ok' : 'empty'] += 1;
    } catch (error) {
      sales.error += 1;
      errors.add(date, error);
    }
    salesRead();
  });

  const subscriptionsRead = countProgress('Active subscriptions', dates.length, 'day');
  await pMap(dates, REPORT_CONCURRENCY, async (date) => {
    try {
      const report = await downloadDailyReport(
        credentials,
        vendorNumber,
        date,
        'SUBSCRIPTION',
      ).catch(nullWhenThereIsNone);
      if (report) bookSubscriptions(books, date, report);
      subscriptions[report ? 'ok' : 'empty'] += 1;
    } catch (error) {
      subscriptionErrors.add(date, error);
      // The day's sales still count, and so do the subscriptions that the last good sync stored.
      subscriptions.error += 1;
      keepSubscriptions(books, readAscDaily(date, date));
    }
    subscriptionsRead();
  });

  // A day that failed keeps what the last good sync stored.
  const isFetched = (row: { metric_date: string }) => !errors.failed.has(row.metric_date);
  const dailyRows = [...books.daily.values()].filter(isFetched);
  const countryRows = [...books.countries.values()].filter(isFetched);
  const fetched = dates.filter((date) => !errors.failed.has(date));
  replaceAscMetricsForDates(fetched, dailyRows, countryRows);
  const missing = [...errors.failed.keys()].map((day) => ({ appId: '', day }));
  noteMissingAscDays('asc_daily_metrics', window.from, missing);
  return {
    ok: sales.error === 0,
    ...window,
    dailyRows: dailyRows.length,
    countryRows: countryRows.length,
    rows: dailyRows.length + countryRows.length,
    sales,
    subscriptions,
    errorsSample: errors.sample,
    failures: [
      ...errors.failures((days) => `Sales of ${counted(days.length, 'day')}`, inAppleWords),
      ...subscriptionErrors.failures(
        (days) => `Active subscriptions of ${counted(days.length, 'day')}`,
        inAppleWords,
      ),
    ],
  };
}

const KNOWN_APPS = 'asc_apps_by_sku';

/**
 * A key for reports alone may not list apps: the reports then tell what they can. While Apple doesn't
 * answer, the last good list serves; without one purchases would be filed under wrong apps.
 */
async function skuCatalogOf(credentials: AscCredentials): Promise<AscSkuCatalog> {
  try {
    const catalog = skuCatalogFrom(await listAllAscApps(credentials));
    setMeta(KNOWN_APPS, JSON.stringify([...catalog]));
    return catalog;
  } catch (error) {
    if (error instanceof AppStoreConnectError && error.statusCode === 403) return new Map();
    const known = isPassingFailure(error) ? getMeta(KNOWN_APPS) : null;
    if (!known) throw error;
    return new Map(JSON.parse(known));
  }
}
