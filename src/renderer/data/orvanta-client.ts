/**
 * Clients of the product's own APIs, over whatever carries their requests: plain HTTP, or the desktop's
 * bridge with the user's credentials.
 */

import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { ApiError } from './api/error.ts';
import { mapGooglePlayAnalyticsForPackage } from './google-play-view.ts';

/** Members without a value are left out. */
type QueryParams = Record<string, string | number | undefined>;

export type RequestOptions = {
  method?: string;
  params?: QueryParams;
  headers?: Record<string, string>;
  body?: unknown;
};

export type Transport = { fetchJson: (path: string, options?: RequestOptions) => Promise<unknown> };

type HttpTransportOptions = {
  baseUrl?: string;
  fetch?: (url: string, init: RequestInit) => Promise<Response>;
  headers?:
    | Record<string, string>
    | (() => Record<string, string> | Promise<Record<string, string>>);
};

export function withQuery(path: string, params: QueryParams = {}): string {
  const given = Object.entries(params).filter(([, value]) => value !== undefined);
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return query.size > 0 ? `${path}?${query}` : path;
}

export function createHttpTransport({
  baseUrl = '',
  fetch = globalThis.fetch,
  headers = {},
}: HttpTransportOptions = {}): Transport {
  return {
    async fetchJson(path, { method = 'GET', params, headers: own, body } = {}) {
      const shared = typeof headers === 'function' ? await headers() : headers;
      const response = await fetch(withQuery(`${baseUrl}/api${path}`, params), {
        method,
        headers: { 'Content-Type': 'application/json', ...shared, ...own },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      });
      const reply: unknown = await response.json().catch(() => ({}));
      if (response.ok) return reply;
      const message = asRecord(asRecord(reply)?.error)?.message;
      const text = typeof message === 'string' && message;
      throw new ApiError(text || `Request failed (${response.status})`, response.status);
    },
  };
}

type StoreOptions = { country?: string; platform?: StorePlatform; lang?: string };

/** Google Play answers in a language, the App Store in that of the country. */
const storeParams = ({ platform, lang }: StoreOptions): QueryParams => ({
  platform,
  lang: lang ?? (platform === 'google' ? 'en' : undefined),
});

const MIN_QUERY_LENGTH = 2;

export function createOrvantaClient(transport: Transport) {
  const get = async (path: string, params: QueryParams, options: StoreOptions) => {
    const reply = await transport.fetchJson(path, {
      params: { ...params, ...storeParams(options) },
    });
    return { reply, record: asRecord(reply) ?? {} };
  };
  const app = (id: string) => `/apps/${encodeURIComponent(id)}`;
  const dataAndMeta = ({ data, meta }: LooseRecord) => ({ data: data ?? null, meta });

  return {
    apps: {
      async search(query: string, options: StoreOptions = {}): Promise<unknown[]> {
        const q = query.trim();
        if (q.length < MIN_QUERY_LENGTH) return [];
        const params = { q, country: options.country ?? 'us' };
        return asArray((await get('/apps/search', params, options)).record.apps);
      },
      async countryRankings(
        appId: string,
        options: StoreOptions & { chart?: string; includeReviews?: boolean } = {},
      ): Promise<unknown[]> {
        const { chart = 'top-free', includeReviews = true } = options;
        const params = { chart, includeReviews: includeReviews ? 1 : undefined };
        const { record } = await get(`${app(appId)}/country-rankings`, params, options);
        return asArray(record.rankings);
      },
      async similar(appId: string, options: StoreOptions = {}): Promise<unknown[]> {
        const params = { country: options.country ?? 'us' };
        const { reply, record } = await get(`${app(appId)}/similar`, params, options);
        return Array.isArray(reply) ? reply : asArray(record.data);
      },
      async intelligence(appId: string, options: StoreOptions = {}): Promise<unknown> {
        const params = { country: options.country ?? 'us' };
        return (await get(`${app(appId)}/intelligence`, params, options)).reply;
      },
      async metadata(
        appId: string,
        options: StoreOptions & { device?: string } = {},
      ): Promise<unknown> {
        const { country = 'us', device = 'iphone' } = options;
        return (await get(app(appId), { country, device }, options)).reply;
      },
      async keywords(
        appId: string,
        options: StoreOptions & { discover?: boolean } = {},
      ): Promise<LooseRecord> {
        const params = { country: options.country ?? 'us', discover: options.discover ? 1 : 0 };
        const { record } = await get(`/orvanta${app(appId)}/keywords`, params, options);
        return asRecord(record.data) ?? {};
      },
      async reviews(
        appId: string,
        options: StoreOptions & { page?: number; sortBy?: string } = {},
      ): Promise<{ reviews: unknown[]; hasMore: boolean; page: number }> {
        const { country = 'us', page = 1, sortBy = 'mostRecent' } = options;
        const params = { country, page, sortBy };
        const { record } = await get(`/orvanta${app(appId)}/reviews`, params, options);
        const data = asRecord(record.data);
        return {
          reviews: asArray(data?.reviews),
          hasMore: data?.hasMore === true,
          page: Number(data?.page ?? page),
        };
      },
    },
    keywords: {
      async trends(appId: string, keyword: string, options: StoreOptions & { days?: number } = {}) {
        const params = { keyword, country: options.country ?? 'us', days: options.days ?? 30 };
        const path = `/orvanta${app(appId)}/keywords/trends`;
        return dataAndMeta((await get(path, params, options)).record);
      },
      async metrics(keyword: string, options: StoreOptions = {}) {
        const params = { keyword, country: options.country ?? 'us' };
        return dataAndMeta((await get('/orvanta/keywords/metrics', params, options)).record);
      },
    },
  };
}

type RevenueCatAccess = { rcSecretKey?: string; rcProjectId?: string };
type RevenueCatKey = { rcSecretKey: string; rcProjectId?: string };

function revenueCatHeaders({ rcSecretKey, rcProjectId }: RevenueCatAccess): Record<string, string> {
  return {
    ...(rcSecretKey !== undefined && { 'X-RC-Key': rcSecretKey }),
    ...(rcProjectId && { 'X-RC-Project': rcProjectId }),
  };
}

type AdsQuery = { days?: number; level?: string; minSpend?: number; country?: string };
type Period = { from?: string; to?: string };
type MetricsQuery = { startDate?: string; endDate?: string; limit?: number };
type SuperwallQuery = { applicationId?: string; environment?: string; datePreset?: string };

const superwallParams = ({ applicationId, environment, datePreset }: SuperwallQuery) => ({
  application_id: applicationId,
  environment,
  date_preset: datePreset,
});

/** Data that the hosted service syncs from the user's accounts. */
export function createOrvantaConnectClient(transport: Transport) {
  async function call(path: string, options: RequestOptions): Promise<unknown> {
    return asRecord(await transport.fetchJson(path, options))?.data;
  }
  function get(path: string, query: QueryParams = {}, headers: Record<string, string> = {}) {
    // An empty text counts as not given, a zero as given.
    const given = Object.entries(query).filter(([, value]) => value !== '');
    return call(path, { params: Object.fromEntries(given), headers });
  }

  return {
    googlePlay: {
      importReports(wanted: { bucket?: string; prefixes?: string[]; maxObjects?: number }) {
        const { bucket, prefixes, maxObjects } = wanted;
        const body = {
          ...(bucket && { bucket }),
          ...(prefixes?.length && { prefixes }),
          ...(maxObjects && { maxObjects }),
        };
        return call('/google-play/analytics/import-reports', { method: 'POST', body });
      },
      async getAppAnalyticsView(packageName: string, { from, to }: Required<Period>) {
        const path = `/google-play/apps/${encodeURIComponent(packageName)}/analytics`;
        const [overview, sources, searchTerms] = await Promise.all(
          ['', '/sources', '/search-terms'].map((part) => get(path + part, { from, to })),
        );
        return mapGooglePlayAnalyticsForPackage(overview, sources, searchTerms, packageName);
      },
    },
    appleAds: {
      getProfitability({
        rcSecretKey,
        rcProjectId,
        ...query
      }: RevenueCatAccess & AdsQuery & Period & { limit?: number; campaignLimit?: number }) {
        const headers = revenueCatHeaders({
          rcSecretKey: rcSecretKey?.trim() || undefined,
          rcProjectId,
        });
        return get('/apple-ads/profitability', query, headers);
      },
      getPlaybookStatus: ({ rcSecretKey, rcProjectId }: RevenueCatAccess) =>
        get(
          '/apple-ads/playbook/status',
          {},
          revenueCatHeaders({ rcSecretKey: rcSecretKey || undefined, rcProjectId }),
        ),
      getRecommendations: ({
        rcSecretKey,
        rcProjectId,
        ...query
      }: RevenueCatKey & AdsQuery & { appId?: string; minRating?: number }) =>
        get(
          '/apple-ads/playbook/recommendations',
          query,
          revenueCatHeaders({ rcSecretKey, rcProjectId }),
        ),
      getReviewCountryGate: (query: { appId: string; minRating?: number }) =>
        get('/apple-ads/review-country-gate', query),
    },
    revenuecat: {
      getAttributionSummary: ({ limit, ...access }: RevenueCatKey & { limit?: number }) =>
        get('/revenuecat/attribution-summary', { limit }, revenueCatHeaders(access)),
      getMetricsDashboard: (query: MetricsQuery & { projectId?: string }) =>
        get('/revenuecat/metrics/dashboard', {
          start_date: query.startDate,
          end_date: query.endDate,
          limit: query.limit,
          project_id: query.projectId,
        }),
      getMetricsChart: (query: {
        chartName: string;
        startDate?: string;
        endDate?: string;
        resolution?: string;
      }) =>
        get(`/revenuecat/metrics/charts/${encodeURIComponent(query.chartName)}`, {
          start_date: query.startDate,
          end_date: query.endDate,
          resolution: query.resolution,
        }),
      getMetricsTransactions: ({ startDate, endDate, limit }: MetricsQuery) =>
        get('/revenuecat/metrics/transactions', {
          start_date: startDate,
          end_date: endDate,
          limit,
        }),
      getSubscribers: (query: { maxCustomers?: number; includeSandbox?: boolean }) =>
        get('/revenuecat/subscribers', {
          max_customers: query.maxCustomers,
          include_sandbox: query.includeSandbox ? 'true' : undefined,
        }),
    },
    superwall: {
      getMetricsOverview: (query: SuperwallQuery) =>
        get('/superwall/metrics/overview', superwallParams(query)),
      getMetricsDashboard: (query: SuperwallQuery) =>
        get('/superwall/metrics/dashboard', superwallParams(query)),
      getMetricsTransactions: (query: SuperwallQuery & { eventType?: string }) =>
        get('/superwall/metrics/transactions', {
          ...superwallParams(query),
          event_type: query.eventType,
        }),
    },
    tiktokAds: {
      getPerformance: (
        query: Period & {
          advertiserId?: string;
          days?: number;
          level?: string;
          limit?: number;
          currency?: string;
        },
      ) => get('/tiktok-ads/performance', query),
    },
  };
}
