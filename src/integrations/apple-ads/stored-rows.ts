/** An owner's Apple Ads as they are kept: one row a day for each campaign, ad group, country, keyword and search term. */

import {
  appleAdsInstallBreakdownDbFields,
  EMPTY_APPLE_ADS_INSTALL_BREAKDOWN,
  type InstallMetricsColumns,
} from './install-counts.ts';

type CampaignDay = InstallMetricsColumns & {
  metric_date: string;
  campaign_id: string;
  campaign_name: string;
  impressions: number;
  taps: number;
  installs: number;
  spend: number;
  currency: string;
};

export type AdsCampaignRow = CampaignDay & {
  app_name: string | null;
  app_adam_id: string | null;
  status: string | null;
  display_status: string | null;
  serving_status: string | null;
  /** Codes joined by commas, like the countries. */
  supply_sources: string | null;
  countries_or_regions: string | null;
  daily_budget: number | null;
  campaign_start_date: string | null;
  campaign_end_date: string | null;
  bidding_strategy: string | null;
  target_cpa: number | null;
};

export type AdsAdGroupRow = CampaignDay & {
  ad_group_id: string;
  ad_group_name: string;
  status: string | null;
};

export type AdsCountryRow = CampaignDay & { country_or_region: string };

export type AdsKeywordRow = CampaignDay & {
  ad_group_id: string | null;
  ad_group_name: string | null;
  keyword_id: string;
  keyword: string;
  match_type: string | null;
  status: string | null;
  default_bid: number | null;
};

export type AdsSearchTermRow = CampaignDay & {
  ad_group_id: string | null;
  ad_group_name: string | null;
  search_term: string;
  match_source: string;
  keyword_id: string | null;
  keyword: string | null;
  /** Empty when Apple named none. */
  country_or_region: string;
  default_bid: number | null;
};

export const defaultInstallMetricsRow = (): InstallMetricsColumns =>
  appleAdsInstallBreakdownDbFields(EMPTY_APPLE_ADS_INSTALL_BREAKDOWN);
