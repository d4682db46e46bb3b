/** What one app's Apple Ads cost and brought, keyword by keyword, for the specialist of ads. */

import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { getAppleAdsCredentialsFull } from '#integrations/apple-ads/access/credential-store.ts';
import { getRoaspilotRecommendations } from '#integrations/apple-ads/playbook.ts';
import { getAppleAdsProfitability } from '#integrations/apple-ads/profitability.ts';
import { hasSyncedCampaigns } from '#integrations/apple-ads/synced-campaigns.ts';
import { getAllRevenueCatCredentialsFull } from '#integrations/revenuecat/credentials.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import {
  campaignIdsOf,
  deriveMetrics,
  syncedDays,
} from '../../../chat/ask-tools-apple-ads-read.ts';
import type { BriefedListing } from '../task/collect.ts';

type Advertised = { app: BriefedListing };

const DAYS = 30;
const KEYWORDS = 30;
const TERMS = 40;
const RETURNS = 15;
const COUNTRIES = 20;

export async function readAppleAdsKeywords({ app }: Advertised) {
  const days = await syncedDays(app.ownerEmail, { days: DAYS });
  const { data } = await supabase.rpc('apple_ads_keyword_sums', {
    p_owner_email: app.ownerEmail,
    p_from: days.from,
    p_campaign_ids: await campaignIdsOf(app.ownerEmail, app.storeAppId, days),
    p_sort: 'spend',
    p_limit: KEYWORDS,
  });
  return data.map((row) => ({
    campaign: row.campaign_name,
    keyword: row.keyword_text,
    matchType: row.match_type,
    currency: row.currency,
    ...deriveMetrics([row]),
  }));
}

export async function readAppleAdsTerms({ app }: Advertised) {
  const days = await syncedDays(app.ownerEmail, { days: DAYS });
  const { data } = await supabase.rpc('apple_ads_search_term_sums', {
    p_owner_email: app.ownerEmail,
    p_from: days.from,
    p_campaign_ids: await campaignIdsOf(app.ownerEmail, app.storeAppId, days),
    p_is_wasteful: false,
    p_limit: TERMS,
  });
  return data.map((row) => ({
    campaign: row.campaign_name,
    searchTerm: row.search_term,
    country: row.country_or_region,
    matchedKeyword: row.keyword_text,
    currency: row.currency,
    ...deriveMetrics([row]),
  }));
}

/** Null where Apple Ads or the revenue isn't known. */
export async function readAppleAdsReturns({ ownerEmail, storeAppId }: BriefedListing) {
  const [account, isSynced, revenueCat] = await Promise.all([
    getAppleAdsCredentialsFull(ownerEmail),
    hasSyncedCampaigns(ownerEmail),
    getAllRevenueCatCredentialsFull(ownerEmail),
  ]);
  if (!account || revenueCat.length === 0) return null;
  const { ownerEmail: _, ...credentials } = account;
  const returnsBy = (level: 'campaign' | 'country') =>
    getAppleAdsProfitability({ credentials, revenueCat, level, days: DAYS });
  const [byCampaign, byCountry, playbook] = await Promise.all([
    returnsBy('campaign'),
    optional('what Apple Ads earn by country', null, returnsBy('country')),
    getRoaspilotRecommendations({ credentials, isSynced, revenueCat, appId: storeAppId }),
  ]);
  return {
    campaigns: byCampaign.rows
      .filter(({ appAdamId }) => appAdamId === storeAppId)
      .slice(0, RETURNS)
      .map(returnsOf),
    countriesOfWholeAdAccount: byCountry?.rows.slice(0, COUNTRIES).map(returnsOf),
    countriesThatRateItLow: playbook.reviewGate?.warnings.map(({ country, rating }) => ({
      country,
      rating,
    })),
    recommendationsForWholeAdAccount: playbook.recommendations,
    warnings: [...byCampaign.meta.warnings, ...playbook.failures],
  };
}

const returnsOf = ({ name, currency, spend, installs, revenue, roas }: AdsPerformanceRow) => ({
  name,
  currency,
  spend,
  installs,
  revenue,
  roas,
});
