/** Stored App Store figures of a window of days, as screens and connector clients read them. */

import { rounded } from '#common/rounded.ts';
import {
  type AscAcquisitionDailyRow,
  type AscAnalyticsSourceRow,
  type AscCountryDailyRow,
  type AscSalesDailyRow,
  isAscAcquisitionSource,
  toNumber,
} from './sales-reports.ts';

export type AscAppMeta = ReadonlyMap<string, { name?: string | null; iconUrl?: string | null }>;

type SalesTotals = {
  downloads: number;
  revenue: number;
  iap_count: number;
  subscriptions: number;
  trials: number;
  impressions: number;
  page_views: number;
  /** Downloads for an impression, or for a page view where impressions are missing. */
  conversion_rate: number;
};

type CountryTotals = { country: string; downloads: number; revenue: number };

export type AscMetricsOverview = {
  from: string;
  to: string;
  totals: SalesTotals;
  apps: ({ appId: string; appName: string; iconUrl: string | null } & SalesTotals)[];
  countries: CountryTotals[];
  rows: AscSalesDailyRow[];
};

export type AscAppDetail = {
  appId: string;
  appName: string;
  from: string;
  to: string;
  totals: SalesTotals;
  daily: (Omit<AscSalesDailyRow, 'app_apple_id'> & { impressions: number; page_views: number })[];
  countries: CountryTotals[];
};

const MAX_DETAIL_COUNTRIES = 20;

export function buildMetricsOverview(input: {
  from: string;
  to: string;
  salesRows: AscSalesDailyRow[];
  countryRows: readonly AscCountryDailyRow[];
  analyticsRows?: readonly AscAcquisitionDailyRow[];
  appMeta?: AscAppMeta;
}): AscMetricsOverview {
  const { from, to, salesRows, countryRows, analyticsRows = [], appMeta } = input;
  const salesByApp = Map.groupBy(salesRows, (row) => row.app_apple_id);
  const analyticsByApp = Map.groupBy(analyticsRows, (row) => row.app_apple_id);
  const appIds = new Set([...salesByApp.keys(), ...analyticsByApp.keys()]);
  const apps = [...appIds].map((appId) => {
    const sales = salesByApp.get(appId) ?? [];
    const meta = appMeta?.get(appId);
    const storedName = sales[0]?.app_name || appId;
    return {
      appId,
      appName: (storedName === appId && meta?.name) || storedName,
      iconUrl: meta?.iconUrl ?? null,
      ...salesTotals(sales, analyticsByApp.get(appId) ?? []),
    };
  });
  return {
    from,
    to,
    totals: salesTotals(salesRows, analyticsRows),
    apps: apps.sort((a, b) => b.downloads - a.downloads),
    countries: countryTotals(countryRows),
    rows: salesRows,
  };
}

/** The rows are those of one app. */
export function buildAppDetail(input: {
  appId: string;
  from: string;
  to: string;
  salesRows: readonly AscSalesDailyRow[];
  countryRows: readonly AscCountryDailyRow[];
  analyticsRows?: readonly AscAcquisitionDailyRow[];
}): AscAppDetail {
  const { appId, from, to, salesRows, countryRows, analyticsRows = [] } = input;
  const analytics = new Map(analyticsRows.map((row) => [row.metric_date, row]));
  const soldDays = new Set(salesRows.map((row) => row.metric_date));
  const unsoldDays = [...analytics.keys()].filter((day) => !soldDays.has(day));
  const unsold = {
    app_name: salesRows[0]?.app_name ?? appId,
    downloads: 0,
    revenue: 0,
    subscriptions: 0,
    trials: 0,
    iap_count: 0,
  };
  const daily = [...salesRows, ...unsoldDays.map((metric_date) => ({ ...unsold, metric_date }))]
    .sort((a, b) => compare(a.metric_date, b.metric_date))
    .map((row) => ({
      metric_date: row.metric_date,
      downloads: row.downloads,
      revenue: row.revenue,
      subscriptions: row.subscriptions,
      trials: row.trials,
      iap_count: row.iap_count,
      app_name: row.app_name,
      impressions: toNumber(analytics.get(row.metric_date)?.impressions_unique),
      page_views: toNumber(analytics.get(row.metric_date)?.page_views_unique),
    }));
  return {
    appId,
    appName: daily[0]?.app_name || appId,
    from,
    to,
    totals: salesTotals(salesRows, [...analytics.values()]),
    daily,
    countries: countryTotals(countryRows).slice(0, MAX_DETAIL_COUNTRIES),
  };
}

export function ascAcquisitionConversionRate(
  downloads: number,
  impressions: number,
  pageViews: number,
): number {
  return cappedShare(downloads, impressions > 0 ? impressions : pageViews);
}

/** Active subscriptions are a level, not a flow: over days and apps only their peak is known. */
function salesTotals(
  sales: readonly AscSalesDailyRow[],
  analytics: readonly AscAcquisitionDailyRow[],
): SalesTotals {
  const downloads = sum(sales, 'downloads');
  const impressions = sum(analytics, 'impressions_unique');
  const pageViews = sum(analytics, 'page_views_unique');
  return {
    downloads,
    revenue: sum(sales, 'revenue'),
    iap_count: sum(sales, 'iap_count'),
    subscriptions: peak(sales, 'subscriptions'),
    trials: peak(sales, 'trials'),
    impressions,
    page_views: pageViews,
    conversion_rate: ascAcquisitionConversionRate(downloads, impressions, pageViews),
  };
}

function countryTotals(rows: readonly AscCountryDailyRow[]): CountryTotals[] {
  return [...Map.groupBy(rows, (row) => row.country)]
    .map(([country, ofCountry]) => ({
      country,
      downloads: sum(ofCountry, 'downloads'),
      revenue: sum(ofCountry, 'revenue'),
    }))
    .sort((a, b) => b.downloads - a.downloads);
}

// Where visits come from

export type AscAppSources = {
  appId: string;
  from: string;
  to: string;
  sources: ({ source: string } & VisitTotals)[];
  /** Of the visits that the store itself brought. */
  totals: VisitTotals;
};

/** Here the rate is page views for an impression. */
type VisitTotals = { impressions: number; page_views: number; conversion_rate: number };

type SourceRow = Pick<AscAnalyticsSourceRow, 'source' | 'impressions_unique' | 'page_views_unique'>;

export function buildAppSources(input: {
  appId: string;
  from: string;
  to: string;
  rows: readonly SourceRow[];
}): AscAppSources {
  const { appId, from, to, rows } = input;
  const sources = [...Map.groupBy(rows, (row) => row.source || 'Unavailable')]
    .map(([source, ofSource]) => ({ source, ...visitTotals(ofSource) }))
    .sort((a, b) => b.impressions - a.impressions);
  const acquired = rows.filter((row) => isAscAcquisitionSource(row.source));
  return { appId, from, to, sources, totals: visitTotals(acquired) };
}

function visitTotals(rows: readonly SourceRow[]): VisitTotals {
  const impressions = sum(rows, 'impressions_unique');
  const pageViews = sum(rows, 'page_views_unique');
  return {
    impressions,
    page_views: pageViews,
    conversion_rate: cappedShare(pageViews, impressions),
  };
}

// Subscriptions

/** What a day's events are counted under. */
export const ASC_SUBSCRIPTION_EVENTS = [
  'new_subscriptions',
  'canceled_subscriptions',
  'refunded_subscriptions',
  'reactivated_subscriptions',
  'trial_starts',
  'trial_conversions',
  'expired_subscriptions',
  'billing_retries',
] as const;

const TOTALLED_EVENTS = [
  'new_subscriptions',
  'canceled_subscriptions',
  'refunded_subscriptions',
  'trial_starts',
  'trial_conversions',
  'expired_subscriptions',
] as const;

type SubscriptionFigures = {
  mrr_usd: number;
  arpu_usd: number;
  paying_subscribers: number;
  /** A fraction: 0.05 is five per cent. */
  churn_rate: number;
};

type SubscriptionDay = SubscriptionFigures &
  Record<(typeof ASC_SUBSCRIPTION_EVENTS)[number], number>;

export type AscSubscriptionDailyRow = SubscriptionDay & {
  app_apple_id: string;
  metric_date: string;
};

export type AscSubscriptionMetrics = {
  from: string;
  to: string;
  appId: string | null;
  totals: {
    mrr_usd: number;
    /** A fraction of the first day's revenue. */
    mrr_delta_pct: number;
    arr_usd: number;
    paying_subscribers: number;
    arpu_usd: number;
    avg_churn_rate: number;
    trial_conversion_rate: number;
  } & Record<(typeof TOTALLED_EVENTS)[number], number>;
  apps: (SubscriptionFigures & {
    appId: string;
    appName: string;
    iconUrl: string | null;
    /** The three sums cover the whole window, whatever its length. */
    new_subscriptions_30d: number;
    canceled_subscriptions_30d: number;
    trial_conversions_30d: number;
  })[];
  series: (SubscriptionDay & { metric_date: string })[];
};

export function buildSubscriptionMetrics(input: {
  from: string;
  to: string;
  appId?: string | null;
  rows: readonly AscSubscriptionDailyRow[];
  appMeta?: AscAppMeta;
}): AscSubscriptionMetrics {
  const { from, to, appId = null, rows, appMeta } = input;
  const series = [...Map.groupBy(rows, (row) => row.metric_date)]
    .sort(([a], [b]) => compare(a, b))
    .map(([metric_date, ofDay]) => subscriptionDay(metric_date, ofDay));
  const first = series[0];
  const last = series.at(-1);
  const mrr = last?.mrr_usd ?? 0;
  const firstMrr = first?.mrr_usd ?? 0;
  const apps = [...Map.groupBy(rows, (row) => row.app_apple_id)].map(([id, ofApp]) => {
    const latest = ofApp.reduce((a, b) => (b.metric_date > a.metric_date ? b : a));
    return {
      appId: id,
      appName: appMeta?.get(id)?.name || id,
      iconUrl: appMeta?.get(id)?.iconUrl ?? null,
      mrr_usd: rounded(toNumber(latest.mrr_usd), 2),
      arpu_usd: rounded(toNumber(latest.arpu_usd), 4),
      paying_subscribers: toNumber(latest.paying_subscribers),
      churn_rate: rounded(toNumber(latest.churn_rate), 6),
      new_subscriptions_30d: sum(ofApp, 'new_subscriptions'),
      canceled_subscriptions_30d: sum(ofApp, 'canceled_subscriptions'),
      trial_conversions_30d: sum(ofApp, 'trial_conversions'),
    };
  });
  const events = sums(series, TOTALLED_EVENTS);
  return {
    from,
    to,
    appId,
    totals: {
      mrr_usd: mrr,
      mrr_delta_pct: rounded(share(mrr - firstMrr, firstMrr), 4),
      arr_usd: rounded(mrr * 12, 2),
      paying_subscribers: last?.paying_subscribers ?? 0,
      arpu_usd: last?.arpu_usd ?? 0,
      avg_churn_rate: meanChurn(series),
      trial_conversion_rate: rounded(share(events.trial_conversions, events.trial_starts), 4),
      ...events,
    },
    apps: apps.sort((a, b) => b.mrr_usd - a.mrr_usd),
    series,
  };
}

function subscriptionDay(metric_date: string, rows: readonly SubscriptionDay[]) {
  const mrr = sum(rows, 'mrr_usd');
  const paying = sum(rows, 'paying_subscribers');
  return {
    metric_date,
    mrr_usd: rounded(mrr, 2),
    arpu_usd: rounded(share(mrr, paying), 4),
    paying_subscribers: paying,
    ...sums(rows, ASC_SUBSCRIPTION_EVENTS),
    churn_rate: meanChurn(rows),
  };
}

/** An app with more subscribers weighs more. */
function meanChurn(rows: readonly SubscriptionFigures[]): number {
  const lost = rows.reduce(
    (total, row) => total + toNumber(row.paying_subscribers) * toNumber(row.churn_rate),
    0,
  );
  return rounded(share(lost, sum(rows, 'paying_subscribers')), 6);
}

// Arithmetic over rows whose numbers may be texts

function sum<Key extends string>(rows: readonly { [K in Key]: unknown }[], key: Key): number {
  return rows.reduce((total, row) => total + toNumber(row[key]), 0);
}

function sums<Key extends string>(
  rows: readonly { [K in Key]: unknown }[],
  keys: readonly Key[],
): Record<Key, number> {
  return Object.fromEntries(keys.map((key) => [key, sum(rows, key)])) as Record<Key, number>;
}

function peak<Key extends string>(rows: readonly { [K in Key]: unknown }[], key: Key): number {
  return rows.reduce((highest, row) => Math.max(highest, toNumber(row[key])), 0);
}

function share(part: number, whole: number): number {
  return whole === 0 ? 0 : part / whole;
}

function cappedShare(part: number, whole: number): number {
  return whole > 0 ? Math.min(part / whole, 1) : 0;
}

function compare(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
