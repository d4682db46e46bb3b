/**
 * What the connector answers from stored figures alone: of many apps that takes longer than others may
 * wait, so it runs elsewhere and comes back as the text that is sent.
 */

import { APP_STORE_DAY_TABLES } from '#common/app-store-figures.ts';
import { addDays, type DayWindow, isoDaysAgo } from '#common/days.ts';
import { parseNumber } from '#common/loose-values.ts';
import { isTold } from '#common/missing-days.ts';
import { daysOf, overlapOf, periodOf, spanOf } from '#common/periods.ts';
import {
  buildAppDetail,
  buildAppSources,
  buildMetricsOverview,
  buildSubscriptionMetrics,
} from '#integrations/app-store-connect/metrics-views.ts';
import type { MetricLevel } from '#integrations/apple-ads/report-rows.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import { readerOf } from '#main/databases/store-reader.ts';
import {
  listAscMetricApps,
  readAscAnalyticsDaily,
  readAscAnalyticsSource,
  readAscCountry,
  readAscDaily,
  readAscSubscriptionMetrics,
} from '#main/datasets/app-store-connect/rows.ts';
import { appStoreDb } from '#main/datasets/app-store-connect/tables.ts';
import { computeLocalProfitability } from '#main/datasets/apple-ads/profitability.ts';
import { readGooglePlayVitals } from '#main/datasets/google-play/rows.ts';
import { googlePlayDb } from '#main/datasets/google-play/tables.ts';
import { readMissingDays } from '#main/datasets/missing-days.ts';

/** Parameters of the path and of the query, those left out that are missing. */
export type Asked = Readonly<Record<string, string | undefined>>;

const ANSWERS = {
  '/v1/connect/metrics': (asked) => buildMetricsOverview(storedMetrics(asked)),
  '/v1/connect/metrics/apps': listAscMetricApps,
  '/v1/connect/metrics/apps/:appId': (asked) =>
    buildAppDetail({ appId: asked.appId ?? '', ...storedMetrics(asked, 90) }),
  '/v1/connect/metrics/apps/:appId/sources': (asked) => {
    const { appId = '' } = asked;
    const days = coveredDays(asked, knownDaysIn(appStore(), VISITS, { app_apple_id: appId }));
    const { from, to } = days ?? askedDays(asked);
    const rows = readAscAnalyticsSource(from, to, appId);
    return buildAppSources({ appId, from, to, rows, isKnown: days !== null });
  },
  '/v1/connect/metrics/subscriptions': (asked) => {
    const { appId } = asked;
    const days = coveredDays(asked, knownDaysIn(appStore(), SUBSCRIPTIONS));
    const { from, to } = days ?? askedDays(asked);
    const appMeta = new Map(
      listAscMetricApps().map((app) => [app.app_apple_id, { name: app.app_name }]),
    );
    const missing = readMissingDays(appStore(), [SUBSCRIPTIONS], { appId: appId ?? '', days });
    return {
      ...buildSubscriptionMetrics({
        from,
        to,
        appId,
        rows: readAscSubscriptionMetrics(addDays(from, -1), to, appId),
        isKnown: isTold(SUBSCRIPTIONS, days, missing),
        appMeta,
      }),
      missing,
    };
  },
  '/v1/connect/google-play/vitals-daily': (asked) => {
    const { packageName } = asked;
    const known = knownDaysIn(readerOf(googlePlayDb()), VITALS, {
      ...(packageName && { package_name: packageName }),
    });
    const days = coveredDays(asked, known);
    return days ? readGooglePlayVitals(days.from, days.to, packageName) : [];
  },
  '/v1/connect/apple-ads/profitability': (asked) =>
    computeLocalProfitability({
      level: parseLevel(asked.level),
      from: asked.from,
      to: asked.to,
      days: numberIn(asked.days),
      minSpend: numberIn(asked.minSpend),
      includeInsights: asked.includeInsights !== 'false',
    }),
} satisfies Record<string, (asked: Asked) => unknown>;

type StoredRoute = keyof typeof ANSWERS;

export const STORED_ROUTES = Object.keys(ANSWERS) as StoredRoute[];

export const answerFromStore = (route: StoredRoute, asked: Asked): string =>
  JSON.stringify({ data: ANSWERS[route](asked) });

const SALES = 'asc_daily_metrics';
const VISITS = 'asc_analytics_source_metrics';
const SUBSCRIPTIONS = 'asc_subscription_metrics_daily';
const VITALS = 'google_play_vitals_daily';

const appStore = () => readerOf(appStoreDb());

const DAYS = 30;

/** What is known of the days that are asked for. */
const coveredDays = (asked: Asked, known: DayWindow | null, otherwise = DAYS) =>
  known && overlapOf(known, daysOf(known, periodAsked(asked, otherwise)));

function storedMetrics(asked: Asked, otherwise = DAYS) {
  const { appId } = asked;
  const ofApp = { ...(appId && { app_apple_id: appId }) };
  const days = {
    sales: coveredDays(asked, knownDaysIn(appStore(), SALES), otherwise),
    // Visits are told app by app.
    visits: coveredDays(asked, knownDaysIn(appStore(), VISITS, ofApp), otherwise),
  };
  const { sales, visits } = days;
  return {
    ...(sales ?? visits ?? askedDays(asked, otherwise)),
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

const periodAsked = ({ days, from, to }: Asked, otherwise: number) =>
  periodOf({ days: numberIn(days), from, to }, otherwise);

/** Up to yesterday, where the days don't follow from what is stored. */
function askedDays(asked: Asked, otherwise = DAYS): DayWindow {
  const yesterday = isoDaysAgo(1);
  return daysOf({ from: yesterday, to: yesterday }, periodAsked(asked, otherwise));
}

const LEVELS: readonly MetricLevel[] = ['campaign', 'adgroup', 'search_term', 'country'];

const parseLevel = (level: string | undefined): MetricLevel =>
  LEVELS.find((known) => known === level) ?? 'keyword';

export const numberIn = (value: unknown): number | undefined => parseNumber(value) ?? undefined;
