/**
 * Stored Apple Ads figures of a window, one row for each campaign, keyword and so on. The database adds
 * them up: a window can hold 200,000 rows.
 */

import type { AppleAdsInstallBreakdown } from '#common/ads-payloads.ts';
import { addDays, type DayWindow } from '#common/days.ts';
import { per } from '#common/per.ts';
import { rounded } from '#common/rounded.ts';
import { EMPTY_APPLE_ADS_INSTALL_BREAKDOWN } from '#integrations/apple-ads/install-counts.ts';
import {
  type AppleAdsMetricRow,
  countryCodes,
  isRunning,
  type MetricLevel,
} from '#integrations/apple-ads/report-rows.ts';
import type { EarningRow } from '#integrations/apple-ads/revenue-join.ts';
import type { StoreReader } from '#main/databases/store-reader.ts';
import { readAppProjects } from '#main/datasets/revenuecat/attribution.ts';

const CAMPAIGNS = 'apple_ads_campaign_daily_metrics';
const KEYWORDS = 'apple_ads_keyword_daily_metrics';
const SEARCH_TERMS = 'apple_ads_search_term_daily_metrics';

export const ADS_TABLES = [CAMPAIGNS, KEYWORDS, SEARCH_TERMS] as const;

/**
 * The part of a window that ads are known of. Revenue is often known for longer, and would pass for what the
 * stored spend has brought.
 */
export function knownAdsDays(store: StoreReader, window: DayWindow): DayWindow {
  const { first, last, active } =
    store.get<Record<'first' | 'last' | 'active', string | null>>(
      `SELECT (SELECT MIN(metric_date) FROM ${CAMPAIGNS}) AS first,
         (SELECT MAX(metric_date) FROM ${CAMPAIGNS}) AS last,
         (SELECT metric_date FROM ${CAMPAIGNS} WHERE impressions > 0
          ORDER BY metric_date DESC LIMIT 1) AS active`,
    ) ?? {};
  if (!first || !last) return window;
  // A day that has just begun may have no figures yet; longer silence is that of paused campaigns.
  const end = active && active >= addDays(last, -1) ? active : last;
  const known = {
    from: first > window.from ? first : window.from,
    to: end < window.to ? end : window.to,
  };
  return known.from <= known.to ? known : window;
}

export type AdsCampaign = {
  campaignId: string;
  appName: string | null;
  appAdamId: string | null;
  countries: string[];
  status: string | null;
  displayStatus: string | null;
  /** The RevenueCat project of its app. */
  projectId: string | null;
};

/** As on the newest day of the window. */
export function readAdsCampaigns(store: StoreReader, window: DayWindow): Map<string, AdsCampaign> {
  type Stored = Omit<AdsCampaign, 'countries' | 'projectId'> & { countries: string | null };
  const projects = readAppProjects(store);
  const campaigns = store.all<Stored>(
    `SELECT MAX(metric_date), campaign_id AS campaignId, app_name AS appName,
       app_adam_id AS appAdamId, countries_or_regions AS countries, status,
       display_status AS displayStatus
     FROM ${CAMPAIGNS} WHERE metric_date BETWEEN :from AND :to GROUP BY campaign_id`,
    window,
  );
  return new Map(
    campaigns.map(({ countries, ...campaign }) => [
      campaign.campaignId,
      {
        ...campaign,
        countries: countryCodes(countries?.split(',')),
        projectId: projects.get(campaign.appAdamId ?? '') ?? null,
      },
    ]),
  );
}

const CAMPAIGN = 'campaign_id AS campaignId, campaign_name AS campaignName';
const AD_GROUP = `${CAMPAIGN}, ad_group_id AS adGroupId, ad_group_name AS adGroupName`;
const COUNTRY = 'UPPER(TRIM(country_or_region))';

/** Where each level's figures lie, what tells its rows apart, and what describes them. */
const LEVELS: Readonly<Record<MetricLevel, { table: string; key: string; columns: string }>> = {
  campaign: {
    table: CAMPAIGNS,
    key: 'campaign_id',
    columns: `campaign_id AS id, COALESCE(NULLIF(campaign_name, ''), campaign_id) AS name,
      ${CAMPAIGN}, status, display_status AS displayStatus, serving_status AS servingStatus,
      daily_budget AS defaultBid, campaign_start_date AS campaignStartDate,
      campaign_end_date AS campaignEndDate, bidding_strategy AS biddingStrategy,
      target_cpa AS targetCpa`,
  },
  adgroup: {
    table: KEYWORDS,
    key: 'campaign_id, ad_group_id',
    columns: `COALESCE(ad_group_id, campaign_id || ':unknown-adgroup') AS id,
      COALESCE(ad_group_name, ad_group_id, 'Unknown ad group') AS name, ${AD_GROUP}`,
  },
  keyword: {
    table: KEYWORDS,
    key: 'campaign_id, keyword_id',
    columns: `keyword_id AS id, COALESCE(NULLIF(keyword, ''), keyword_id) AS name, ${AD_GROUP},
      keyword_id AS keywordId, keyword, match_type AS matchType, status, default_bid AS defaultBid`,
  },
  search_term: {
    table: SEARCH_TERMS,
    key: 'campaign_id, search_term',
    columns: `search_term AS id, search_term AS name, ${AD_GROUP}, keyword_id AS keywordId, keyword,
      default_bid AS defaultBid`,
  },
  country: {
    table: SEARCH_TERMS,
    key: COUNTRY,
    columns: `${COUNTRY} AS id, ${COUNTRY} AS name, '' AS campaignId, '' AS campaignName`,
  },
};

const MEASURES = ['spend', 'impressions', 'taps', 'installs'];
const INSTALL_COUNTS = Object.keys(EMPTY_APPLE_ADS_INSTALL_BREAKDOWN);

const columnOf = (field: string) => field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** Only the sums go through the grouping; what describes them is looked up on their newest day. */
function entitiesQuery(level: MetricLevel, isBrief: boolean): string {
  const { table, key, columns } = LEVELS[level];
  // Search terms are many, and adding up their kinds of installs would take as long as all the rest.
  const fields = isBrief || table === SEARCH_TERMS ? MEASURES : [...MEASURES, ...INSTALL_COUNTS];
  const sums = fields.map((field) => `SUM(${columnOf(field)}) AS ${field}`);
  return `
    WITH sums AS (
      SELECT MAX(metric_date), rowid AS newest, COUNT(*) AS sourceRows, ${sums.join(', ')},
        ${isBrief ? "''" : 'GROUP_CONCAT(metric_date || spend)'} AS trend
      FROM ${table}
      WHERE metric_date BETWEEN :from AND :to
        AND campaign_id NOT IN (SELECT value FROM json_each(:others))
        ${level === 'country' ? `AND ${COUNTRY} GLOB '[A-Z][A-Z]'` : ''}
      GROUP BY ${key})
    SELECT ${fields.map((field) => `sums.${field}`).join(', ')}, sourceRows, trend, currency,
      ${columns}
    FROM sums JOIN ${table} AS stored ON stored.rowid = newest`;
}

/** What was spent on each day; entries are days with an amount behind them. */
function trendOf(dailySpend: string): number[] {
  const trend: number[] = [];
  let last = '';
  for (const entry of dailySpend.split(',').sort()) {
    const day = entry.slice(0, 10);
    const spend = Number(entry.slice(10));
    if (day === last) trend.push((trend.pop() ?? 0) + spend);
    else trend.push(spend);
    last = day;
  }
  return trend.map((spend) => rounded(spend, 2));
}

type AdsEntity = EarningRow & { trend: number[] };

type Stored = Pick<AppleAdsMetricRow, 'id' | 'name' | 'campaignId' | 'currency' | 'sourceRows'> &
  Pick<AppleAdsMetricRow, 'spend' | 'impressions' | 'taps' | 'installs'> &
  Partial<AppleAdsInstallBreakdown> & { trend: string };

const UNKNOWN = {
  status: null,
  displayStatus: null,
  servingStatus: null,
  defaultBid: null,
  countryOrRegion: null,
  campaignStartDate: null,
  campaignEndDate: null,
  biddingStrategy: null,
  targetCpa: null,
  revenue: null,
  profit: null,
  roas: null,
  revenueMatched: false,
};

type Wanted = {
  window: DayWindow;
  campaigns: ReadonlyMap<string, AdsCampaign>;
  /** Campaigns to leave out. */
  others?: Iterable<string>;
  /** Without the trend and the kinds of installs. */
  isBrief?: boolean;
};

export function readAdsEntities(
  store: StoreReader,
  level: MetricLevel,
  { window, campaigns, others = [], isBrief = false }: Wanted,
): AdsEntity[] {
  const values = { ...window, others: JSON.stringify([...others]) };
  return store.all<Stored>(entitiesQuery(level, isBrief), values).map((stored) => {
    const { spend, installs, taps, impressions, installsTapThrough = 0 } = stored;
    const campaign = campaigns.get(stored.campaignId);
    const isCountry = level === 'country';
    return {
      ...UNKNOWN,
      ...stored,
      // Nothing runs in a campaign that doesn't.
      ...(campaign &&
        !isRunning(campaign) && {
          status: campaign.status,
          displayStatus: campaign.displayStatus,
        }),
      level,
      appName: campaign?.appName ?? null,
      appAdamId: campaign?.appAdamId ?? null,
      countryOrRegion: isCountry ? stored.id : null,
      countriesOrRegions: isCountry ? [stored.id] : (campaign?.countries ?? []),
      avgCpa: per(spend, installs),
      avgCpt: per(spend, taps),
      avgCpm: per(spend * 1000, impressions),
      ttr: per(taps, impressions),
      conversionRate: per(installs, taps),
      conversionRateTapThrough: installsTapThrough > 0 ? per(installsTapThrough, taps) : null,
      trend: trendOf(stored.trend),
    };
  });
}
