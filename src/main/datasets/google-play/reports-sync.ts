/** Imports the report files that Google Play puts into the developer account's storage bucket. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { daysInWords } from '#common/day-span.ts';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { PLAY_SALES } from '#common/google-play-figures.ts';
import { isPassingFailure } from '#common/service-error.ts';
import type { GooglePlayServiceAccount } from '#integrations/google-play/access-token.ts';
import { downloadReportObject, listAccessibleApps } from '#integrations/google-play/client.ts';
import { isPermanentGooglePlayConnectError } from '#integrations/google-play/errors.ts';
import {
  decodeReportPayloads,
  type GooglePlayReportType,
  inferPackageName,
  inferReportType,
  isStoredReport,
  normalizeReportsBucket,
  reportDays,
  reportYearMonthRank,
} from '#integrations/google-play/report-files.ts';
import { listReportFiles, type ReportObject } from '#integrations/google-play/report-objects.ts';
import {
  parseGooglePlayStatsCsv,
  parseReviewsCsv,
  parseStorePerformanceCsv,
} from '#integrations/google-play/report-parsers.ts';
import { readPlaySales } from '#integrations/google-play/sales.ts';
import { getCredentials } from '#main/databases/connector-store.ts';
import { failureOf, SyncErrors } from '#main/datasets/failures.ts';
import type { MissingDay } from '#main/datasets/missing-days.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { optional } from '#server/optional.ts';
import { requireGooglePlayCreds } from '../sync-engine.ts';
import { inGoogleWords } from './failure-words.ts';
import {
  INSTALLS,
  isGooglePlayReportImported,
  mergeStorePerformanceCountryMetrics,
  nameGooglePlayApps,
  noteMissingPlayDays,
  recordGooglePlayReportImport,
  upsertGooglePlayCountryMetrics,
  upsertGooglePlayDailyMetrics,
  upsertGooglePlayReviews,
  upsertGooglePlayStorePerformanceBreakdowns,
  upsertGooglePlayStorePerformanceDaily,
} from './rows.ts';

/** Where Google puts the reports, and what each folder tells of. */
const FOLDERS = {
  'stats/installs/': 'Installs',
  'stats/ratings/': 'Ratings',
  'stats/crashes/': 'Crashes',
  'stats/store_performance/': 'Store listing visits',
  'reviews/': 'Reviews',
  // What customers were charged. The earnings beside them tell the same orders again, a month later.
  'sales/': 'Sales',
} as const;

/** New files that one sync takes from each folder; the next sync goes on from there. */
const NEW_FILES_PER_PREFIX = 500;

/** After so many in a row the service itself is in trouble: the others would only take time. */
const MAX_FAILURES_IN_A_ROW = 5;

const IMPORTED_TYPES = new Set([
  'store_performance',
  'installs',
  'ratings',
  'crashes',
  'reviews',
  'sales',
]);

/** The parsers name the owner in every row, and this store has only one. */
const LOCAL_OWNER = 'local@localhost';

type RowCounts = { dailyRows: number; countryRows: number; breakdownRows: number };
const NO_ROWS: RowCounts = { dailyRows: 0, countryRows: 0, breakdownRows: 0 };

/** Sales that can't be told in dollars. */
type Unpriced = {
  currencies: Set<string>;
  /** With the reason, which may pass. */
  days: Map<string, unknown>;
};

type GooglePlayReportsResult = RowCounts & {
  ok: boolean;
  bucket: string;
  scannedObjects: number;
  importedObjects: number;
  skippedObjects: number;
  failedObjects: number;
  /** New files that are left for the next syncs. */
  waitingObjects: number;
  errorsSample: string[];
  failures: SyncFailure[];
  message: string;
};

export async function syncGooglePlayReportsLocal(): Promise<GooglePlayReportsResult> {
  const credentials = await requireGooglePlayCreds();
  const bucket = await resolveReportsBucket();
  const counts = {
    ...NO_ROWS,
    scannedObjects: 0,
    importedObjects: 0,
    skippedObjects: 0,
    waitingObjects: 0,
  };
  const errors = new SyncErrors();
  let failuresInARow = 0;
  let trouble: unknown = null;
  const unpriced: Unpriced = { currencies: new Set(), days: new Map() };
  const ownFailures: SyncFailure[] = [];

  for (const [prefix, what] of Object.entries(FOLDERS)) {
    const listed = await listReportFiles(credentials, bucket, prefix).catch((error) => {
      // Sales are a right of their own, which the service account may lack.
      if (prefix !== 'sales/' || !isPermanentGooglePlayConnectError(error)) throw error;
      const { message, kind } = failureOf(error, inGoogleWords);
      ownFailures.push({ message: `Sales: ${message}`, kind });
      return [];
    });
    const objects = listed.filter((object) => isStoredReport(object.name));
    const fresh = objects.filter(
      (object) => !isGooglePlayReportImported(bucket, object.name, object.generation),
    );
    // The newest months first: they are what the user wants to see.
    fresh.sort((a, b) => reportYearMonthRank(b.name) - reportYearMonthRank(a.name));
    const chosen = fresh.slice(0, NEW_FILES_PER_PREFIX);
    counts.scannedObjects += objects.length;
    counts.skippedObjects += objects.length - fresh.length;
    counts.waitingObjects += fresh.length - chosen.length;
    const fileRead = countProgress(what, chosen.length, 'file');
    for (const object of chosen) {
      if (trouble) {
        errors.add(object.name, trouble);
        continue;
      }
      try {
        const rows = await importReportObjectLocal(credentials, bucket, object, unpriced);
        failuresInARow = 0;
        if (!rows) counts.skippedObjects += 1;
        else {
          counts.importedObjects += 1;
          counts.dailyRows += rows.dailyRows;
          counts.countryRows += rows.countryRows;
          counts.breakdownRows += rows.breakdownRows;
        }
      } catch (error) {
        errors.add(object.name, error);
        failuresInARow = isPassingFailure(error) ? failuresInARow + 1 : 0;
        if (failuresInARow === MAX_FAILURES_IN_A_ROW) trouble = error;
      }
      fileRead();
    }
  }
  // A right of its own, which the service account may lack.
  await optional('the names of apps on Google Play', undefined, nameApps(credentials));
  const daysOf = (type: GooglePlayReportType) =>
    [...errors.failed.keys()].flatMap((name) =>
      inferReportType(name) === type ? daysIn(name) : [],
    );
  const installs = { table: 'google_play_daily_metrics', measure: INSTALLS };
  noteMissingPlayDays(installs, '', daysOf('installs'));
  const listing = { table: 'google_play_store_performance_daily' };
  noteMissingPlayDays(listing, '', daysOf('store_performance'));
  const sales = {
    table: 'google_play_daily_metrics',
    name: PLAY_SALES,
    measure: 'estimated_revenue',
  };
  const unpricedDays = [...unpriced.days.keys()].sort();
  noteMissingPlayDays(sales, '', [
    ...daysOf('sales'),
    ...unpricedDays.map((day) => ({ appId: '', day })),
  ]);
  if (unpricedDays.length > 0) {
    const [reason] = unpriced.days.values();
    const message = `Sales of ${daysInWords(unpricedDays)} are left out: their exchange rates can't be had just now. The next sync tries again.`;
    ownFailures.push({ message, kind: failureOf(reason).kind });
  }
  if (unpriced.currencies.size > 0) {
    const message = `Sales in ${[...unpriced.currencies].join(', ')} are left out: nobody knows their exchange rate.`;
    ownFailures.push({ message, kind: null });
  }
  const failedObjects = errors.failed.size;
  return {
    ...counts,
    ok: failedObjects === 0 && unpricedDays.length === 0,
    bucket,
    failedObjects,
    errorsSample: errors.sample,
    failures: [
      ...errors.failures((names) => counted(names.length, 'report file'), inGoogleWords),
      ...ownFailures,
    ],
    message: messageOf(counts),
  };
}

async function nameApps(credentials: GooglePlayServiceAccount): Promise<void> {
  const apps = await listAccessibleApps(credentials);
  nameGooglePlayApps(
    new Map(
      apps.flatMap(({ packageName, displayName }) =>
        packageName && displayName ? [[packageName, displayName]] : [],
      ),
    ),
  );
}

/** The days that a file tells of. One without an app's name has all of them. */
function daysIn(objectName: string): MissingDay[] {
  const days = reportDays(objectName);
  const appId = inferPackageName({}, objectName) ?? '';
  if (!days) return [];
  const yesterday = isoDaysAgo(1);
  const end = days.to < yesterday ? days.to : yesterday;
  return daysBetween(days.from, end).map((day) => ({ appId, day }));
}

function messageOf({
  importedObjects,
  waitingObjects,
}: {
  importedObjects: number;
  waitingObjects: number;
}): string {
  return [
    importedObjects > 0
      ? `Imported ${counted(importedObjects, 'report file')}.`
      : 'Google has no new reports.',
    ...(waitingObjects > 0 ? [`${waitingObjects} older ones follow with the next syncs.`] : []),
  ].join(' ');
}

export async function resolveReportsBucket(): Promise<string> {
  const saved = (await getCredentials())?.googlePlay?.reportsBucket;
  const bucket = normalizeReportsBucket(
    saved ||
      process.env.ORVANTA_GOOGLE_REPORTS_BUCKET ||
      process.env.GOOGLE_PLAY_REPORTS_BUCKET ||
      '',
  );
  if (bucket) return bucket;
  throw new Error(
    "Google Play's reports have no address yet. Copy the Cloud Storage URI from Play Console → Download reports, and save it under Settings → Connections.",
  );
}

/** Null for a kind of report that isn't imported. The outcome is recorded in each case. */
async function importReportObjectLocal(
  credentials: GooglePlayServiceAccount,
  bucket: string,
  object: ReportObject,
  unpriced: Unpriced,
): Promise<RowCounts | null> {
  const reportType = inferReportType(object.name);
  const record = (status: 'imported' | 'skipped' | 'failed', rows: RowCounts, error?: string) =>
    recordGooglePlayReportImport({
      bucket,
      object_name: object.name,
      object_generation: object.generation,
      report_type: reportType,
      status,
      daily_rows: rows.dailyRows,
      country_rows: rows.countryRows,
      breakdown_rows: rows.breakdownRows,
      error: error ?? null,
    });
  if (!IMPORTED_TYPES.has(reportType)) {
    record('skipped', NO_ROWS);
    return null;
  }
  try {
    // The file itself isn't kept: it can be large, and so can its text.
    const texts = decodeReportPayloads(
      (await downloadReportObject(credentials, bucket, object.name)).body,
    );
    if (texts.length === 0) throw new Error('The file holds no readable table.');
    const text = texts.join('\n');
    const { failure, ...rows }: WrittenReport =
      reportType === 'sales'
        ? await writeSales(text, object.name, unpriced)
        : writeReport(reportType, text, object.name);
    if (failure) record('failed', rows, errorMessage(failure));
    else record('imported', rows);
    return rows;
  } catch (error) {
    record('failed', NO_ROWS, errorMessage(error));
    throw error;
  }
}

/** With a failure it has to be read again, though what could be read is stored. */
type WrittenReport = RowCounts & { failure?: unknown };

async function writeSales(
  text: string,
  objectName: string,
  unpriced: Unpriced,
): Promise<WrittenReport> {
  const { daily, currenciesWithoutRate, daysWithoutRates, failure } = await readPlaySales(
    text,
    LOCAL_OWNER,
    objectName,
  );
  for (const currency of currenciesWithoutRate) unpriced.currencies.add(currency);
  for (const day of daysWithoutRates) unpriced.days.set(day, failure);
  return { ...NO_ROWS, dailyRows: upsertGooglePlayDailyMetrics(daily), failure };
}

function writeReport(reportType: string, text: string, objectName: string): RowCounts {
  if (reportType === 'reviews') {
    const reviews = parseReviewsCsv(text, LOCAL_OWNER, objectName);
    return { ...NO_ROWS, dailyRows: upsertGooglePlayReviews(reviews) };
  }
  if (reportType === 'store_performance') {
    const { daily, breakdowns } = parseStorePerformanceCsv(text, LOCAL_OWNER, objectName);
    return {
      dailyRows: upsertGooglePlayStorePerformanceDaily(daily),
      breakdownRows: upsertGooglePlayStorePerformanceBreakdowns(breakdowns),
      countryRows: mergeStorePerformanceCountryMetrics(breakdowns),
    };
  }
  const { daily, countries } = parseGooglePlayStatsCsv(text, LOCAL_OWNER, objectName);
  return {
    dailyRows: upsertGooglePlayDailyMetrics(daily),
    countryRows: upsertGooglePlayCountryMetrics(countries),
    breakdownRows: 0,
  };
}
