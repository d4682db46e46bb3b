/** Imports the report files that Google Play puts into the developer account's storage bucket. */

import { errorMessage } from '#common/error-message.ts';
import type { GooglePlayServiceAccount } from '#integrations/google-play/access-token.ts';
import { downloadReportObject, listReportObjects } from '#integrations/google-play/client.ts';
import {
  decodeReportPayloads,
  inferReportType,
  normalizeReportsBucket,
  reportYearMonthRank,
} from '#integrations/google-play/report-files.ts';
import {
  parseGooglePlayStatsCsv,
  parseReviewsCsv,
  parseStorePerformanceCsv,
} from '#integrations/google-play/report-parsers.ts';
import {
  isGooglePlayReportImported,
  mergeStorePerformanceCountryMetrics,
  recordGooglePlayReportImport,
  upsertGooglePlayCountryMetrics,
  upsertGooglePlayDailyMetrics,
  upsertGooglePlayReviews,
  upsertGooglePlayStorePerformanceBreakdowns,
  upsertGooglePlayStorePerformanceDaily,
} from '#main/connector/google-play-rows.ts';
import { getCredentials } from '#main/connector/store.ts';
import { SyncErrors } from '#main/connector/sync-days.ts';
import { getGooglePlayCreds } from '#main/connector/sync-engine.ts';

const PREFIXES = [
  'stats/installs/',
  'stats/ratings/',
  'stats/crashes/',
  'stats/store_performance/',
  'reviews/',
] as const;

/** New files that one sync takes from each folder; the next sync goes on from there. */
const NEW_FILES_PER_PREFIX = 500;

const IMPORTED_TYPES = new Set(['store_performance', 'installs', 'ratings', 'crashes', 'reviews']);

/** The parsers name the owner in every row, and this store has only one. */
const LOCAL_OWNER = 'local@localhost';

type RowCounts = { dailyRows: number; countryRows: number; breakdownRows: number };
const NO_ROWS: RowCounts = { dailyRows: 0, countryRows: 0, breakdownRows: 0 };

export type GooglePlayReportsResult = RowCounts & {
  ok: boolean;
  bucket: string;
  scannedObjects: number;
  importedObjects: number;
  skippedObjects: number;
  failedObjects: number;
  /** New files that are left for the next syncs. */
  waitingObjects: number;
  errorsSample: string[];
  message: string;
};

type ReportObject = { name: string; generation: string };

export async function syncGooglePlayReportsLocal(): Promise<GooglePlayReportsResult> {
  const credentials = await getGooglePlayCreds();
  if (!credentials) throw new Error('Google Play credentials not configured');
  const bucket = await resolveReportsBucket();
  const counts = {
    ...NO_ROWS,
    scannedObjects: 0,
    importedObjects: 0,
    skippedObjects: 0,
    waitingObjects: 0,
  };
  const errors = new SyncErrors();

  for (const prefix of PREFIXES) {
    const objects = await listAll(credentials, bucket, prefix);
    const fresh = objects.filter(
      (object) => !isGooglePlayReportImported(bucket, object.name, object.generation),
    );
    // The newest months first: they are what the user wants to see.
    fresh.sort((a, b) => reportYearMonthRank(b.name) - reportYearMonthRank(a.name));
    const chosen = fresh.slice(0, NEW_FILES_PER_PREFIX);
    counts.scannedObjects += objects.length;
    counts.skippedObjects += objects.length - fresh.length;
    counts.waitingObjects += fresh.length - chosen.length;
    for (const object of chosen) {
      try {
        const rows = await importReportObjectLocal(credentials, bucket, object);
        if (!rows) counts.skippedObjects += 1;
        else {
          counts.importedObjects += 1;
          counts.dailyRows += rows.dailyRows;
          counts.countryRows += rows.countryRows;
          counts.breakdownRows += rows.breakdownRows;
        }
      } catch (error) {
        errors.add(object.name, error);
      }
    }
  }
  const failedObjects = errors.failed.size;
  return {
    ...counts,
    ok: failedObjects === 0,
    bucket,
    failedObjects,
    errorsSample: errors.sample,
    message: messageOf(bucket, { ...counts, failedObjects }),
  };
}

function messageOf(
  bucket: string,
  counts: RowCounts & { importedObjects: number; failedObjects: number; waitingObjects: number },
): string {
  const { importedObjects, failedObjects, waitingObjects } = counts;
  const rows = `${counts.dailyRows} daily, ${counts.countryRows} country, ${counts.breakdownRows} breakdown rows`;
  return [
    `Imported ${importedObjects} report object(s) from ${bucket} (${rows}).`,
    ...(waitingObjects > 0 ? [`${waitingObjects} older one(s) follow with the next syncs.`] : []),
    ...(failedObjects > 0 ? [`${failedObjects} could not be imported.`] : []),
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
    'Google Play reportsBucket is not configured. Save pubsite_prod_… in Settings (bucket root only, not stats/installs/), set ORVANTA_GOOGLE_REPORTS_BUCKET, or pass bucket to sync:google-reports.',
  );
}

async function listAll(
  credentials: GooglePlayServiceAccount,
  bucket: string,
  prefix: string,
): Promise<ReportObject[]> {
  const objects: ReportObject[] = [];
  const seenPages = new Set<string>();
  let pageToken: string | null = null;
  do {
    const page = await listReportObjects(credentials, bucket, { prefix, pageToken });
    for (const { name, generation } of page.items ?? []) {
      if (name && !name.endsWith('/')) objects.push({ name, generation: generation ?? '' });
    }
    pageToken = page.nextPageToken ?? null;
    // A listing that leads back to an earlier page would never end.
    if (pageToken && seenPages.has(pageToken)) break;
    if (pageToken) seenPages.add(pageToken);
  } while (pageToken);
  return objects;
}

/** Null for a kind of report that isn't imported. The outcome is recorded in each case. */
async function importReportObjectLocal(
  credentials: GooglePlayServiceAccount,
  bucket: string,
  object: ReportObject,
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
    const rows = { ...NO_ROWS };
    for (const text of texts) {
      const written = writeReport(reportType, text, object.name);
      rows.dailyRows += written.dailyRows;
      rows.countryRows += written.countryRows;
      rows.breakdownRows += written.breakdownRows;
    }
    record('imported', rows);
    return rows;
  } catch (error) {
    record('failed', NO_ROWS, errorMessage(error));
    throw error;
  }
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
