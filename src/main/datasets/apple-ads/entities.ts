/**
 * Stored Apple Ads figures of a window, one row for each campaign, keyword and so on. The database adds
 * them up: a window can hold 200,000 rows.
 */

import type { AppleAdsInstallBreakdown } from '#common/ads-payloads.ts';
import { type DayWindow, daysBetween, isoDaysAgo } from '#common/days.ts';
import { per } from '#common/per.ts';
import {
  commonDays,
  daysOf,
  type Figure,
  overlapOf,
  type PeriodQuery,
  periodOf,
} from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { EMPTY_APPLE_ADS_INSTALL_BREAKDOWN } from '#integrations/apple-ads/install-counts.ts';
import {
  type AppleAdsMetricRow,
  countryCodes,
  isRunning,
  type MetricLevel,
} from '#integrations/apple-ads/report-rows.ts';
import type { EarningRow } from '#integrations/apple-ads/revenue-join.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import type { StoreReader } from '#main/databases/store-reader.ts';
import { knownAttributionDays, readAppProjects } from '#main/datasets/revenuecat/attribution.ts';

const CAMPAIGNS = 'apple_ads_campaign_daily_metrics';
const AD_GROUPS = 'apple_ads_ad_group_daily_metrics';
const COUNTRIES = 'apple_ads_country_daily_metrics';
const KEYWORDS = 'apple_ads_keyword_daily_metrics';
const SEARCH_TERMS = 'apple_ads_search_term_daily_metrics';

export const ADS_TABLES = [CAMPAIGNS, KEYWORDS, SEARCH_TERMS] as const;

type AdsWindow = Pick<Figure, 'days' | 'asked'> & {
  window: DayWindow;
  stopped: ReadonlyMap<string, string>;
};

const coverageOf = (covered: DayWindow | null, { from, to }: DayWindow) => ({
  days: covered ? daysBetween(covered.from, covered.to).length : 0,
  asked: daysBetween(from, to).length,
});

/**
 * The days of a query that are known of the ads and of what they earned alike. A project whose revenue has
 * stopped would hold them back: it is named instead.
 */
export function adsWindow(store: StoreReader, query: PeriodQuery): AdsWindow {
  const asked = periodOf(query);
  const ads = knownDaysIn(store, CAMPAIGNS);
  const yesterday = isoDaysAgo(1);
  if (!ads) {
    const window = daysOf({ from: yesterday, to: yesterday }, asked);
    return { window, ...coverageOf(null, window), stopped: new Map() };
  }
  const projects = knownAttributionDays(store);
  const { known, leftOut } = commonDays<string>(
    {
      ads,
      ...Object.fromEntries(projects.map(({ id, ...told }) => [id, overlapOf(told, ads)])),
    },
    query.to,
  );
  const window = daysOf(known ?? ads, asked);
  const stopped = projects.filter(({ id }) => leftOut.includes(id));
  const covered = overlapOf(known ?? ads, window);
  return {
    window: covered ?? window,
    ...coverageOf(covered, window),
    stopped: new Map(stopped.map(({ id, name }) => [id, name])),
  };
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

/** Rows of campaigns may also be parted by their countries. */
type Grouping = MetricLevel | 'campaign_country';

/** Where each level's figures lie, what tells its rows apart, and what describes them. */
const LEVELS: Readonly<Record<Grouping, { table: string; key: string; columns: string }>> = {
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
    table: AD_GROUPS,
    key: 'campaign_id, ad_group_id',
    columns: `ad_group_id AS id, ad_group_name AS name, ${AD_GROUP}, status`,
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
    table: COUNTRIES,
    key: 'country_or_region',
    columns: `country_or_region AS id, country_or_region AS name, '' AS campaignId,
      '' AS campaignName`,
  },
  campaign_country: {
    table: COUNTRIES,
    key: 'campaign_id, country_or_region',
    columns: `country_or_region AS id, country_or_region AS name, ${CAMPAIGN}`,
  },
};

const MEASURES = ['spend', 'impressions', 'taps', 'installs'];
const INSTALL_COUNTS = Object.keys(EMPTY_APPLE_ADS_INSTALL_BREAKDOWN);

const columnOf = (field: string) => field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** Only the sums go through the grouping; what describes them is looked up on their newest day. */
function entitiesQuery(level: Grouping, isBrief: boolean): string {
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
  grouping: Grouping,
  { window, campaigns, others = [], isBrief = false }: Wanted,
): AdsEntity[] {
  const level = grouping === 'campaign_country' ? 'country' : grouping;
  const values = { ...window, others: JSON.stringify([...others]) };
  return store.all<Stored>(entitiesQuery(grouping, isBrief), values).map((stored) => {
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
