/**
 * What the connector answers to paired programs: stored figures, lookups in the stores, and syncs. All of that takes
 * longer than pages may wait, so it runs outside the main process.
 */

import { Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { errorMessage } from '#common/error-message.ts';
import { asRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { credentialBackend, getCredentials } from '#main/databases/connector-store.ts';
import { syncAscAnalytics } from '#main/datasets/app-store-connect/analytics-sync.ts';
import { listAscMetricApps } from '#main/datasets/app-store-connect/rows.ts';
import { syncAscMetrics } from '#main/datasets/app-store-connect/sales-sync.ts';
import { syncAscSubscriptionMetrics } from '#main/datasets/app-store-connect/subscription-sync.ts';
import { syncProfitability } from '#main/datasets/apple-ads/sync.ts';
import {
  localQueryVitals,
  syncGooglePlayVitalsLocal,
} from '#main/datasets/google-play/vitals-sync.ts';
import {
  localGetApp,
  localListApps,
  localListCustomerReviews,
  localListReviews,
  localSearchApps,
} from '#main/datasets/sync-engine.ts';
import { error, jsonBody, ok, type ServerContext, type ServerEnv } from '#server/http.ts';
import { type Asked, answerFromStore, numberIn, STORED_ROUTES } from './stored-answers.ts';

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
      campaignLimit: numberIn(body.campaignLimit),
      limit: numberIn(body.limit),
      from: textOf(body.from),
      to: textOf(body.to),
      currency: textOf(body.currency),
    }),
  '/v1/sync/asc-metrics': syncAscMetrics,
  '/v1/sync/asc-subscription-metrics': syncAscSubscriptionMetrics,
  '/v1/sync/asc-analytics': syncAscAnalytics,
  '/v1/sync/google-play-vitals': syncGooglePlayVitalsLocal,
};

/** The path has its query. */
export type DataRequest = { method: string; path: string; body: string };
export type DataReply = { status: number; type: string; text: string };

let answers: Hono<ServerEnv> | null = null;

/** Whoever calls this has made sure that the program is paired. */
export async function answerData({ method, path, body }: DataRequest): Promise<DataReply> {
  if (!answers) {
    answers = new Hono<ServerEnv>().use(jsonBody(Number.POSITIVE_INFINITY));
    addDataRoutes(answers);
  }
  const sent = { headers: { 'Content-Type': 'application/json' }, body };
  const reply = await answers.request(path, { method, ...(method === 'POST' && sent) }, { body });
  const type = reply.headers.get('Content-Type') ?? '';
  return { status: reply.status, type, text: await reply.text() };
}

export function addDataRoutes(app: Hono<ServerEnv>): void {
  const answering = (read: Answer) => async (c: ServerContext) => {
    try {
      return ok(c, await read(c));
    } catch (failure) {
      return sendError(c, failure);
    }
  };
  for (const [path, read] of Object.entries(READS)) app.get(path, answering(read));
  for (const route of STORED_ROUTES) {
    app.get(route, (c) => {
      try {
        return c.body(answerFromStore(route, askedOf(c)), 200, {
          'Content-Type': 'application/json',
        });
      } catch (failure) {
        return sendError(c, failure);
      }
    });
  }
  app.post(
    '/v1/connect/google-play/apps/:packageName/vitals/:metricSet/query',
    answering(queryVitals),
  );
  for (const [path, sync] of Object.entries(SYNCS)) {
    app.post(path, async (c) => {
      try {
        return ok(c, await sync({ days: numberIn(c.var.body.days) }, c.var.body));
      } catch (failure) {
        return error(c, 'SYNC_FAILED', errorMessage(failure), 400);
      }
    });
  }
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

function queryVitals(c: ServerContext) {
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
    body: (c.req.method === 'GET' ? bodyOfGet(c) : asRecord(c.var.body)) ?? undefined,
  });
}

/** A GET may bring its query as a body too, which requests of the standard kind don't hand over. */
const bodyOfGet = (c: ServerContext) => parseRecord((c.env as { body: string }).body);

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

const askedOf = (c: ServerContext): Asked => ({
  ...Object.fromEntries(Object.keys(c.req.queries()).map((name) => [name, queryText(c, name)])),
  ...c.req.param(),
});

const pathText = (c: ServerContext, name: string) => c.req.param(name) ?? '';

/** A parameter that comes twice counts as missing. */
function queryText(c: ServerContext, name: string): string | undefined {
  const values = c.req.queries(name);
  return values?.length === 1 ? values[0] : undefined;
}

const queryNumber = (c: ServerContext, name: string) => numberIn(queryText(c, name));

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
