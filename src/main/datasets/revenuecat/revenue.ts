/** What customers paid and how many there are, as RevenueCat told at the last sync. */

import type {
  RevenueCatChartPoint,
  RevenueCatCustomer,
  RevenueCatMetric,
  RevenueCatPage,
  RevenueCatProject,
  RevenueCatQuery,
  RevenueCatRevenuePayload,
  RevenueCatTransaction,
} from '#bridge/revenue.ts';
import { addDays, type DayWindow, isoDaysAgo } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { commonDays, daysOf, periodOf } from '#common/periods.ts';
import { matchRevenueCatProject } from '#common/revenuecat-projects.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import { readStore, type StoreReader } from '#main/databases/store-reader.ts';
import { SOLD_APPS, type SoldApp } from '#main/datasets/app-store-connect/rows.ts';
import { revenueTotalSegment } from './snapshot.ts';

/** These charts say how much there is on a day; the others what the day brought. */
const SNAPSHOT_CHARTS: ReadonlySet<string> = new Set(['mrr', 'actives', 'trials']);

/** Those of several projects don't add up, and no screen draws them. */
const RATES = "('churn', 'trial_conversion')";

const TABLES = [
  'revenuecat_projects',
  'revenuecat_overview_metrics',
  'revenuecat_chart_points',
  'revenuecat_customers',
  'revenuecat_transactions',
] as const;

const YESTERDAY = () => ({ from: isoDaysAgo(1), to: isoDaysAgo(1) });

function emptyRevenueCatRevenuePayload(query: RevenueCatQuery): RevenueCatRevenuePayload {
  return {
    ...daysOf(YESTERDAY(), periodOf(query)),
    appId: query.appId ?? null,
    projectId: query.projectId ?? null,
    projects: [],
    leftOut: [],
    overviewMetrics: [],
    chartRows: [],
    chartSeries: {},
    totals: { revenue: 0, rows: 0, segments: 0 },
    currency: 'USD',
    series: [],
    segments: [],
    rows: [],
    countries: [],
    customers: [],
    transactions: [],
    source: 'connector-cache',
    cacheAvailable: false,
  };
}

/**
 * An app's payload is that of the project with its name. An app without one, or a project that isn't
 * there, gets the projects and no figures: those of all would pass for its own.
 */
export function getRevenueCatRevenuePayload(query: RevenueCatQuery): RevenueCatRevenuePayload {
  const empty = emptyRevenueCatRevenuePayload(query);
  return (
    readStore('monetization', (store) => {
      if (!TABLES.every((table) => store.has(table))) return null;
      const projects = store.all<RevenueCatProject>(
        `SELECT project_id AS projectId, project_name AS projectName, icon_url AS iconUrl,
           last_synced_at AS lastSyncedAt
         FROM revenuecat_projects ORDER BY project_name COLLATE NOCASE, project_id`,
      );
      if (projects.length === 0) return null;
      const { appId } = query;
      const projectId = query.projectId ?? (appId ? projectOf(appId, projects) : null);
      const isKnown = projects.some((project) => project.projectId === projectId);
      if (!isKnown && (projectId || appId)) return { ...empty, projects };
      const wanted = projects.filter((project) => !projectId || project.projectId === projectId);
      const { known, leftOut } = commonDays(
        Object.fromEntries(wanted.map((one) => [one.projectId, knownRevenueDays(store, one)])),
        query.to,
      );
      const shown = wanted.filter((project) => !leftOut.includes(project.projectId));
      const asked = known ? daysOf(known, periodOf(query)) : { from: empty.from, to: empty.to };
      const isAhead = known !== null && known.to >= asked.from && known.to < asked.to;
      const scope = {
        ...asked,
        ...(isAhead && { to: known.to }),
        projectIds: JSON.stringify(shown.map((project) => project.projectId)),
      };
      return {
        ...empty,
        from: scope.from,
        to: scope.to,
        projectId,
        projects,
        leftOut: [
          ...wanted.filter((project) => !shown.includes(project)).map((one) => one.projectName),
          ...(projectId ? [] : readUnsyncedProjects(store)),
        ],
        overviewMetrics: readMetrics(store, scope),
        ...readCharts(store, scope),
        ...readRevenue(store, scope, shown),
        countries: readStoreCountries(scope, projects, shown),
        customers: readCustomers(store, scope),
        transactions: readTransactions(store, scope),
        cacheAvailable: true,
      };
    }) ?? empty
  );
}

export function getRevenueCatPage(query: RevenueCatQuery): RevenueCatPage {
  const { chartRows, rows, customers, ...page } = getRevenueCatRevenuePayload(query);
  return page;
}

/** Names of those that a key reaches and no sync could read yet. */
const readUnsyncedProjects = (store: StoreReader): string[] =>
  store.has('revenuecat_key_projects')
    ? store
        .all<{ name: string }>(
          `SELECT DISTINCT COALESCE(project_name, project_id) AS name FROM revenuecat_key_projects
           WHERE project_id <> '' AND project_id NOT IN (SELECT project_id FROM revenuecat_projects)
           ORDER BY 1`,
        )
        .map(({ name }) => name)
    : [];

/** Apps come as App Store ids, whose names the sales reports tell, or as package names. */
function projectOf(appId: string, projects: readonly RevenueCatProject[]): string | null {
  const listed = readStore('app_store_connect', (store) =>
    store.has('asc_daily_metrics')
      ? store.get<{ name: string }>(
          `SELECT app_name AS name FROM asc_daily_metrics
           WHERE app_apple_id = ? ORDER BY metric_date DESC LIMIT 1`,
          appId,
        )
      : undefined,
  );
  return matchRevenueCatProject(projects, { appName: listed?.name, bundleId: appId });
}

const knownRevenueDays = (store: StoreReader, { projectId }: RevenueCatProject) =>
  knownDaysIn(store, 'revenuecat_chart_points', { project_id: projectId, chart_name: 'revenue' });

/** The ids come as a JSON list. */
type Scope = DayWindow & { projectIds: string };

const OF_PROJECTS = 'project_id IN (SELECT value FROM json_each(:projectIds))';

function readMetrics(store: StoreReader, { projectIds }: Scope): RevenueCatMetric[] {
  return store.all(
    `SELECT metric_id AS metricId, MIN(name) AS name, MIN(description) AS description,
       MIN(unit) AS unit, MIN(period) AS period, SUM(value) AS value
     FROM revenuecat_overview_metrics WHERE ${OF_PROJECTS} GROUP BY metric_id`,
    { projectIds },
  );
}

type Charts = Pick<RevenueCatRevenuePayload, 'chartRows' | 'chartSeries'>;

function readCharts(store: StoreReader, scope: Scope): Charts {
  const chartRows = store.all<Charts['chartRows'][number]>(
    `SELECT chart_name AS chartName, project_id AS projectId, metric_date AS metricDate, value
     FROM revenuecat_chart_points
     WHERE ${OF_PROJECTS} AND metric_date BETWEEN :from AND :to AND chart_name NOT IN ${RATES}
     ORDER BY chart_name, metric_date, project_id`,
    scope,
  );
  const charts = Map.groupBy(chartRows, (point) => point.chartName);
  const chartSeries = Object.fromEntries(
    [...charts].map(([name, points]) => [
      name,
      mergeRevenueCatProjectSeries(points, SNAPSHOT_CHARTS.has(name)),
    ]),
  );
  return { chartRows, chartSeries };
}

/**
 * One chart over several projects. In a chart of levels a project that has no point on a day still has
 * what it had before.
 */
function mergeRevenueCatProjectSeries(
  points: readonly RevenueCatChartPoint[],
  isSnapshot: boolean,
): { metricDate: string; value: number }[] {
  const days = Map.groupBy(points, (point) => point.metricDate);
  const levels = new Map<string, number>();
  return [...days.keys()].sort().map((metricDate) => {
    const today = new Map<string, number>();
    for (const { projectId, value } of days.get(metricDate) ?? []) {
      today.set(projectId, (today.get(projectId) ?? 0) + value);
    }
    for (const [projectId, value] of today) levels.set(projectId, value);
    const values = isSnapshot ? levels.values() : today.values();
    return { metricDate, value: sumOf([...values]) };
  });
}

type Revenue = Pick<RevenueCatRevenuePayload, 'totals' | 'series' | 'segments' | 'rows'>;

function readRevenue(
  store: StoreReader,
  { from, to }: Scope,
  projects: readonly RevenueCatProject[],
): Revenue {
  const rows = store.all<Revenue['rows'][number]>(
    `SELECT metric_date AS metricDate, segment_id AS segmentId, segment_name AS segmentName, revenue
     FROM revenuecat_revenue_daily
     WHERE metric_date BETWEEN :from AND :to AND segment_id IN (SELECT value FROM json_each(:segments))
     ORDER BY metric_date, segment_name`,
    {
      from,
      to,
      segments: JSON.stringify(projects.map((project) => revenueTotalSegment(project.projectId))),
    },
  );
  const revenueOf = (some: readonly { revenue: number }[]) =>
    some.reduce((sum, row) => sum + row.revenue, 0);
  const segments = [...Map.groupBy(rows, (row) => row.segmentId)].map(([segmentId, own]) => ({
    segmentId,
    segmentName: own[0]?.segmentName ?? '',
    revenue: revenueOf(own),
  }));
  return {
    totals: { revenue: revenueOf(rows), rows: rows.length, segments: segments.length },
    series: [...Map.groupBy(rows, (row) => row.metricDate)].map(([metricDate, own]) => ({
      metricDate,
      revenue: revenueOf(own),
    })),
    segments: segments.sort((one, other) => other.revenue - one.revenue),
    rows,
  };
}

/** Of the apps that bear the names of the projects shown. */
function readStoreCountries(
  { from, to }: DayWindow,
  projects: readonly RevenueCatProject[],
  shown: readonly RevenueCatProject[],
): RevenueCatRevenuePayload['countries'] {
  const read = (store: StoreReader) => {
    if (!store.has('asc_country_metrics')) return [];
    const apps = store.all<SoldApp>(SOLD_APPS);
    const isShown = ({ app_apple_id, app_name }: SoldApp) => {
      const projectId = matchRevenueCatProject(projects, {
        appName: app_name,
        bundleId: app_apple_id,
      });
      return shown.some((project) => project.projectId === projectId);
    };
    return store.all<RevenueCatRevenuePayload['countries'][number]>(
      `SELECT country, SUM(revenue) AS proceeds FROM asc_country_metrics
       WHERE metric_date BETWEEN :from AND :to AND app_apple_id IN (SELECT value FROM json_each(:apps))
       GROUP BY country HAVING SUM(revenue) > 0 ORDER BY 2 DESC`,
      { from, to, apps: JSON.stringify(apps.filter(isShown).map((app) => app.app_apple_id)) },
    );
  };
  return readStore('app_store_connect', read) ?? [];
}

/** The window as moments, the second just after its end. */
const momentsOf = ({ from, to, projectIds }: Scope) => ({
  projectIds,
  start: Date.parse(`${from}T00:00:00Z`),
  end: Date.parse(`${addDays(to, 1)}T00:00:00Z`),
});

/** RevenueCat has given times in seconds as well as in milliseconds. */
const milliseconds = (column: string) =>
  `CASE WHEN ${column} > 1000000000000 THEN ${column} ELSE ${column} * 1000 END`;

/** Who used an app within the window. */
function readCustomers(store: StoreReader, scope: Scope): RevenueCatCustomer[] {
  return store.all(
    `SELECT * FROM (
       SELECT customer_id AS customerId, project_id AS projectId, country, platform,
         ${milliseconds('first_seen_at')} AS firstSeenAt, ${milliseconds('last_seen_at')} AS lastSeenAt
       FROM revenuecat_customers WHERE ${OF_PROJECTS})
     WHERE COALESCE(lastSeenAt, firstSeenAt) >= :start AND COALESCE(firstSeenAt, lastSeenAt) < :end
     ORDER BY lastSeenAt DESC, customerId`,
    momentsOf(scope),
  );
}

function readTransactions(store: StoreReader, scope: Scope): RevenueCatTransaction[] {
  return store.all(
    `SELECT * FROM (
       SELECT transaction_id AS transactionId, project_id AS projectId, customer_id AS customerId,
         kind, type, store, product_id AS productId, product_name AS productName, country, status,
         ${milliseconds('purchased_at')} AS purchasedAt, ${milliseconds('expires_at')} AS expiresAt,
         revenue, COALESCE(period_revenue, revenue) AS periodRevenue, currency, environment
       FROM revenuecat_transactions WHERE ${OF_PROJECTS})
     WHERE purchasedAt >= :start AND purchasedAt < :end
     ORDER BY purchasedAt DESC, transactionId`,
    momentsOf(scope),
  );
}
