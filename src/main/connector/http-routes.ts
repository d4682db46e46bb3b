/** What the connector answers to paired programs: stored figures, lookups in the stores, and syncs. */

import { text as readText } from 'node:stream/consumers';
import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { APP_STORE_DAY_TABLES } from '#common/app-store-figures.ts';
import { addDays, type DayWindow, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { daysOf, overlapOf, periodOf, spanOf } from '#common/periods.ts';
import {
  buildAppDetail,
  buildAppSources,
  buildMetricsOverview,
  buildSubscriptionMetrics,
} from '#integrations/app-store-connect/metrics-views.ts';
import type { MetricLevel } from '#integrations/apple-ads/report-rows.ts';
import { credentialBackend, getCredentials } from '#main/databases/connector-store.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import { readerOf } from '#main/databases/store-reader.ts';
import { syncAscAnalytics } from '#main/datasets/app-store-connect/analytics-sync.ts';
import {
  listAscMetricApps,
  readAscAnalyticsDaily,
  readAscAnalyticsSource,
  readAscCountry,
  readAscDaily,
  readAscSubscriptionMetrics,
} from '#main/datasets/app-store-connect/rows.ts';
import { syncAscMetrics } from '#main/datasets/app-store-connect/sales-sync.ts';
import { syncAscSubscriptionMetrics } from '#main/datasets/app-store-connect/subscription-sync.ts';
import { appStoreDb } from '#main/datasets/app-store-connect/tables.ts';
import { computeLocalProfitability } from '#main/datasets/apple-ads/profitability.ts';
import { syncProfitability } from '#main/datasets/apple-ads/sync.ts';
import { readGooglePlayVitals } from '#main/datasets/google-play/rows.ts';
import {
  localQueryVitals,
  syncGooglePlayVitalsLocal,
} from '#main/datasets/google-play/vitals-sync.ts';
import { readMissingDays } from '#main/datasets/missing-days.ts';
import {
  localGetApp,
  localListApps,
  localListCustomerReviews,
  localListReviews,
  localSearchApps,
} from '#main/datasets/sync-engine.ts';
import { error, ok, type ServerContext, type ServerEnv } from '#server/http.ts';

type Answer = (c: ServerContext) => unknown;

const READS: Readonly<Record<string, Answer>> = {
  '/v1/connect/apps': (c) =>
    localListApps({
      limit: queryNumber(c, 'limit'),
      cursor: queryText(c, 'cursor'),
      bundleId: queryText(c, 'bundleId'),
    }),
  '/v1/connect/apps/:appId': (c) => localGetApp(pathText(c, 'appId')),
  '/v1/connect/apps/:appId/customer-reviews': (c) =>
    localListCustomerReviews(pathText(c, 'appId'), {
      limit: queryNumber(c, 'limit'),
      cursor: queryText(c, 'cursor'),
    }),
  '/v1/connect/credentials/status': credentialStatus,
  '/v1/connect/metrics': (c) => buildMetricsOverview(storedMetrics(c, queryText(c, 'appId'), 30)),
  '/v1/connect/metrics/apps': listAscMetricApps,
  '/v1/connect/metrics/apps/:appId': (c) => {
    const appId = pathText(c, 'appId');
    return buildAppDetail({ appId, ...storedMetrics(c, appId, 90) });
  },
  '/v1/connect/metrics/apps/:appId/sources': (c) => {
    const appId = pathText(c, 'appId');
    const { from, to } = coveredDays(c, VISITS, 30, appId) ?? askedDays(c, 30);
    return buildAppSources({ appId, from, to, rows: readAscAnalyticsSource(from, to, appId) });
  },
  '/v1/connect/metrics/subscriptions': (c) => {
    const appId = queryText(c, 'appId');
    const days = coveredDays(c, SUBSCRIPTIONS, 30);
    const { from, to } = days ?? askedDays(c, 30);
    const appMeta = new Map(
      listAscMetricApps().map((app) => [app.app_apple_id, { name: app.app_name }]),
    );
    return {
      ...buildSubscriptionMetrics({
        from,
        to,
        appId,
        rows: readAscSubscriptionMetrics(addDays(from, -1), to, appId),
        appMeta,
      }),
      missing: readMissingDays(appStore(), [SUBSCRIPTIONS], { appId: appId ?? '', days }),
    };
  },
  '/v1/connect/google-play/vitals-daily': (c) => {
    const { from, to } = askedDays(c, 30);
    return readGooglePlayVitals(from, to, queryText(c, 'packageName'));
  },
  '/v1/connect/google-play/apps': (c) =>
    localSearchApps({
      pageSize: queryNumber(c, 'pageSize'),
      pageToken: queryText(c, 'pageToken'),
    }),
  '/v1/connect/google-play/apps/:packageName/reviews': (c) =>
    localListReviews(pathText(c, 'packageName'), {
      maxResults: queryNumber(c, 'maxResults'),
      pageToken: queryText(c, 'pageToken'),
      translationLanguage: queryText(c, 'translationLanguage'),
    }),
  '/v1/connect/google-play/apps/:packageName/vitals/:metricSet': queryVitals,
};

type Sync = (options: { days?: number | undefined }, body: Record<string, unknown>) => unknown;

const SYNCS: Readonly<Record<string, Sync>> = {
  '/v1/sync': (options, body) =>
    syncProfitability({
      ...options,
      campaignLimit: parseNumber(body.campaignLimit),
      limit: parseNumber(body.limit),
      from: textOf(body.from),
      to: textOf(body.to),
      currency: textOf(body.currency),
    }),
  '/v1/sync/asc-metrics': syncAscMetrics,
  '/v1/sync/asc-subscription-metrics': syncAscSubscriptionMetrics,
  '/v1/sync/asc-analytics': syncAscAnalytics,
  '/v1/sync/google-play-vitals': syncGooglePlayVitalsLocal,
};

export function addDataRoutes(app: Hono<ServerEnv>): void {
  const answering = (read: Answer) => async (c: ServerContext) => {
    try {
      return ok(c, await read(c));
    } catch (failure) {
      return sendError(c, failure);
    }
  };
  for (const [path, read] of Object.entries(READS)) app.get(path, answering(read));
  app.post(
    '/v1/connect/google-play/apps/:packageName/vitals/:metricSet/query',
    answering(queryVitals),
  );
  for (const [path, sync] of Object.entries(SYNCS)) {
    app.post(path, async (c) => {
      try {
        return ok(c, await sync({ days: parseNumber(c.var.body.days) }, c.var.body));
      } catch (failure) {
        return error(c, 'SYNC_FAILED', errorMessage(failure), 400);
      }
    });
  }
  app.get('/v1/connect/apple-ads/profitability', (c) =>
    ok(
      c,
      computeLocalProfitability({
        level: parseLevel(queryText(c, 'level')),
        from: queryText(c, 'from'),
        to: queryText(c, 'to'),
        days: queryNumber(c, 'days'),
        minSpend: queryNumber(c, 'minSpend'),
        includeInsights: queryText(c, 'includeInsights') !== 'false',
      }),
    ),
  );
}

async function credentialStatus() {
  const credentials = await getCredentials();
  const { issuerId, keyId, privateKey, vendorNumber } = credentials?.appStoreConnect ?? {};
  const connected = Boolean(issuerId && keyId && privateKey);
  const syncedApps = connected ? listAscMetricApps().length : 0;
  return {
    source: 'local',
    connected,
    hasVendorNumber: Boolean(vendorNumber),
    credentialsBackend: await credentialBackend(),
    syncedApps,
    hasSyncedMetrics: syncedApps > 0,
    keyId: keyId || null,
    updatedAt: credentials?.updatedAt ?? null,
  };
}

const SALES = 'asc_daily_metrics';
const VISITS = 'asc_analytics_source_metrics';
const SUBSCRIPTIONS = 'asc_subscription_metrics_daily';

const appStore = () => readerOf(appStoreDb());

/** What a table knows of the days that are asked for; visits are told app by app. */
function coveredDays(
  c: ServerContext,
  table: string,
  otherwise: number,
  appId?: string,
): DayWindow | null {
  const known = knownDaysIn(appStore(), table, appId ? { app_apple_id: appId } : {});
  return known && overlapOf(known, daysOf(known, periodAsked(c, otherwise)));
}

function storedMetrics(c: ServerContext, appId: string | undefined, otherwise: number) {
  const days = {
    sales: coveredDays(c, SALES, otherwise),
    visits: coveredDays(c, VISITS, otherwise, appId),
  };
  const { sales, visits } = days;
  return {
    ...(sales ?? visits ?? askedDays(c, otherwise)),
    days,
    missing: readMissingDays(appStore(), APP_STORE_DAY_TABLES, {
      appId: appId ?? '',
      days: spanOf([sales, visits]),
    }),
    salesRows: sales ? readAscDaily(sales.from, sales.to, appId) : [],
    visitedSales: visits ? readAscDaily(visits.from, visits.to, appId) : [],
    countryRows: sales ? readAscCountry(sales.from, sales.to, appId) : [],
    analyticsRows: visits ? readAscAnalyticsDaily(visits.from, visits.to, appId) : [],
  };
}

async function queryVitals(c: ServerContext) {
  const list = (name: string) =>
    queryText(c, name)
      ?.split(',')
      .map((item) => item.trim())
      .filter((item) => item !== '');
  return localQueryVitals(pathText(c, 'packageName'), pathText(c, 'metricSet'), {
    days: queryNumber(c, 'days'),
    endOffsetDays: queryNumber(c, 'endOffsetDays'),
    filter: queryText(c, 'filter'),
    dimensions: list('dimensions'),
    metrics: list('metrics'),
    body: (c.req.method === 'GET' ? await bodyOfGet(c) : asRecord(c.var.body)) ?? undefined,
  });
}

/** A GET may bring its query as a body too, which requests of the standard kind don't hand over. */
async function bodyOfGet(c: ServerContext) {
  const { incoming } = c.env as HttpBindings;
  return parseRecord(await readText(incoming));
}

/** The stores' clients say with which status and code they were refused. */
function sendError(c: ServerContext, failure: unknown): Response {
  const { statusCode, status, code } = Object(failure) as Record<string, unknown>;
  const refused = Number(statusCode ?? status);
  const isRefusal = Number.isInteger(refused) && refused >= 400 && refused < 600;
  return error(
    c,
    typeof code === 'string' ? code : 'REQUEST_FAILED',
    errorMessage(failure),
    isRefusal ? (refused as ContentfulStatusCode) : 400,
  );
}

// Parameters

const pathText = (c: ServerContext, name: string) => c.req.param(name) ?? '';

/** A parameter that comes twice counts as missing. */
function queryText(c: ServerContext, name: string): string | undefined {
  const values = c.req.queries(name);
  return values?.length === 1 ? values[0] : undefined;
}

const queryNumber = (c: ServerContext, name: string) => parseNumber(queryText(c, name));

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

function parseNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

const periodAsked = (c: ServerContext, otherwise: number) =>
  periodOf(
    { days: queryNumber(c, 'days'), from: queryText(c, 'from'), to: queryText(c, 'to') },
    otherwise,
  );

/** Up to yesterday, where the days don't follow from what is stored. */
function askedDays(c: ServerContext, otherwise: number): DayWindow {
  const yesterday = isoDaysAgo(1);
  return daysOf({ from: yesterday, to: yesterday }, periodAsked(c, otherwise));
}

const LEVELS: readonly MetricLevel[] = ['campaign', 'adgroup', 'search_term', 'country'];

const parseLevel = (level: string | undefined): MetricLevel =>
  LEVELS.find((known) => known === level) ?? 'keyword';
