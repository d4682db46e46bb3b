/** Reads what the stores and their judges say of an app: the figures that a briefing rests on. */

import { setTimeout as wait } from 'node:timers/promises';
import type { AdNetwork } from '#common/ad-connections.ts';
import { isoDaysAgo } from '#common/days.ts';
import { newestDays } from '#common/periods.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import {
  collectMetaAdsSummaries,
  collectTikTokAdsSummaries,
  metaSpendOfCompany,
} from '#integrations/ad-network-summaries.ts';
import { type AppPages, pullAppPages } from '#integrations/app-store-connect/listing/pages.ts';
import { collectAppleAdsSummary } from '#integrations/apple-ads/summary.ts';
import { buildLocalizationSignal } from '#integrations/growth/localization/signal.ts';
import {
  annotatePendingDrafts,
  loadPendingLocalizationDrafts,
} from '#integrations/growth/localization/signal-text.ts';
import { getAsoAudit } from '#integrations/growth/onboarding-audit/aso-audit.ts';
import { collectRevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import { readMissingDays } from '#server/missing-days.ts';
import { optional } from '#server/optional.ts';
import { getKeywordMovers } from '../../../figures/keyword-movers.ts';
import { getRecentReviews } from '../../../figures/reviews-and-competitors.ts';
import type { SubscriptionMetricsSummary } from '../../context/collected-records.ts';
import { collectGrowthSummary } from '../../context/community-summary.ts';
import { loadAdsReturn } from '../../context/loaders/ads-return.ts';
import { loadRevenueCatHealth } from '../../context/loaders/revenuecat-health.ts';
import { loadSiblingPlatformSnapshot } from '../../context/loaders/sibling-platform.ts';
import { readStoreFigures } from '../../context/loaders/store-figures.ts';
import { loadSyncTrouble, NO_TROUBLE } from '../../context/loaders/sync-trouble.ts';
import { forecastOf, loadMetricSeries } from '../../context/metric-forecasts.ts';
import type { BriefedApp } from '../../context/owner-conversations.ts';
import { collectPlayVitalsSummary } from '../../context/play-vitals.ts';
import { buildPricingSignal } from '../../context/pricing-signal.ts';
import { loadProductScope } from '../../context/product-projects.ts';
import { detectReviewCrisis } from '../../context/review-crisis.ts';
import { collectSeoSummary } from '../../context/seo-summary.ts';
import { collectSubscriptionMetrics } from '../../context/subscription-metrics.ts';
import { collectSuperwallSummary } from '../../context/superwall-summary.ts';
import type { MoneyFigures } from '../../context/unit-economics.ts';

export type BriefedListing = BriefedApp & {
  platform: StorePlatform;
  /** A number in the App Store, a package name on Google Play. */
  storeAppId: string;
  appName: string;
  /** Whose storefront the briefing is about. */
  country: string;
};

export type Collected = Awaited<ReturnType<typeof collect>>;

const NO_PAGES: AppPages = { live: [], latest: [], nextVersion: null, nextStep: null };

const COLLECTOR_MS = 30_000;

/** The other figures of money don't wait for it. */
const ADS_RETURN_MS = 20_000;

const MONTH = 30;

/** What can't be read, or not soon enough, is left out of the briefing. */
export function collected<Value>(
  what: string,
  empty: Value,
  reading: Promise<Value>,
  limitMs = COLLECTOR_MS,
): Promise<Value> {
  const limit = wait(limitMs, undefined, { ref: false }).then(() => {
    throw new Error(`no answer within ${limitMs / 1000} seconds`);
  });
  return optional(what, empty, Promise.race([reading, limit]));
}

type Members<Readings> = { [Name in keyof Readings]: Awaited<Readings[Name]> };

/** Waits for all members of a record. */
export async function membersOf<Readings extends object>(
  readings: Readings,
): Promise<Members<Readings>> {
  const members = Object.entries(readings).map(async ([name, reading]) => [name, await reading]);
  return Object.fromEntries(await Promise.all(members));
}

/** `since` is the time of the last briefing. */
export function collect(app: BriefedListing, since: Date) {
  const { ownerEmail, appId, userId, platform, storeAppId, country } = app;
  const isGoogle = platform === 'google';
  const stored = { userId, appId: storeAppId };
  const unread = <Value>(what: string, reading: Promise<Value | null>) =>
    collected(what, null, reading);
  const subscriptions = isGoogle ? null : unread('subscriptions', collectSubscriptionMetrics(app));
  const readDrafts = async () =>
    annotatePendingDrafts(
      ownerEmail,
      storeAppId,
      await loadPendingLocalizationDrafts(ownerEmail, appId),
    );
  const product = loadProductScope(ownerEmail, appId, storeAppId);
  const readPrices = async () => buildPricingSignal(app, await subscriptions);
  const series = collected('the figures of each day', [], loadMetricSeries(app));
  return membersOf({
    own: collected(
      "the store's figures",
      { platform, metrics: null, analytics: null },
      readStoreFigures(app),
    ),
    missingDays: collected(
      'the missing days',
      [],
      readMissingDays({
        ...stored,
        tables: [isGoogle ? 'google_play_daily_metrics' : 'asc_daily_metrics'],
        from: isoDaysAgo(MONTH),
      }),
    ),
    syncTrouble: collected(
      'the state of the sync',
      NO_TROUBLE,
      loadSyncTrouble(ownerEmail, platform),
    ),
    otherSyncTrouble: collected(
      "the state of the other store's sync",
      NO_TROUBLE,
      loadSyncTrouble(ownerEmail, isGoogle ? 'apple' : 'google'),
    ),
    sibling: unread('the other store', loadSiblingPlatformSnapshot(app, since)),
    subscriptions,
    pricing: unread('prices', readPrices()),
    revenueCat: unread("RevenueCat's figures", collectRevenueCatSummary(ownerEmail, appId)),
    revenueCatHealth: unread("RevenueCat's connection", loadRevenueCatHealth(app)),
    websites: collected(
      'websites in Google',
      [],
      product.then((scope) => collectSeoSummary(ownerEmail, scope)),
    ),
    communities: collected(
      'posts in communities',
      [],
      product.then((scope) => collectGrowthSummary(ownerEmail, scope)),
    ),
    superwall: unread("Superwall's figures", collectSuperwallSummary(app)),
    appleAds: isGoogle ? null : unread('Apple Ads', collectAppleAdsSummary(ownerEmail, storeAppId)),
    metaAds: collected('Meta Ads', [], collectMetaAdsSummaries(app)),
    tikTokAds: collected('TikTok Ads', [], collectTikTokAdsSummaries(ownerEmail)),
    vitals: unread("Google Play's vitals", collectPlayVitalsSummary(app)),
    series,
    /** Only what the past can be explained by. */
    forecasts: series.then((all) => all.flatMap((one) => forecastOf(one) ?? [])),
    pages: isGoogle
      ? NO_PAGES
      : collected('the texts of the store page', NO_PAGES, pullAppPages(ownerEmail, storeAppId)),
    localization: unread(
      'countries and languages',
      buildLocalizationSignal(ownerEmail, storeAppId, { platform }),
    ),
    textDrafts: isGoogle ? [] : collected('drafts of store texts', [], readDrafts()),
    reviews: unread('reviews', getRecentReviews(app, since)),
    crisis: unread('a wave of bad reviews', detectReviewCrisis(app)),
    aso: unread(
      'the judgement of the listing',
      getAsoAudit(storeAppId, country.toLowerCase(), false, platform),
    ),
    movers: unread('keywords', getKeywordMovers(app)),
  });
}

const newPayersOf = ({
  latestDate: to,
  missing,
  totals30d: { newSubscriptions, trialConversions },
}: SubscriptionMetricsSummary) => ({ count: newSubscriptions + trialConversions, to, missing });

/** What ads cost is read for the days of the proceeds: the networks tell of newer ones too. */
export async function readMoney(
  { ownerEmail, appId, platform, storeAppId, appName }: BriefedListing,
  { own, ...store }: Collected,
): Promise<MoneyFigures> {
  const builds = store.sibling ? [own, store.sibling] : [own];
  const to = own.metrics?.freshThrough ?? store.subscriptions?.latestDate ?? isoDaysAgo(1);
  const month = store.revenueCat?.revenueMonth ?? newestDays({ from: to, to }, MONTH);
  const app = { ownerEmail, appId, platform, storeAppId, appName };
  const unread = new Set<AdNetwork>();
  const costsOf = <Value>(network: AdNetwork, empty: Value, reading: Promise<Value>) =>
    optional(`the costs of ${network}`, empty, reading, () => unread.add(network));
  const [appleAds, adsReturn, metaAds, tikTokAds, metaSpend30d] = await Promise.all([
    platform === 'google' ? null : collectAppleAdsSummary(ownerEmail, storeAppId, month.to),
    platform === 'google'
      ? null
      : collected(
          'what Apple Ads earn',
          null,
          loadAdsReturn(ownerEmail, storeAppId, month),
          ADS_RETURN_MS,
        ),
    costsOf('meta_ads', [], collectMetaAdsSummaries(app, month.to)),
    costsOf('tiktok_ads', [], collectTikTokAdsSummaries(ownerEmail, month.to)),
    costsOf('meta_ads', null, metaSpendOfCompany(ownerEmail, month.to)),
  ]);
  return {
    ...store,
    month,
    appleAds,
    adsReturn,
    adNetworks: [...metaAds, ...tikTokAds],
    metaSpend30d,
    unreadNetworks: [...unread],
    stores: builds.map(({ platform: its, metrics }) => ({
      platform: its,
      proceeds: its === 'apple' ? (metrics?.revenueMonth ?? null) : null,
    })),
    newPayers: store.subscriptions && newPayersOf(store.subscriptions),
  };
}

/** Nothing to write about: a model would make it up, and the owner would pay for it. */
export const isEmpty = ({ own, sibling, reviews, ...store }: Collected): boolean =>
  !own.metrics &&
  !sibling?.metrics &&
  !store.subscriptions &&
  !store.revenueCat &&
  !store.superwall &&
  !reviews?.length;
