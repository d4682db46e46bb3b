/** Brings the report files of an owner's bucket into the hosted database, each once. */

import { allRows } from '#common/all-rows.ts';
import { inChunks } from '#common/chunks.ts';
import { errorMessage } from '#common/error-message.ts';
import { pMap } from '#common/p-map.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { downloadReportObject } from '../../google-play/client.ts';
import type { GooglePlayCredentials } from '../../google-play/credentials.ts';
import { isPermanentGooglePlayConnectError } from '../../google-play/errors.ts';
import {
  decodeReportPayloads,
  type GooglePlayReportType,
  inferReportType,
  isStoredReport,
  parseReportYearMonth,
  playReportImportPriority,
  recentReportYearMonths,
  reportYearMonthRank,
} from '../../google-play/report-files.ts';
import { listReportFiles, type ReportObject } from '../../google-play/report-objects.ts';
import {
  parseGooglePlayStatsCsv,
  parseStorePerformanceCsv,
} from '../../google-play/report-parsers.ts';
import { readPlaySales } from '../../google-play/sales.ts';

const log = createLogger('google-play-analytics');

/** Where Google puts each kind of report, and how its files are called. */
const STATISTICS = {
  'stats/installs/': 'installs_',
  'stats/ratings/': 'ratings_',
  'stats/crashes/': 'crashes_',
  'stats/store_performance/': 'store_performance_',
} as const;
const MONEY = { 'sales/': 'salesreport_', 'earnings/': 'earnings_' } as const;

const MAX_FILES = { full: 200, incremental: 300 };
const MAX_FAILED_RETRIES = 40;
const MAX_LISTED_PER_PREFIX = 20_000;
const LISTINGS_AT_A_TIME = 8;
const UPSERT_CHUNK_SIZE = 800;

type PlayReportSource = {
  credentials: GooglePlayCredentials;
  bucket: string;
  packages: readonly string[];
  isFull: boolean;
};

type ImportedFile = { name: string; reportType: GooglePlayReportType } & (
  | { error: string }
  | { error: null; lastDay: string | null }
);

export type PlayReportsImport = {
  files: ImportedFile[];
  /** New files that are left for the next run. */
  waiting: number;
  /** Why Google doesn't show the sales; null when it does. */
  financialDenied: string | null;
};

const keyOf = ({ name, generation }: ReportObject) => `${name}\n${generation}`;

export async function importPlayReports(source: PlayReportSource): Promise<PlayReportsImport> {
  const { isFull } = source;
  const ledger = await readLedger(source);
  const { objects, financialDenied } = await listNewest(source);
  const recent = new Set(recentReportYearMonths());
  const isAsked = ({ name }: ReportObject) => {
    const month = parseReportYearMonth(name);
    return isFull || month === null || recent.has(month);
  };
  const found = [
    ...objects.filter((object) => isStoredReport(object.name) && isAsked(object)),
    ...(isFull ? [] : ledger.failed),
  ];
  const fresh = [...new Map(found.map((object) => [keyOf(object), object])).values()]
    .filter((object) => !ledger.imported.has(keyOf(object)))
    .sort(
      (a, b) =>
        reportYearMonthRank(b.name) - reportYearMonthRank(a.name) ||
        playReportImportPriority(a.name) - playReportImportPriority(b.name) ||
        a.name.localeCompare(b.name),
    );
  const chosen = fresh.slice(0, MAX_FILES[isFull ? 'full' : 'incremental']);
  const files = await pMap(chosen, 1, (object) => importFile(source, object));
  return { files, waiting: fresh.length - chosen.length, financialDenied };
}

async function readLedger({ credentials, bucket }: PlayReportSource) {
  const rows = await allRows((from, to) =>
    supabase
      .from('google_play_report_imports')
      .select('object_name, object_generation, status')
      .eq('owner_email', credentials.ownerEmail)
      .eq('bucket', bucket)
      .in('status', ['imported', 'failed'])
      .order('imported_at', { ascending: false })
      .order('object_name')
      .order('object_generation')
      .range(from, to),
  );
  const withStatus = (wanted: string): ReportObject[] =>
    rows
      .filter(({ status }) => status === wanted)
      .map((row) => ({ name: row.object_name, generation: row.object_generation }));
  return {
    imported: new Set(withStatus('imported').map(keyOf)),
    failed: withStatus('failed').slice(0, MAX_FAILED_RETRIES),
  };
}

/** Without a whole scan only the files of the newest months are looked for, by their names. */
async function listNewest({ credentials, bucket, packages, isFull }: PlayReportSource) {
  const months = recentReportYearMonths();
  const prefixes =
    isFull || packages.length === 0
      ? Object.keys({ ...STATISTICS, ...MONEY })
      : months.flatMap((month) => [
          ...Object.entries(MONEY).map(([folder, stem]) => `${folder}${stem}${month}`),
          ...Object.entries(STATISTICS).flatMap(([folder, stem]) =>
            packages.map((packageName) => `${folder}${stem}${packageName}_${month}`),
          ),
        ]);
  let financialDenied: string | null = null;
  const listed = await pMap(prefixes, LISTINGS_AT_A_TIME, async (prefix) => {
    try {
      return await listReportFiles(credentials, bucket, prefix, MAX_LISTED_PER_PREFIX);
    } catch (error) {
      // Sales are a right of their own, which the service account may lack.
      const isMoney = Object.keys(MONEY).some((folder) => prefix.startsWith(folder));
      if (!isMoney || !isPermanentGooglePlayConnectError(error)) throw error;
      financialDenied = errorMessage(error);
      return [];
    }
  });
  return { objects: listed.flat(), financialDenied };
}

type Written = {
  daily: readonly { package_name: string; metric_date: string }[];
  dailyRows: number;
  countryRows?: number;
  breakdownRows?: number;
};

/** A file that fails is noted, and tried again by later runs. */
async function importFile(source: PlayReportSource, object: ReportObject): Promise<ImportedFile> {
  const { credentials, bucket } = source;
  const { name } = object;
  const reportType = inferReportType(name);
  const record = async (status: 'imported' | 'failed', error: string | null, written?: Written) => {
    const days = written?.daily.map((row) => row.metric_date).sort() ?? [];
    const payload = {
      owner_email: credentials.ownerEmail,
      bucket,
      object_name: name,
      object_generation: object.generation,
      report_type: reportType,
      status,
      daily_rows: written?.dailyRows ?? 0,
      country_rows: written?.countryRows ?? 0,
      breakdown_rows: written?.breakdownRows ?? 0,
      package_names: [...new Set(written?.daily.map((row) => row.package_name))].sort(),
      date_from: days[0] ?? null,
      date_to: days.at(-1) ?? null,
      error,
    };
    await supabase.rpc('upsert_google_play_report_import', { payload });
    return days.at(-1) ?? null;
  };
  try {
    const { body } = await downloadReportObject(credentials, bucket, name);
    const text = decodeReportPayloads(body).join('\n');
    if (!text) throw new Error('The file holds no readable table.');
    const written = await writeReport(reportType, text, credentials.ownerEmail, name);
    return { name, reportType, error: null, lastDay: await record('imported', null, written) };
  } catch (failure) {
    const error = errorMessage(failure);
    log.warn(`${name} could not be imported`, failure);
    await record('failed', error);
    return { name, reportType, error };
  }
}

async function writeReport(
  reportType: GooglePlayReportType,
  text: string,
  owner: string,
  name: string,
): Promise<Written> {
  if (reportType === 'store_performance') {
    const { daily, breakdowns } = parseStorePerformanceCsv(text, owner, name);
    return {
      daily,
      dailyRows: await upsertRows('bulk_upsert_google_play_store_performance_daily', daily),
      breakdownRows: await upsertRows(
        'bulk_upsert_google_play_store_performance_breakdowns',
        breakdowns,
      ),
    };
  }
  if (reportType === 'sales' || reportType === 'earnings') {
    const { daily, currenciesWithoutRate, failure } = await readPlaySales(text, owner, name);
    if (currenciesWithoutRate.length > 0) {
      log.warn(`${name}: sales without an exchange rate are left out`, { currenciesWithoutRate });
    }
    const dailyRows = await upsertRows('bulk_upsert_google_play_daily_metrics', daily);
    if (failure) throw failure;
    return { daily, dailyRows };
  }
  const { daily, countries } = parseGooglePlayStatsCsv(text, owner, name);
  return {
    daily,
    dailyRows: await upsertRows('bulk_upsert_google_play_daily_metrics', daily),
    countryRows: await upsertRows('bulk_upsert_google_play_country_metrics', countries),
  };
}

type BulkUpsert =
  | `bulk_upsert_google_play_${'daily' | 'country'}_metrics`
  | `bulk_upsert_google_play_store_performance_${'daily' | 'breakdowns'}`
  | 'bulk_upsert_google_play_vitals_daily';

/** Answers how many rows were written. */
export async function upsertRows(name: BulkUpsert, rows: readonly object[]): Promise<number> {
  let written = 0;
  for (const payload of inChunks(rows, UPSERT_CHUNK_SIZE)) {
    const { data } = await supabase.rpc(name, { payload });
    written += data ?? payload.length;
  }
  return written;
}
