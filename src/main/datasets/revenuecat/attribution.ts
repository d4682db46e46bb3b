/**
 * The part of a project's revenue that RevenueCat attributes to Apple Ads. Two projects can have the same
 * keyword, and campaigns of the same name, so everything is kept project by project.
 */

import type { DatabaseSync } from 'node:sqlite';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { parseRecord } from '#common/parse-record.ts';
import { HOUR_MS, isWithin } from '#common/times.ts';
import type { AttributionLevel, SegmentRevenue } from '#integrations/apple-ads/level-revenue.ts';
import type { RevenueDay } from '#integrations/apple-ads/revenue-chart.ts';
import { readAdsRevenue, readProjectTotals } from '#integrations/revenuecat/ads-revenue.ts';
import { listProjectApps } from '#integrations/revenuecat/client.ts';
import { getMeta, setMeta } from '#main/databases/connector-store.ts';
import type { StoreReader } from '#main/databases/store-reader.ts';
import { replaceRows } from '#main/datasets/row-writes.ts';
import { revenueCatDb } from './tables.ts';

/** Up to yesterday, in each sync of RevenueCat. */
export const REVENUE_ATTRIBUTION_DAYS = 365;

const ATTRIBUTION_LEVELS: readonly AttributionLevel[] = ['campaign', 'adgroup', 'keyword'];

/** Beside the levels: the project's revenue as a whole, and what the stores left of it. */
const TOTAL = 'total';

const OF_LEVELS = [...ATTRIBUTION_LEVELS, TOTAL]
  .map((level) => `segment_id GLOB '${level}:*'`)
  .join(' OR ');

const COLUMNS = [
  'metric_date',
  'segment_id',
  'segment_name',
  'revenue',
  'currency',
  'project_id',
] as const;

/** In which currency the ad account spends, so that revenue can be set off against it. */
const CURRENCY = 'apple_ads_currency';

export const adsCurrency = (): string => getMeta(CURRENCY) ?? 'USD';
export const rememberAdsCurrency = (currency: string) => setMeta(CURRENCY, currency);

export type ProjectAttribution = { rows: RevenueDay[]; bundleIds: string[]; currency: string };

export async function readAttribution(
  apiKey: string,
  projectId: string,
  window: DayWindow,
  currency: string,
): Promise<ProjectAttribution> {
  const apps = await listProjectApps(apiKey, projectId);
  const levels = await readAdsRevenue(apiKey, projectId, {
    levels: ATTRIBUTION_LEVELS,
    window,
    currency,
  });
  const totals = await readProjectTotals(apiKey, projectId, { window, currency });
  return {
    rows: [
      ...[...levels].flatMap(([level, { rows }]) =>
        rows.map((row) => ({ ...row, segment_id: `${level}:${row.segment_id}:${projectId}` })),
      ),
      ...Object.entries(totals).flatMap(([name, points]) =>
        points.map(({ metricDate, value }) => ({
          metric_date: metricDate,
          segment_id: `${TOTAL}:${name}:${projectId}`,
          segment_name: name,
          revenue: value,
          currency,
        })),
      ),
    ],
    bundleIds: apps.flatMap(({ bundleId }) => bundleId ?? []),
    currency,
  };
}

/** As a sync of RevenueCat has stored it within the hour; null where it has to be read. */
export function recentAttribution(
  projectId: string,
  { from, to }: DayWindow,
  currency: string,
): ProjectAttribution | null {
  const db = revenueCatDb();
  const project = db
    .prepare(
      'SELECT last_synced_at FROM revenuecat_projects WHERE project_id = ? AND ads_currency = ?',
    )
    .get(projectId, currency);
  const syncedAt = String(project?.last_synced_at);
  if (!isWithin(HOUR_MS, syncedAt)) return null;
  const time = Date.parse(syncedAt);
  if (from < isoDaysAgo(REVENUE_ATTRIBUTION_DAYS, time) || to > isoDaysAgo(1, time)) return null;
  const rows = db
    .prepare(
      `SELECT metric_date, segment_id, segment_name, revenue, currency FROM revenuecat_revenue_daily
       WHERE project_id = ? AND metric_date BETWEEN ? AND ? AND (${OF_LEVELS})`,
    )
    .all(projectId, from, to) as RevenueDay[];
  const bundleIds = known(PROJECT_BUNDLES)[projectId];
  // Whoever cleared the local data has them read again.
  if (rows.length === 0 || !Array.isArray(bundleIds)) return null;
  return { rows, bundleIds, currency };
}

/** Takes the place of what is stored of the project within the days that were read. */
export function writeAttribution(
  db: DatabaseSync,
  projectId: string,
  { from, to }: DayWindow,
  rows: readonly RevenueDay[],
): void {
  db.prepare(
    `DELETE FROM revenuecat_revenue_daily
     WHERE project_id = ? AND metric_date BETWEEN ? AND ? AND (${OF_LEVELS})`,
  ).run(projectId, from, to);
  const owned = rows.map((row) => ({ ...row, project_id: projectId }));
  replaceRows(db, 'revenuecat_revenue_daily', COLUMNS, owned);
}

/** Added up for each segment of a level. */
export function readSegmentRevenue(
  store: StoreReader,
  level: AttributionLevel,
  { from, to }: DayWindow,
): SegmentRevenue[] {
  if (!store.has('revenuecat_revenue_daily')) return [];
  return store.all(
    `SELECT project_id AS projectId, segment_name AS name, currency, SUM(revenue) AS revenue,
       substr(segment_id, ${level.length + 2}, length(segment_id) - length(project_id) - ${level.length + 2})
         AS id
     FROM revenuecat_revenue_daily
     WHERE metric_date BETWEEN :from AND :to AND segment_id GLOB '${level}:*'
     GROUP BY segment_id, currency`,
    { from, to },
  );
}

/** From which day to which each project has told what it earned. */
export function knownAttributionDays(
  store: StoreReader,
): (DayWindow & { id: string; name: string })[] {
  if (!store.has('revenuecat_revenue_daily')) return [];
  return store.all(
    `SELECT project_id AS id, MIN(metric_date) AS "from", MAX(metric_date) AS "to",
       COALESCE((SELECT project_name FROM revenuecat_projects AS project
         WHERE project.project_id = daily.project_id), project_id) AS name
     FROM revenuecat_revenue_daily AS daily WHERE segment_id GLOB '${TOTAL}:revenue:*'
     GROUP BY project_id`,
  );
}

/** What the stores leave of each project's revenue, as a share of it. */
export function readKeptShares(store: StoreReader, { from, to }: DayWindow): Map<string, number> {
  if (!store.has('revenuecat_revenue_daily')) return new Map();
  const projects = store.all<{ id: string; revenue: number | null; proceeds: number | null }>(
    `SELECT project_id AS id, SUM(revenue) FILTER (WHERE segment_name = 'revenue') AS revenue,
       SUM(revenue) FILTER (WHERE segment_name = 'proceeds') AS proceeds
     FROM revenuecat_revenue_daily
     WHERE metric_date BETWEEN :from AND :to AND segment_id GLOB '${TOTAL}:*' GROUP BY project_id`,
    { from, to },
  );
  return new Map(
    projects.flatMap(({ id, revenue, proceeds }) =>
      revenue && proceeds !== null ? [[id, proceeds / revenue] as const] : [],
    ),
  );
}

const EVER = { from: '', to: '9999' };

export const hasAppleAdsRevenueSegments = (store: StoreReader): boolean =>
  ATTRIBUTION_LEVELS.some((level) =>
    readSegmentRevenue(store, level, EVER).some(({ revenue }) => revenue > 0),
  );

// Whose campaigns a project's revenue comes from

const PROJECT_BUNDLES = 'revenuecat_project_bundles';
const APP_BUNDLES = 'apple_ads_app_bundles';

/** By project; a project that isn't named keeps what was known of it. */
export function rememberProjectBundles(bundleIds: ReadonlyMap<string, readonly string[]>): void {
  setMeta(
    PROJECT_BUNDLES,
    JSON.stringify({ ...known(PROJECT_BUNDLES), ...Object.fromEntries(bundleIds) }),
  );
}

export function forgetProjectBundles(projectId: string): void {
  const { [projectId]: _, ...others } = known(PROJECT_BUNDLES);
  setMeta(PROJECT_BUNDLES, JSON.stringify(others));
}

/** By App Store id. */
export const knownAppBundles = (): ReadonlyMap<string, string> =>
  new Map(Object.entries(known(APP_BUNDLES)) as [string, string][]);

export const rememberAppBundles = (bundles: ReadonlyMap<string, string>) =>
  setMeta(APP_BUNDLES, JSON.stringify(Object.fromEntries(bundles)));

const known = (key: string) => parseRecord(getMeta(key) ?? '') ?? {};

/** The project of each app that has one, by App Store id. */
export function readAppProjects(store: StoreReader): Map<string, string> {
  const read = (key: string) => {
    const row = store.has('local_meta')
      ? store.get<{ value: string }>('SELECT value FROM local_meta WHERE key = ?', key)
      : undefined;
    return Object.entries(parseRecord(row?.value ?? '') ?? {});
  };
  const projects = new Map<unknown, string>();
  for (const [projectId, bundleIds] of read(PROJECT_BUNDLES)) {
    for (const bundleId of Array.isArray(bundleIds) ? bundleIds : []) {
      projects.getOrInsert(bundleId, projectId);
    }
  }
  return new Map(
    read(APP_BUNDLES).flatMap(([appId, bundleId]) => {
      const projectId = projects.get(bundleId);
      return projectId ? [[appId, projectId] as const] : [];
    }),
  );
}
