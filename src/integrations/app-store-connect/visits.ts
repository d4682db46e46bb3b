/**
 * Impressions and page views of each App Store app, by where the visit came from. Apple produces these
 * reports only once they were asked for: the first read asks, later ones find the files.
 */

import { addDays, daysBetween } from '#common/days.ts';
import { gunzipped, requestBytes } from '#node/request.ts';
import { AppStoreConnectError } from './client/error.ts';
import { type AscResource, ascError } from './client/request.ts';
import {
  createAnalyticsReportRequest,
  listAnalyticsReportInstances,
  listAnalyticsReportSegments,
  listAppAnalyticsReportRequests,
  listEveryPage,
  listReportsForRequest,
} from './client/resources.ts';
import {
  ASC_ANALYTICS_REQUEST_FORBIDDEN_CODE,
  ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE,
} from './client/sync-errors.ts';
import type { AscCredentials } from './client/token.ts';
import { isAscAcquisitionSource } from './sales-reports.ts';

const PAGE = 200;
const DOWNLOAD_MS = 60_000;

export const ENGAGEMENT_MEASURES = [
  'impressions_total',
  'impressions_unique',
  'page_views_total',
  'page_views_unique',
] as const;

export type AscEngagementRow = {
  app_apple_id: string;
  metric_date: string;
} & Record<(typeof ENGAGEMENT_MEASURES)[number], number>;
export type AscEngagementSourceRow = AscEngagementRow & { source: string };

async function bootstrapOngoingAnalyticsRequest(
  credentials: AscCredentials,
  appId: string,
): Promise<string> {
  const listOngoing = async () => {
    const options = { accessType: 'ONGOING', limit: PAGE };
    const requests = await listAppAnalyticsReportRequests(credentials, appId, options);
    return (requests.data ?? []).filter((request) => request.attributes?.accessType === 'ONGOING');
  };
  const running = (await listOngoing()).find(
    (request) => request.attributes?.stoppedDueToInactivity !== true,
  );
  if (running) return running.id;
  try {
    const created = await createAnalyticsReportRequest(credentials, appId, 'ONGOING');
    if (created.data?.id) return created.data.id;
  } catch (error) {
    const status = error instanceof AppStoreConnectError ? error.statusCode : 0;
    const existing = status === 409 ? (await listOngoing())[0] : null;
    if (existing) return existing.id;
    if (status !== 401 && status !== 403) throw error;
    throw new AppStoreConnectError(
      status,
      ASC_ANALYTICS_REQUEST_FORBIDDEN_CODE,
      ASC_ANALYTICS_REQUEST_FORBIDDEN_MESSAGE,
    );
  }
  throw new AppStoreConnectError(500, 'ASC_ANALYTICS_NO_ID', 'Apple returned no request id');
}

/** So many days before the newest files were made, Apple has counted everything. */
const DAYS_UNTIL_COMPLETE = 2;

type Visits = {
  rows: AscEngagementSourceRow[];
  /** When Apple made the newest file; null while there is none. */
  processedOn: string | null;
  /** Those since the newest file that was known, if Apple doesn't keep theirs any more. */
  lostDays: string[];
};

/**
 * Each instance tells the last days anew: of a day only the newest counts, once it is complete. With the day of
 * the newest one that is `known` only those since are read, and that one again: it may have begun a day that no
 * later one tells of.
 */
export async function readVisits(
  credentials: AscCredentials,
  appId: string,
  from: string,
  known: string | null = null,
): Promise<Visits> {
  const nothingNew = { rows: [], processedOn: known, lostDays: [] };
  const requestId = await bootstrapOngoingAnalyticsRequest(credentials, appId);
  const options = { category: 'APP_STORE_ENGAGEMENT', limit: PAGE };
  const reports = (await listReportsForRequest(credentials, requestId, options)).data ?? [];
  const report = engagementReport(reports);
  if (!report) return nothingNew;
  const instances = await listEveryPage((cursor) =>
    listAnalyticsReportInstances(credentials, report.id, PAGE, cursor, { granularity: 'DAILY' }),
  );
  const processedOn = ({ attributes }: AscResource) => String(attributes?.processingDate ?? '');
  const first = known && known > from ? known : from;
  const newestFirst = instances
    .filter((instance) => processedOn(instance) >= first)
    .sort((one, other) => (processedOn(one) < processedOn(other) ? 1 : -1));
  const [newest] = newestFirst;
  if (!newest || processedOn(newest) === known) return nothingNew;
  const lastComplete = addDays(processedOn(newest), -DAYS_UNTIL_COMPLETE);
  const rows: AscEngagementSourceRow[] = [];
  const told = new Set<string>();
  let oldest = newest;
  for (const instance of newestFirst) {
    const found: AscEngagementSourceRow[] = [];
    const segments = await listEveryPage((cursor) =>
      listAnalyticsReportSegments(credentials, instance.id, PAGE, cursor),
    ).catch((error) => {
      // Apple goes on listing some whose files are gone, and so are those before.
      const isGone = error instanceof AppStoreConnectError && error.statusCode === 404;
      if (isGone && instance !== newest) return null;
      throw error;
    });
    if (!segments) break;
    oldest = instance;
    for (const segment of segments) {
      const address = segment.attributes?.url;
      if (typeof address === 'string' && address) {
        found.push(...parseEngagementCsv(await downloadSegment(address)));
      }
    }
    rows.push(
      ...found.filter((row) => row.metric_date <= lastComplete && !told.has(row.metric_date)),
    );
    for (const row of found) told.add(row.metric_date);
  }
  const firstTold = addDays(processedOn(oldest), -DAYS_UNTIL_COMPLETE);
  const lostDays = known ? daysBetween(addDays(known, -1), addDays(firstTold, -1)) : [];
  return { rows, processedOn: processedOn(newest), lostDays };
}

/** The standard report has every app; the detailed one only apps with many visitors. */
function engagementReport(reports: AscResource[]): AscResource | undefined {
  const nameOf = (report: AscResource) => String(report.attributes?.name ?? '').toLowerCase();
  const engagement = reports.filter((report) => /discovery.*engagement/.test(nameOf(report)));
  return engagement.find((report) => nameOf(report).includes('standard')) ?? engagement[0];
}

async function downloadSegment(address: string): Promise<string> {
  const { bytes } = await requestBytes({ name: 'App Store Connect', address }, '', {
    timeoutMs: DOWNLOAD_MS,
    toError: (failure) =>
      ascError(failure, 'Segment download', {
        code: 'ASC_ANALYTICS_SEGMENT_DOWNLOAD_FAILED',
        message: `Segment download HTTP ${failure.status}`,
      }),
  });
  return gunzipped(bytes).toString('utf8');
}

const EVENT_MEASURES: Readonly<Record<string, 'impressions' | 'page_views'>> = {
  impression: 'impressions',
  impressions: 'impressions',
  'page view': 'page_views',
  'page views': 'page_views',
  'product page view': 'page_views',
  'product page views': 'page_views',
};

/** One row per day, app and source, with its counts summed. */
export function parseEngagementCsv(text: string): AscEngagementSourceRow[] {
  const [header = '', ...lines] = text.split(/\r?\n/).filter((line) => line !== '');
  const isTabbed = header.includes('\t');
  const names = splitRow(header, isTabbed).map((name) => name.trim().toLowerCase());
  const [date, app, event, counts, uniqueCounts, source] = [
    'date',
    'app apple identifier',
    'event',
    'counts',
    'unique counts',
    'source type',
  ].map((name) => names.indexOf(name));
  if (header && [date, app, event, counts, uniqueCounts].includes(-1)) {
    throw new Error("Apple's report lacks columns that tell the visits.");
  }

  const rows = new Map<string, AscEngagementSourceRow>();
  for (const line of lines) {
    const cells = splitRow(line, isTabbed);
    if (cells.length < names.length) continue;
    const cell = (place = -1) => cells[place]?.trim() ?? '';
    const number = (place = -1) => Number(cell(place).replaceAll(',', '')) || 0;
    if (!cell(date) || !cell(app) || !cell(event)) continue;
    const row = rowOf(rows, cell(app), cell(date), cell(source) || 'Unavailable');
    const measure = EVENT_MEASURES[cell(event).toLowerCase()];
    if (!measure) continue;
    row[`${measure}_total`] += number(counts);
    row[`${measure}_unique`] += number(uniqueCounts);
  }
  return [...rows.values()];
}

function splitRow(line: string, isTabbed: boolean): string[] {
  if (isTabbed) return line.split('\t');
  const cells = [''];
  let isQuoted = false;
  for (const character of line) {
    if (character === '"') isQuoted = !isQuoted;
    else if (character === ',' && !isQuoted) cells.push('');
    else cells[cells.length - 1] += character;
  }
  return cells;
}

function rowOf(
  rows: Map<string, AscEngagementSourceRow>,
  app_apple_id: string,
  metric_date: string,
  source: string,
): AscEngagementSourceRow {
  return rows.getOrInsertComputed(`${app_apple_id}|${metric_date}|${source}`, () => ({
    app_apple_id,
    metric_date,
    source,
    impressions_total: 0,
    impressions_unique: 0,
    page_views_total: 0,
    page_views_unique: 0,
  }));
}

/** By source, and by day with only the visits that the store itself brought. */
export function sumVisits(visits: readonly AscEngagementSourceRow[]): {
  /** Their source is empty. */
  daily: AscEngagementSourceRow[];
  sources: AscEngagementSourceRow[];
} {
  const sources = new Map<string, AscEngagementSourceRow>();
  const daily = new Map<string, AscEngagementSourceRow>();
  const add = (to: AscEngagementSourceRow, visit: AscEngagementSourceRow) => {
    to.impressions_total += visit.impressions_total;
    to.impressions_unique += visit.impressions_unique;
    to.page_views_total += visit.page_views_total;
    to.page_views_unique += visit.page_views_unique;
  };
  for (const visit of visits) {
    const { app_apple_id, metric_date, source } = visit;
    add(rowOf(sources, app_apple_id, metric_date, source), visit);
    const day = rowOf(daily, app_apple_id, metric_date, '');
    if (isAscAcquisitionSource(source)) add(day, visit);
  }
  return { daily: [...daily.values()], sources: [...sources.values()] };
}
