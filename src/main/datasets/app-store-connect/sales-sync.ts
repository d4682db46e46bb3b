/** Downloads, revenue and active subscriptions of each App Store app, from the daily vendor reports. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import { pMap } from '#common/p-map.ts';
import { isPassingFailure } from '#common/service-error.ts';
import {
  type AscDayOutcome,
  outcomeOfFailure,
} from '#integrations/app-store-connect/client/day-outcome.ts';
import { AppStoreConnectError } from '#integrations/app-store-connect/client/error.ts';
import { downloadDailyReport } from '#integrations/app-store-connect/client/reports.ts';
import { listAllAscApps } from '#integrations/app-store-connect/client/resources.ts';
import type { AscCredentials } from '#integrations/app-store-connect/client/token.ts';
import {
  bookSales,
  bookSubscriptions,
  keepSubscriptions,
  skuCatalogFrom,
} from '#integrations/app-store-connect/sales-books.ts';
import {
  type AscSkuCatalog,
  ascDailyRow,
  openBooks,
  type SalesBooks,
} from '#integrations/app-store-connect/sales-reports.ts';
import { getUsdRates } from '#integrations/exchange-rates.ts';
import { getMeta, setMeta } from '#main/databases/connector-store.ts';
import { SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { syncDays } from '#main/datasets/sync-days.ts';
import { REPORT_CONCURRENCY, requireAscCreds, requireVendorNumber } from '../sync-engine.ts';
import { inAppleWords } from './failure-words.ts';
import { daysToAsk, noteReadDays } from './read-reports.ts';
import {
  listAscMetricApps,
  noteMissingAscDays,
  readAscDaily,
  replaceAscMetricsForDates,
} from './rows.ts';

/** A report that isn't out yet counts as empty. */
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

export async function syncAscMetrics({
  days,
  download = downloadDailyReport,
}: {
  days?: number;
  download?: typeof downloadDailyReport;
} = {}): Promise<AscSalesSummary> {
  const credentials = await requireAscCreds();
  const vendorNumber = await requireVendorNumber();
  const { dates: asked, ...window } = syncDays(days, 30);
  const report = { name: 'sales', vendorNumber } as const;
  const dates = daysToAsk(report, asked);
  const catalog = await skuCatalogOf(credentials);
  const isListed = catalog.size > 0;
  const books = openBooks(catalog);

  const salesRead = countProgress('Sales and downloads', dates.length, 'day');
  const told = await pMap(dates, REPORT_CONCURRENCY, async (date): Promise<AscDayOutcome> => {
    try {
      const [report, rates] = await Promise.all([
        download(credentials, vendorNumber, date, 'SALES'),
        getUsdRates(date),
      ]);
      return { date, status: bookSales(books, date, report, rates) ? 'ok' : 'empty' };
    } catch (error) {
      return outcomeOfFailure(date, error);
    } finally {
      salesRead();
    }
  });
  const sales = withLateReports(told);

  const subscriptionsRead = countProgress('Active subscriptions', dates.length, 'day');
  const subscriptions = await pMap(
    dates,
    REPORT_CONCURRENCY,
    async (date): Promise<AscDayOutcome> => {
      try {
        const report = await download(credentials, vendorNumber, date, 'SUBSCRIPTION');
        bookSubscriptions(books, date, report);
        return { date, status: 'ok' };
      } catch (error) {
        // The day's sales still count, and so do the subscriptions that the last good sync stored.
        keepSubscriptions(books, readAscDaily(date, date));
        return outcomeOfFailure(date, error);
      } finally {
        subscriptionsRead();
      }
    },
  );

  // All others keep what the last good sync stored.
  const settled = sales.filter(
    ({ date, status }) =>
      status === 'ok' || (status === 'empty' && readAscDaily(date, date).length === 0),
  );
  const newest = settled.at(-1)?.date ?? '';
  markDay(books, newest);
  const fetched = new Set(settled.map(({ date }) => date));
  const isFetched = (row: { metric_date: string }) => fetched.has(row.metric_date);
  const dailyRows = [...books.daily.values()].filter(isFetched);
  const countryRows = [...books.countries.values()].filter(isFetched);
  replaceAscMetricsForDates([...fetched], dailyRows, countryRows);
  // Purchases of unlisted apps are filed under others, and what can't be converted is left out.
  if (isListed && books.amounts.unsupported.size === 0) {
    const isKnown = ({ status }: AscDayOutcome) => status === 'ok' || status === 'empty';
    noteReadDays(
      report,
      dates.filter((_, place) =>
        [sales[place], subscriptions[place]].every((outcome) => outcome && isKnown(outcome)),
      ),
    );
  }
  const unread = sales.filter(
    ({ date, status }) => status === 'error' || (status === 'pending' && date < newest),
  );
  const missing = unread.map(({ date }) => ({ appId: '', day: date }));
  noteMissingAscDays('asc_daily_metrics', window.from, missing);
  const errors = errorsOf(sales);
  return {
    ok: errors.failed.size === 0,
    ...window,
    dailyRows: dailyRows.length,
    countryRows: countryRows.length,
    rows: dailyRows.length + countryRows.length,
    sales: tallyOf(sales),
    subscriptions: tallyOf(subscriptions),
    errorsSample: errors.sample,
    failures: [
      ...errors.failures((days) => `Sales of ${counted(days.length, 'day')}`, inAppleWords),
      ...errorsOf(subscriptions).failures(
        (days) => `Active subscriptions of ${counted(days.length, 'day')}`,
        inAppleWords,
      ),
      ...[...books.amounts.unsupported].map((currency) => ({
        message: `Sales in ${currency} aren't among the proceeds: its exchange rate isn't known.`,
        kind: null,
      })),
    ],
  };
}

/** After sales on so many days in a row, as many without a report are late rather than without sales. */
const REGULAR_DAYS = 7;

/** Apple answers alike for a day without sales and for one whose report is late. */
function withLateReports(outcomes: readonly AscDayOutcome[]): AscDayOutcome[] {
  const recent = isoDaysAgo(REGULAR_DAYS);
  const stored = readAscDaily(addDays(recent, -REGULAR_DAYS), isoDaysAgo(1));
  const sold = new Set([
    ...outcomes.flatMap(({ date, status }) => (status === 'ok' ? date : [])),
    ...stored.flatMap((row) => (row.downloads + row.iap_count > 0 ? row.metric_date : [])),
  ]);
  const lastSold = [...sold].sort().at(-1) ?? '';
  const isRegular =
    lastSold >= recent &&
    daysBetween(addDays(lastSold, 1 - REGULAR_DAYS), lastSold).every((day) => sold.has(day));
  return outcomes.map((outcome) =>
    isRegular && outcome.status === 'empty' && outcome.date > lastSold
      ? { date: outcome.date, status: 'pending' }
      : outcome,
  );
}

/** How far the figures reach is told by their newest row: a last day without sales needs one too. */
function markDay({ daily }: SalesBooks, day: string): void {
  const rows = [...daily.values()];
  if (!day || rows.some((row) => row.metric_date === day)) return;
  for (const { app_apple_id, app_name } of [...listAscMetricApps(), ...rows]) {
    ascDailyRow(daily, app_apple_id, app_name, day);
  }
}

function errorsOf(outcomes: readonly AscDayOutcome[]): SyncErrors {
  const errors = new SyncErrors();
  for (const outcome of outcomes) {
    if (outcome.status === 'error') errors.add(outcome.date, outcome.error);
  }
  return errors;
}

function tallyOf(outcomes: readonly AscDayOutcome[]): Tally {
  const tally = { ok: 0, empty: 0, error: 0 };
  for (const { status } of outcomes) tally[status === 'pending' ? 'empty' : status] += 1;
  return tally;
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
