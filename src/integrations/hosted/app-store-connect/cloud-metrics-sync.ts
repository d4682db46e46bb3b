/**
 * Keeps the sales figures of one of the hosted service's owners. Nothing is lost when a run is cut off:
 * until its days are stored, the next one reads them again.
 */

import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import { normalizeEmail } from '#common/email.ts';
import { pMap } from '#common/p-map.ts';
import { ServiceError, type ServiceFailureKind } from '#common/service-error.ts';
import { getUsdRates, type UsdRates } from '#integrations/exchange-rates.ts';
import { createLogger } from '#node/logger.ts';
import { optional } from '#server/optional.ts';
import { refuseOnOwnersMachine } from '#server/store-accounts.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import {
  type AscDayOutcome,
  outcomeOfFailure,
} from '../../app-store-connect/client/day-outcome.ts';
import { downloadDailyReport } from '../../app-store-connect/client/reports.ts';
import { formatAscSyncErrorForUser } from '../../app-store-connect/client/sync-errors.ts';
import { getAscCredentialsFull } from '../../app-store-connect/credentials.ts';
import {
  bookSales,
  bookSubscriptions,
  keepSubscriptions,
} from '../../app-store-connect/sales-books.ts';
import { openBooks, type SalesBooks } from '../../app-store-connect/sales-reports.ts';
import {
  type CloudSyncMode,
  needsFullSync,
  requestFullSync,
} from '../../sync-health/cloud-syncs.ts';
import { notifySyncBlocked } from '../../sync-health/notify.ts';
import {
  recordSyncDegraded,
  recordSyncFailure,
  recordSyncSuccess,
} from '../../sync-health/sync-health.ts';
import {
  type AscAccount,
  type AscProbes,
  keepProbes,
  probeAccount,
  readCatalog,
  readKeptProbes,
} from './account-probes.ts';
import { readStoredSubscriptions, replaceAscRows } from './cloud-rows.ts';
import {
  type AscSyncTrouble,
  isSettled,
  outcomeOfSubscriptionFailure,
  settledThrough,
  troubleOf,
} from './day-outcomes.ts';
import {
  getAscSyncStatus,
  getLastSyncedMetricDate,
  runAscSyncGuarded,
  setAscSyncStatus,
  setLastSyncedMetricDate,
} from './sync-status.ts';

const FULL_BACKFILL_DAYS = 365;
const INCREMENTAL_BOOTSTRAP_DAYS = 90;
/** Apple still corrects the newest days. */
const CURSOR_OVERLAP_DAYS = 2;
const REPORT_CONCURRENCY = 5;

const log = createLogger('asc-sync');

/**
 * Answers what went wrong, or null; the same stands on the owner's credentials. Only trouble of our own
 * is thrown.
 */
export async function syncOneAscUser(email: string, mode: CloudSyncMode): Promise<string | null> {
  refuseOnOwnersMachine();
  const ownerEmail = normalizeEmail(email);
  const before = await getAscSyncStatus(ownerEmail);
  return runAscSyncGuarded(ownerEmail, async () => {
    const { trouble, ...end } = await syncOwner(ownerEmail, mode).catch(endOfRefused);
    if (trouble) return reportTrouble(ownerEmail, before, trouble);
    await setAscSyncStatus(ownerEmail, 'success');
    const noting = recordSyncSuccess(ownerEmail, 'asc', 'metrics', end);
    await optional('the record of a sync', undefined, noting);
    return null;
  });
}

type SyncEnd = {
  trouble: AscSyncTrouble | null;
  /** The newest day, when nothing is missing. */
  caughtUpThrough: string | null;
  isResynced: boolean;
};

const failed = (message: string, kind?: ServiceFailureKind): SyncEnd => ({
  trouble: { message, kind, isTotal: true },
  caughtUpThrough: null,
  isResynced: false,
});

function endOfRefused(error: unknown): SyncEnd {
  if (error instanceof ServiceError) return failed(error.message, error.kind);
  throw error;
}

async function syncOwner(ownerEmail: string, mode: CloudSyncMode): Promise<SyncEnd> {
  const credentials = await getAscCredentialsFull(ownerEmail);
  if (!credentials) return failed('Credentials not found or vault read failed');
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return failed('User not found in orvanta-web');
  const account = { ...credentials, ownerEmail, userId };

  const isFull = mode === 'full' || (await needsFullSync(ownerEmail, 'asc', 'metrics'));
  if (isFull) await requestFullSync(ownerEmail, 'asc', 'metrics');
  const kept = isFull ? null : await readKeptProbes(account);
  const probes = kept ?? (await probeAccount(account));
  const { vendorNumber } = probes;
  if (!vendorNumber.valid && vendorNumber.reason === 'invalid') return failed(vendorNumber.message);

  const days = await daysToRead(ownerEmail, isFull);
  const { books, sales, subscriptions } = await readReports(account, probes, days);
  const settled = new Set(sales.filter(isSettled).map(({ date }) => date));
  const ofSettledDay = (row: { metric_date: string }) => settled.has(row.metric_date);
  const daily = [...books.daily.values()].filter(ofSettledDay);
  const countries = [...books.countries.values()].filter(ofSettledDay);
  await replaceAscRows(userId, [...settled], daily, countries);
  const through = settledThrough(sales, subscriptions);
  if (through) await setLastSyncedMetricDate(ownerEmail, through);

  const { skipped, unsupported } = books.amounts;
  if (skipped > 0) log.warn(`${skipped} amounts have no rate`, { currencies: [...unsupported] });
  log.info(`${days.length} days: ${daily.length} rows, ${countries.length} by country`, {
    ownerEmail,
    isFull,
    settled: settled.size,
  });
  const isCaughtUp = [...sales, ...subscriptions].every(isSettled);
  return {
    trouble: troubleOf(sales, subscriptions),
    caughtUpThrough: isCaughtUp ? (days.at(-1) ?? null) : null,
    isResynced: isFull,
  };
}

async function daysToRead(ownerEmail: string, isFull: boolean): Promise<string[]> {
  const yesterday = isoDaysAgo(1);
  if (isFull) return daysBetween(isoDaysAgo(FULL_BACKFILL_DAYS), yesterday);
  const earliest = isoDaysAgo(INCREMENTAL_BOOTSTRAP_DAYS);
  const cursor = await getLastSyncedMetricDate(ownerEmail);
  const due = cursor ? daysBetween(addDays(cursor, -CURSOR_OVERLAP_DAYS), yesterday) : null;
  return due && due.length < INCREMENTAL_BOOTSTRAP_DAYS ? due : daysBetween(earliest, yesterday);
}

type ReadReports = {
  books: SalesBooks;
  sales: AscDayOutcome[];
  subscriptions: AscDayOutcome[];
};

/** Both kinds at the same time; subscriptions are booked behind the sales that they belong to. */
async function readReports(
  account: AscAccount,
  probes: AscProbes,
  days: readonly string[],
): Promise<ReadReports> {
  const [{ books, sales }, reports] = await Promise.all([
    readSales(account, probes, days),
    probes.hasSubscriptionReports ? readSubscriptions(account, days) : [],
  ]);
  const sells = reports.some(({ report }) => report);
  const subscriptions = reports.map(({ date, report, outcome }): AscDayOutcome => {
    // Who has no subscriptions waits for no late report of them.
    if (outcome.status === 'pending' && !sells) return { date, status: 'empty' };
    try {
      if (report) bookSubscriptions(books, date, report);
      return outcome;
    } catch (error) {
      return outcomeOfSubscriptionFailure(date, error);
    }
  });
  const unread = subscriptions.filter((outcome) => !isSettled(outcome)).map(({ date }) => date);
  if (unread.length > 0) {
    keepSubscriptions(books, await readStoredSubscriptions(account.userId, unread));
  }
  return { books, sales, subscriptions };
}

type SalesReport = { date: string; report: Buffer; rates: UsdRates };

async function readSales(
  account: AscAccount,
  probes: AscProbes,
  days: readonly string[],
): Promise<Omit<ReadReports, 'subscriptions'>> {
  const books = openBooks(new Map(probes.catalog));
  const reports = new Map<string, SalesReport>();
  const sales = await pMap(days, REPORT_CONCURRENCY, async (date) => {
    try {
      const report = await downloadReport(account, date, 'SALES');
      const sold = { date, report, rates: await getUsdRates(date) };
      if (probes.isKept) reports.set(date, sold);
      return await bookDay(books, sold);
    } catch (error) {
      return outcomeOfFailure(date, error);
    }
  });
  const isNew = (sku: string) => !probes.catalog.has(sku);
  const mayLackApps = probes.isKept && probes.catalog.size > 0;
  if (!mayLackApps || ![...books.catalog.keys()].some(isNew)) return { books, sales };

  // Purchases in an app that has come since were filed under ids of their own.
  const anew = openBooks(await readCatalog(account));
  const bookAnew = async (outcome: AscDayOutcome) => {
    const sold = reports.get(outcome.date);
    if (!sold || !isSettled(outcome)) return outcome;
    return bookDay(anew, sold).catch((error) => outcomeOfFailure(outcome.date, error));
  };
  const again = await pMap(sales, 1, bookAnew);
  // With those that only reports still know, or every run would look for them.
  await keepProbes(account, { ...probes, catalog: anew.catalog });
  return { books: anew, sales: again };
}

async function bookDay(
  books: SalesBooks,
  { date, report, rates }: SalesReport,
): Promise<AscDayOutcome> {
  return { date, status: bookSales(books, date, report, rates) ? 'ok' : 'empty' };
}

type SubscriptionReport = { date: string; report: Buffer | null; outcome: AscDayOutcome };

const readSubscriptions = (account: AscAccount, days: readonly string[]) =>
  pMap(days, REPORT_CONCURRENCY, async (date): Promise<SubscriptionReport> => {
    try {
      const report = await downloadReport(account, date, 'SUBSCRIPTION');
      return { date, report, outcome: { date, status: 'ok' } };
    } catch (error) {
      return { date, report: null, outcome: outcomeOfSubscriptionFailure(date, error) };
    }
  });

const downloadReport = (account: AscAccount, date: string, type: 'SALES' | 'SUBSCRIPTION') =>
  downloadDailyReport(account, account.vendorNumber ?? '', date, type);

/** What only the owner can mend is told by the record of the sync; all else once, when it begins. */
async function reportTrouble(
  ownerEmail: string,
  before: string | null,
  { isTotal, ...error }: AscSyncTrouble,
): Promise<string> {
  const { message } = error;
  const shown = formatAscSyncErrorForUser(message);
  await setAscSyncStatus(ownerEmail, 'error', shown);
  const record = isTotal ? recordSyncFailure : recordSyncDegraded;
  const { errorClass } = await record(ownerEmail, 'asc', 'metrics', error);
  const wasHealthy = before === null || ['success', 'pending'].includes(before);
  if (isTotal && errorClass === 'unknown' && wasHealthy) {
    await notifySyncBlocked({ ownerEmail, provider: 'asc', stream: 'metrics', message });
  }
  return shown;
}
