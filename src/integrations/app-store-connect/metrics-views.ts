/** Stored App Store figures of a window of days, as screens and connector clients read them. */

import { monthlyChurn } from '#common/churn.ts';
import type { DayWindow } from '#common/days.ts';
import { type OrUnknown, unknownOf } from '#common/figures.ts';
import { isTold, type MissingDays, missingDaysInWords } from '#common/missing-days.ts';
import { rounded } from '#common/rounded.ts';
import {
  type AscAcquisitionDailyRow,
  type AscAnalyticsSourceRow,
  type AscCountryDailyRow,
  type AscSalesDailyRow,
  isAscAcquisitionSource,
  toNumber,
} from './sales-reports.ts';
import { averageChurn } from './subscription-totals.ts';

type AscAppMeta = ReadonlyMap<string, { name?: string | null; iconUrl?: string | null }>;

/**
 * Which days the rows are of: visits are told days later than sales. Null where no report has told of any;
 * the sums are without the missing days.
 */
type Coverage = {
  days: Record<'sales' | 'visits', DayWindow | null>;
  missing: readonly MissingDays[];
};

/** Null is unknown. */
type SalesTotals = {
  downloads: number | null;
  revenue: number | null;
  iap_count: number | null;
  subscriptions: number | null;
  trials: number | null;
  impressions: number | null;
  page_views: number | null;
  /** Downloads for a view of the product page, both from everywhere. */
  conversion_rate: number | null;
};

type CountryTotals = { country: string; downloads: number; revenue: number };

type Told = DayWindow & {
  /** The days of impressions and page views. */
  visits: DayWindow | null;
  missing: readonly MissingDays[];
  /** On what is missing, in words. */
  note?: string;
};

export type AscMetricsOverview = Told & {
  totals: SalesTotals;
  apps: ({ appId: string; appName: string; iconUrl: string | null } & SalesTotals)[];
  countries: CountryTotals[];
  rows: AscSalesDailyRow[];
};

export type AscAppDetail = Told & {
  appId: string;
  appName: string;
  totals: SalesTotals;
  daily: ({ metric_date: string; app_name: string } & Omit<SalesTotals, 'conversion_rate'>)[];
  countries: CountryTotals[];
};

const MAX_DETAIL_COUNTRIES = 20;

/** Without those windows of which no day could be read. */
const readableDays = ({ days, missing }: Coverage): Coverage['days'] => ({
  sales: isTold('asc_daily_metrics', days.sales, missing) ? days.sales : null,
  visits: isTold('asc_analytics_daily_metrics', days.visits, missing) ? days.visits : null,
});

const toldOf = ({ from, to, days, missing }: DayWindow & Coverage): Told => ({
  from,
  to,
  visits: days.visits,
  missing,
  ...(missing.length > 0 && {
    note: `${missingDaysInWords(missing)}. The totals are without these days.`,
  }),
});

type StoredMetrics = DayWindow &
  Coverage & {
    salesRows: AscSalesDailyRow[];
    /** Sales of the days of the visits, which are told later. */
    visitedSales: readonly AscSalesDailyRow[];
    countryRows: readonly AscCountryDailyRow[];
    analyticsRows: readonly AscAcquisitionDailyRow[];
  };

export function buildMetricsOverview(input: StoredMetrics): AscMetricsOverview {
  const { salesRows, visitedSales, countryRows, analyticsRows } = input;
  const days = readableDays(input);
  const salesByApp = Map.groupBy(salesRows, (row) => row.app_apple_id);
  const analyticsByApp = Map.groupBy(analyticsRows, (row) => row.app_apple_id);
  const appIds = new Set([...salesByApp.keys(), ...analyticsByApp.keys()]);
  const apps = [...appIds].map((appId) => {
    const sales = salesByApp.get(appId) ?? [];
    return {
      appId,
      appName: sales[0]?.app_name || appId,
      iconUrl: null,
      ...salesTotals(days, sales, analyticsByApp.get(appId) ?? [], visitedSales),
    };
  });
  return {
    ...toldOf(input),
    totals: salesTotals(days, salesRows, analyticsRows, visitedSales),
    apps: apps.sort((a, b) => (b.downloads ?? 0) - (a.downloads ?? 0)),
    countries: countryTotals(countryRows),
    rows: salesRows,
  };
}

/** The rows are those of one app. */
export function buildAppDetail(input: StoredMetrics & { appId: string }): AscAppDetail {
  const { appId, days, missing, salesRows, visitedSales, countryRows, analyticsRows } = input;
  const appName = salesRows[0]?.app_name || appId;
  const sales = new Map(salesRows.map((row) => [row.metric_date, row]));
  const visits = new Map(analyticsRows.map((row) => [row.metric_date, row]));
  const unread = (table: string) => new Set(missing.find((one) => one.table === table)?.days);
  const [unsold, unseen] = [unread('asc_daily_metrics'), unread('asc_analytics_daily_metrics')];
  const isKnown = (day: string, window: DayWindow | null, lacking: ReadonlySet<string>) =>
    window !== null && day >= window.from && day <= window.to && !lacking.has(day);
  const daily = [...new Set([...sales.keys(), ...visits.keys(), ...unsold, ...unseen])]
    .sort()
    .map((metric_date) => {
      const [sold, seen] = [sales.get(metric_date), visits.get(metric_date)];
      const nothingSold = isKnown(metric_date, days.sales, unsold) ? 0 : null;
      const nothingSeen = isKnown(metric_date, days.visits, unseen) ? 0 : null;
      return {
        metric_date,
        app_name: appName,
        downloads: sold?.downloads ?? nothingSold,
        revenue: sold?.revenue ?? nothingSold,
        subscriptions: sold?.subscriptions ?? nothingSold,
        trials: sold?.trials ?? nothingSold,
        iap_count: sold?.iap_count ?? nothingSold,
        impressions: seen ? toNumber(seen.impressions_unique) : nothingSeen,
        page_views: seen ? toNumber(seen.page_views_unique) : nothingSeen,
      };
    });
  return {
    appId,
    appName,
    ...toldOf(input),
    totals: salesTotals(readableDays(input), salesRows, analyticsRows, visitedSales),
    daily,
    countries: countryTotals(countryRows).slice(0, MAX_DETAIL_COUNTRIES),
  };
}

const appAndDay = (row: { app_apple_id: string; metric_date: string }) =>
  `${row.app_apple_id}|${row.metric_date}`;

function salesTotals(
  days: Coverage['days'],
  sales: readonly AscSalesDailyRow[],
  analytics: readonly AscAcquisitionDailyRow[],
  visitedSales: readonly AscSalesDailyRow[],
): SalesTotals {
  const downloads = new Map(visitedSales.map((row) => [appAndDay(row), toNumber(row.downloads)]));
  // Only days that both reports know can be compared.
  const comparable = analytics.filter((row) => downloads.has(appAndDay(row)));
  const views = sum(comparable, 'all_page_views');
  const viewers = comparable.reduce((all, row) => all + (downloads.get(appAndDay(row)) ?? 0), 0);
  const ofSales = (value: number) => (days.sales ? value : null);
  const ofVisits = (value: number) => (days.visits ? value : null);
  return {
    downloads: ofSales(sum(sales, 'downloads')),
    revenue: ofSales(sum(sales, 'revenue')),
    iap_count: ofSales(sum(sales, 'iap_count')),
    subscriptions: ofSales(latestLevel(sales, 'subscriptions')),
    trials: ofSales(latestLevel(sales, 'trials')),
    impressions: ofVisits(sum(analytics, 'impressions_unique')),
    page_views: ofVisits(sum(analytics, 'page_views_unique')),
    conversion_rate: views > 0 ? Math.min(viewers / views, 1) : null,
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
  /** Of the visits that the store itself brought; null is unknown. */
  totals: OrUnknown<VisitTotals>;
};

/** Here the rate is page views for an impression. */
type VisitTotals = { impressions: number; page_views: number; conversion_rate: number };

type SourceRow = Pick<AscAnalyticsSourceRow, 'source' | 'impressions_unique' | 'page_views_unique'>;

export function buildAppSources(input: {
  appId: string;
  from: string;
  to: string;
  rows: readonly SourceRow[];
  /** Whether any of these days was told. */
  isKnown: boolean;
}): AscAppSources {
  const { appId, from, to, rows, isKnown } = input;
  const sources = [...Map.groupBy(rows, (row) => row.source || 'Unavailable')]
    .map(([source, ofSource]) => ({ source, ...visitTotals(ofSource) }))
    .sort((a, b) => b.impressions - a.impressions);
  const acquired = rows.filter((row) => isAscAcquisitionSource(row.source));
  const totals = visitTotals(acquired);
  return { appId, from, to, sources, totals: isKnown ? totals : unknownOf(totals) };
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
  /** Null, as is the next, where the day's exchange rates could not be had. */
  mrr_usd: number | null;
  arpu_usd: number | null;
  paying_subscribers: number;
  /** A fraction: 0.05 is five per cent. Null where the day before is unknown. */
  churn_rate: number | null;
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
  /** All null while none of the days was told. */
  totals: OrUnknown<
    {
      /** Of the latest day whose money is known. */
      mrr_usd: number | null;
      /** A fraction of what there was before the first day. */
      mrr_delta_pct: number;
      arr_usd: number | null;
      paying_subscribers: number;
      arpu_usd: number | null;
      /** Of a day. */
      avg_churn_rate: number | null;
      monthly_churn_rate: number | null;
      trial_conversion_rate: number;
    } & Record<(typeof TOTALLED_EVENTS)[number], number>
  >;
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
  /** With those of the day before the first, which tell what the period began with. */
  rows: readonly AscSubscriptionDailyRow[];
  /** Whether any of these days was told. */
  isKnown: boolean;
  appMeta?: AscAppMeta;
}): AscSubscriptionMetrics {
  const { from, to, appId = null, isKnown, appMeta } = input;
  const days = [...Map.groupBy(input.rows, (row) => row.metric_date)]
    .sort(([a], [b]) => compare(a, b))
    .map(([metric_date, ofDay]) => subscriptionDay(metric_date, ofDay));
  const rows = input.rows.filter((row) => row.metric_date >= from);
  const series = days.filter((day) => day.metric_date >= from);
  const priced = days.filter((day) => day.mrr_usd !== null);
  const last = priced.at(-1);
  // An app of which a known period tells nothing has no subscriptions.
  const nothing = series.length > 0 ? null : 0;
  const mrr = last?.mrr_usd ?? nothing;
  const firstMrr = priced[0]?.mrr_usd ?? 0;
  const apps = [...Map.groupBy(rows, (row) => row.app_apple_id)].map(([id, ofApp]) => {
    const newestFirst = ofApp.toSorted((a, b) => compare(b.metric_date, a.metric_date));
    const [latest] = newestFirst;
    const pricedDay = newestFirst.find((day) => day.mrr_usd !== null);
    return {
      appId: id,
      appName: appMeta?.get(id)?.name || id,
      iconUrl: appMeta?.get(id)?.iconUrl ?? null,
      mrr_usd: pricedDay ? rounded(toNumber(pricedDay.mrr_usd), 2) : null,
      arpu_usd: pricedDay ? rounded(toNumber(pricedDay.arpu_usd), 4) : null,
      paying_subscribers: toNumber(latest?.paying_subscribers),
      churn_rate: latest ? averageChurn([latest]) : null,
      new_subscriptions_30d: sum(ofApp, 'new_subscriptions'),
      canceled_subscriptions_30d: sum(ofApp, 'canceled_subscriptions'),
      trial_conversions_30d: sum(ofApp, 'trial_conversions'),
    };
  });
  const events = sums(series, TOTALLED_EVENTS);
  const churn = averageChurn(series);
  const totals = {
    mrr_usd: mrr,
    mrr_delta_pct: rounded(share((mrr ?? 0) - firstMrr, firstMrr), 4),
    arr_usd: mrr === null ? null : rounded(mrr * 12, 2),
    paying_subscribers: series.at(-1)?.paying_subscribers ?? 0,
    arpu_usd: last?.arpu_usd ?? nothing,
    avg_churn_rate: churn,
    monthly_churn_rate: churn === null ? null : rounded(monthlyChurn(churn), 4),
    trial_conversion_rate: rounded(share(events.trial_conversions, events.trial_starts), 4),
    ...events,
  };
  return {
    from,
    to,
    appId,
    totals: isKnown ? totals : unknownOf(totals),
    apps: apps.sort((a, b) => (b.mrr_usd ?? 0) - (a.mrr_usd ?? 0)),
    series,
  };
}

function subscriptionDay(metric_date: string, rows: readonly SubscriptionDay[]) {
  const mrr = rows.some((row) => row.mrr_usd === null) ? null : sum(rows, 'mrr_usd');
  const paying = sum(rows, 'paying_subscribers');
  return {
    metric_date,
    mrr_usd: mrr === null ? null : rounded(mrr, 2),
    arpu_usd: mrr === null ? null : rounded(share(mrr, paying), 4),
    paying_subscribers: paying,
    ...sums(rows, ASC_SUBSCRIPTION_EVENTS),
    churn_rate: averageChurn(rows),
  };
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

/** What every app has on the last day that tells of its subscribers: without that report both are 0. */
function latestLevel(rows: readonly AscSalesDailyRow[], key: 'subscriptions' | 'trials'): number {
  const latest = new Map<string, AscSalesDailyRow>();
  for (const row of rows) {
    const known = latest.get(row.app_apple_id);
    const isNewer = !known || row.metric_date > known.metric_date;
    if (isNewer && toNumber(row.subscriptions) + toNumber(row.trials) > 0)
      latest.set(row.app_apple_id, row);
  }
  return sum([...latest.values()], key);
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
