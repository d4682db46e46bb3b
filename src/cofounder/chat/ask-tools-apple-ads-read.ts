/** The chat's tools for what the owner's Apple Ads cost and bring. */

import { tool } from 'ai';
import { z } from 'zod';
import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { DEFAULT_MIN_RATING } from '#common/ads-playbook.ts';
import { addDays, type DayWindow, isoDaysAgo } from '#common/days.ts';
import { per } from '#common/per.ts';
import { daysOf, type PeriodQuery, periodOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { getAppleAdsCredentialStatus } from '#integrations/apple-ads/access/credential-store.ts';
import type { AppleAdsCredentials } from '#integrations/apple-ads/access/token.ts';
import {
  getReviewCountryGate,
  getRoaspilotPlaybookStatus,
  getRoaspilotRecommendations,
} from '#integrations/apple-ads/playbook.ts';
import { getAppleAdsProfitability } from '#integrations/apple-ads/profitability.ts';
import { UNKNOWN_SEARCH_TERM } from '#integrations/apple-ads/report-rows.ts';
import {
  findAppleSearchAdsTargetingKeywords,
  listAppleSearchAdsAdGroups,
} from '#integrations/apple-ads/search-ads-reads.ts';
import { hasSyncedCampaigns } from '#integrations/apple-ads/synced-campaigns.ts';
import { getAllRevenueCatCredentialsFull } from '#integrations/revenuecat/credentials.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { optional } from '#server/optional.ts';
import { storeBuildsOf, storeIdOf } from '#server/store-builds.ts';
import { withAppleAds } from './apple-ads-account.ts';
import { knownPart, periodInputs } from './tool-figures.ts';
import { rights } from './tool-rights.ts';

type Context = { ownerEmail: string; appId: string };

const ALL_APPS = 'all';

const appInput = z.string().optional().describe('Whose, or "all"; the current app when left out.');
const campaignInput = z
  .string()
  .optional()
  .describe('From apple_ads_campaigns; all when left out.');
const ratingInput = z.number().min(1).max(5).default(DEFAULT_MIN_RATING);

const NO_REVENUECAT =
  'RevenueCat is not connected — ROAS needs revenue data. Ask the user to connect RevenueCat in Settings → Connections.';

/** Apple is asked for certain days, or for so many of the newest. */
function daysOfAds(query: PeriodQuery) {
  const yesterday = isoDaysAgo(1);
  const period = periodOf(query);
  return typeof period === 'number'
    ? { days: period }
    : daysOf({ from: yesterday, to: yesterday }, period);
}

/** Of those that are stored here, which are fewer of search terms than of campaigns. */
export async function syncedDays(
  ownerEmail: string,
  period: PeriodQuery,
  of: 'campaign' | 'keyword' | 'search_term' = 'campaign',
) {
  const known = await knownDaysIn(`apple_ads_${of}_daily_metrics`, { owner_email: ownerEmail });
  const yesterday = isoDaysAgo(1);
  return knownPart(known ?? { from: yesterday, to: yesterday }, period);
}

/** Campaigns, keywords and search terms aren't synced at the same moment. */
const SYNCED_APART_DAYS = 7;

/** Those of an app that were shown around the days, by its number in the store. */
export async function campaignIdsOf(
  ownerEmail: string,
  storeAppId: string,
  days: DayWindow,
): Promise<string[]> {
  const { data: campaigns } = await supabase.rpc('apple_ads_campaign_sums', {
    p_owner_email: ownerEmail,
    p_from: addDays(days.from, -SYNCED_APART_DAYS),
    p_to: addDays(days.to, SYNCED_APART_DAYS),
    p_app_id: storeAppId,
  });
  return campaigns.flatMap((campaign) => campaign.campaign_id ?? []);
}

export function buildAppleAdsReadTools({ ownerEmail, appId: currentAppId }: Context) {
  /** By its number in the store; null for every app. */
  const advertisedApp = async (named = currentAppId) =>
    named === ALL_APPS ? null : storeIdOf(ownerEmail, named, 'apple');
  /** Null for those of every app. */
  const askedCampaigns = async (appId: string | undefined, days: DayWindow) => {
    const storeAppId = await advertisedApp(appId);
    return {
      appFilter: storeAppId ?? ALL_APPS,
      campaignIds: storeAppId === null ? null : await campaignIdsOf(ownerEmail, storeAppId, days),
    };
  };
  return {
    apple_ads_campaigns: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The Apple Search Ads (App Store Ads) campaigns with what they cost and brought: spend, installs, taps, impressions and their rates.',
      inputSchema: z.object({
        appId: appInput,
        ...periodInputs(),
      }),
      execute: async ({ appId: named, ...period }) => {
        const window = await syncedDays(ownerEmail, period);
        const { data } = await supabase.rpc('apple_ads_campaign_sums', {
          p_owner_email: ownerEmail,
          p_from: window.from,
          p_to: window.to,
        });
        if (data.length === 0) {
          const note =
            "No Apple Search Ads metrics in this window — Apple Search Ads may not be connected, or the sync hasn't run yet.";
          return { ...window, note, campaigns: [] };
        }
        const appId = await advertisedApp(named);
        const own = data.filter(({ app_adam_id }) => appId === null || app_adam_id === appId);
        return {
          ...window,
          appFilter: appId ?? ALL_APPS,
          totals: { currency: own[0]?.currency ?? 'USD', ...deriveMetrics(own) },
          count: own.length,
          campaigns: own.map((row) => ({
            campaignId: row.campaign_id,
            name: row.campaign_name,
            appAdamId: row.app_adam_id,
            appName: row.app_name,
            status: row.status,
            currency: row.currency,
            ...deriveMetrics([row]),
          })),
        };
      },
    }),

    apple_ads_keyword_performance: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What each targeting keyword in Apple Search Ads cost and brought. For one campaign also its ad groups and keywords with their present bids, those included that have never been shown.',
      inputSchema: z.object({
        appId: appInput,
        campaignId: campaignInput,
        ...periodInputs(),
        limit: z.number().min(1).max(100).default(25),
        sort: z
          .enum(['spend', 'installs', 'cpi'])
          .default('spend')
          .describe('"cpi" lists the most expensive installs first.'),
      }),
      execute: async ({ appId, campaignId, limit, sort, ...period }) => {
        const window = await syncedDays(ownerEmail, period, 'keyword');
        const { campaignIds, ...asked } = campaignId
          ? { campaignIds: [campaignId] }
          : await askedCampaigns(appId, window);
        const targeting =
          campaignId &&
          (await optional(
            'the bids of a campaign',
            null,
            withAppleAds(ownerEmail, (account) => readTargeting(account, campaignId)),
          ));
        const { data } = await supabase.rpc('apple_ads_keyword_sums', {
          p_owner_email: ownerEmail,
          p_from: window.from,
          p_to: period.to ?? null,
          p_campaign_ids: campaignIds,
          p_sort: sort,
          p_limit: Math.trunc(limit),
        });
        if (data.length === 0) {
          const note = 'No keyword metrics in this window.';
          return { ...window, ...asked, note, keywords: [], ...(targeting && { targeting }) };
        }
        return {
          ...window,
          ...asked,
          sort,
          count: data[0]?.total,
          keywords: data.map((row) => ({
            campaignId: row.campaign_id,
            campaignName: row.campaign_name,
            adGroupId: row.ad_group_id,
            keywordId: row.keyword_id,
            keyword: row.keyword_text,
            matchType: row.match_type,
            status: row.status,
            currency: row.currency,
            ...deriveMetrics([row]),
          })),
          ...(targeting && { targeting }),
        };
      },
    }),

    apple_ads_search_terms: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What people typed when they saw the ads, with spend, taps and installs: terms without installs are candidates for negative keywords, untargeted ones with installs for keywords.',
      inputSchema: z.object({
        appId: appInput,
        campaignId: campaignInput,
        ...periodInputs(),
        limit: z.number().min(1).max(100).default(30),
        onlyWasteful: z.boolean().default(false).describe('Only terms with spend and no installs.'),
      }),
      execute: async ({ appId, campaignId, limit, onlyWasteful, ...period }) => {
        const window = await syncedDays(ownerEmail, period, 'search_term');
        const { campaignIds, ...asked } = campaignId
          ? { campaignIds: [campaignId] }
          : await askedCampaigns(appId, window);
        const { data } = await supabase.rpc('apple_ads_search_term_sums', {
          p_owner_email: ownerEmail,
          p_from: window.from,
          p_to: period.to ?? null,
          p_campaign_ids: campaignIds,
          p_is_wasteful: onlyWasteful,
          p_limit: Math.trunc(limit),
        });
        if (data.length === 0 && !onlyWasteful) {
          const note =
            'No search-term metrics in this window. They are not stored here: which terms there were is unknown.';
          return { ...window, ...asked, note, searchTerms: [] };
        }
        return {
          ...window,
          ...asked,
          onlyWasteful,
          count: data[0]?.total ?? 0,
          searchTerms: data.map((row) => ({
            campaignId: row.campaign_id,
            campaignName: row.campaign_name,
            searchTerm: row.search_term === UNKNOWN_SEARCH_TERM ? '(unknown)' : row.search_term,
            country: row.country_or_region,
            matchedKeyword: row.keyword_text,
            matchType: row.match_type,
            currency: row.currency,
            ...deriveMetrics([row]),
          })),
        };
      },
    }),

    apple_ads_profitability: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Whether the ads earn money: Apple Search Ads spend beside the revenue that RevenueCat attributes to it, with profit and ROAS of each campaign, ad group, keyword or country.',
      inputSchema: z.object({
        level: z
          .enum(['campaign', 'keyword', 'adgroup', 'search_term', 'country'])
          .default('campaign')
          .describe(
            'What one row is. "country" compares markets; the revenue of search terms is never known.',
          ),
        appId: appInput,
        ...periodInputs(),
        limit: z.number().min(1).max(100).default(25),
      }),
      execute: ({ level, limit, appId: named, ...period }) =>
        withAppleAds(ownerEmail, async (credentials) => {
          const revenueCat = await getAllRevenueCatCredentialsFull(ownerEmail);
          if (revenueCat.length === 0) return { error: NO_REVENUECAT };
          const appId = await advertisedApp(named);
          const { dateRange, currency, totals, insights, rows, meta } =
            await getAppleAdsProfitability({
              credentials,
              revenueCat,
              level,
              ...(appId && { appId }),
              ...daysOfAds(period),
            });
          return {
            level,
            appFilter: appId ?? ALL_APPS,
            dateRange,
            currency,
            totals,
            insights,
            count: rows.length,
            rows: rows.slice(0, limit).map(briefRow),
            warnings: meta.warnings,
            revenueAttributionAvailable: meta.revenueAttributionAvailable,
          };
        }),
    }),

    apple_ads_playbook_status: tool({
      metadata: rights({ autonomous: true }),
      description: 'Whether everything is set up to know what Apple Search Ads earn.',
      inputSchema: z.object({}),
      execute: async () => {
        const [{ connected: isAppleAdsConnected }, isSynced, revenueCat] = await Promise.all([
          getAppleAdsCredentialStatus(ownerEmail),
          hasSyncedCampaigns(ownerEmail),
          getAllRevenueCatCredentialsFull(ownerEmail),
        ]);
        return getRoaspilotPlaybookStatus({ isAppleAdsConnected, isSynced, revenueCat });
      },
    }),

    apple_ads_roaspilot_recommendations: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What to change in Apple Search Ads: gaps in the set-up, keywords to scale or stop by their ROAS, what brought paying customers, and countries where the app is rated too low to advertise.',
      inputSchema: z.object({
        appId: z.string().optional().describe('Whose ratings count; without it none are checked.'),
        level: z.enum(['campaign', 'keyword', 'adgroup']).default('keyword'),
        country: z.string().length(2).optional().describe('An ISO code, such as US.'),
        days: z.number().min(7).max(90).default(14),
        minSpend: z
          .number()
          .min(0)
          .default(20)
          .describe('What a row must have cost to count; 0 takes all.'),
        minRating: ratingInput,
      }),
      execute: ({ appId, ...asked }) =>
        withAppleAds(ownerEmail, async (credentials) => {
          const revenueCat = await getAllRevenueCatCredentialsFull(ownerEmail);
          if (revenueCat.length === 0) return { error: 'RevenueCat is not connected.' };
          const appleId = appId && (await storeBuildsOf(ownerEmail, appId)).appleId;
          const { profitability, ...found } = await getRoaspilotRecommendations({
            credentials,
            isSynced: await hasSyncedCampaigns(ownerEmail),
            revenueCat,
            appId: appleId,
            ...asked,
          });
          const { dateRange, currency, totals, meta } = profitability ?? {};
          return {
            ...found,
            profitability: profitability && {
              dateRange,
              currency,
              totals,
              warnings: meta?.warnings,
            },
          };
        }),
    }),

    apple_ads_review_country_gate: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The app's App Store rating in every country that its Apple Search Ads campaigns pay for, and whether the ads pay there. Use it before spend is raised or countries are added.",
      inputSchema: z.object({ appId: z.string(), minRating: ratingInput }),
      execute: ({ appId, minRating }) =>
        withAppleAds(ownerEmail, async (credentials) => {
          const { appleId, name } = await storeBuildsOf(ownerEmail, appId);
          if (!appleId) return { error: `${name ?? appId} isn't in the App Store.` };
          const revenueCat = await getAllRevenueCatCredentialsFull(ownerEmail);
          return getReviewCountryGate({ credentials, revenueCat, appId: appleId, minRating });
        }),
    }),
  };
}

/** More than a model can weigh at once. */
const MOST_BIDS = 200;

/** A new campaign has no figures yet, and figures tell no bids. */
async function readTargeting(account: AppleAdsCredentials, campaignId: string) {
  const pagination = { limit: MOST_BIDS };
  const [adGroups, keywords] = await Promise.all([
    listAppleSearchAdsAdGroups(account, campaignId, pagination),
    findAppleSearchAdsTargetingKeywords(account, campaignId, { pagination }),
  ]);
  return {
    adGroups: adGroups.data.map(({ id, name, status, defaultBidAmount }) => ({
      adGroupId: String(id),
      name,
      status,
      defaultBid: defaultBidAmount,
    })),
    keywordCount: keywords.pagination.totalResults,
    keywords: keywords.data.map(({ id, adGroupId, text, matchType, status, bidAmount }) => ({
      keywordId: String(id),
      adGroupId: String(adGroupId),
      text,
      matchType,
      status,
      bid: bidAmount,
    })),
  };
}

type Sums = Partial<Record<'impressions' | 'taps' | 'installs' | 'spend', number | string | null>>;

/** Amounts are in the currency that stands beside them. */
export function deriveMetrics(rows: readonly Sums[]) {
  const sum = (member: keyof Sums) =>
    rows.reduce((total, row) => total + Number(row[member] ?? 0), 0);
  const [impressions, taps] = [sum('impressions'), sum('taps')];
  const [installs, spend] = [sum('installs'), sum('spend')];
  const ratio = (value: number, count: number) => {
    const exact = per(value, count);
    return exact === null ? null : rounded(exact, 2);
  };
  return {
    impressions,
    taps,
    installs,
    spend: rounded(spend, 2),
    cpi: ratio(spend, installs),
    cpt: ratio(spend, taps),
    ctrPct: ratio(taps * 100, impressions),
    cvrPct: ratio(installs * 100, taps),
  };
}

/** What a model reads of a row, which has some forty members. */
const briefRow = (row: AdsPerformanceRow) => ({
  id: row.id,
  name: row.name,
  ...(row.campaignName !== row.name && { campaignName: row.campaignName }),
  appName: row.appName,
  status: row.status,
  countries: row.countriesOrRegions,
  spend: row.spend,
  revenue: row.revenue,
  profit: row.profit,
  roas: row.roas,
  ...(row.isEstimated && { isEstimated: true }),
  installs: row.installs,
  taps: row.taps,
  impressions: row.impressions,
  cpa: row.avgCpa,
  cpt: row.avgCpt,
});
