/** Reads Apple Ads' campaigns and their daily reports as the rows that are kept of them. */

import type { DayWindow } from '#common/days.ts';
import {
  asArray,
  asRecord,
  type LooseRecord,
  parseNumber,
  pickString,
} from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { AppleSearchAdsError } from './access/error.ts';
import type { AppleAdsCredentials } from './access/token.ts';
import { type ListedCampaign, listText, MAX_PAGE_ROWS, readPages } from './campaigns.ts';
import { appleAdsInstallBreakdownDbFields, INSTALL_COLUMNS } from './install-counts.ts';
import { type AskReport, readReport } from './report-pages.ts';
import {
  type AppleAdsMetricRow,
  campaignSupportsKeywordReports,
  findReportRows,
  isSearchTabReportWithoutRowsError,
  normalizeKey,
  reportRowToDailyMetrics,
} from './report-rows.ts';
import {
  findAppleSearchAdsTargetingKeywords,
  reportAppleSearchAdsAdGroups,
  reportAppleSearchAdsCampaigns,
  reportAppleSearchAdsCampaignsByCountry,
  reportAppleSearchAdsKeywords,
  reportAppleSearchAdsSearchTerms,
} from './search-ads-reads.ts';
import {
  type AdsAdGroupRow,
  type AdsCampaignRow,
  type AdsCountryRow,
  type AdsKeywordRow,
  type AdsSearchTermRow,
  defaultInstallMetricsRow,
} from './stored-rows.ts';

export type AdsHistory = {
  /** The first day that Apple still gave. */
  from: string;
  campaignRows: AdsCampaignRow[];
  adGroupRows: AdsAdGroupRow[];
  countryRows: AdsCountryRow[];
  keywordRows: AdsKeywordRow[];
  searchTermRows: AdsSearchTermRow[];
};

const CAMPAIGN_CONCURRENCY = 6;

// Campaigns

const campaignColumns = (campaign: ListedCampaign) => ({
  campaign_id: campaign.id,
  campaign_name: campaign.name,
  app_name: campaign.appName,
  app_adam_id: campaign.appAdamId,
  status: campaign.status,
  display_status: campaign.displayStatus,
  serving_status: campaign.servingStatus,
  supply_sources: campaign.supplySources,
  countries_or_regions: campaign.countriesOrRegions,
  daily_budget: campaign.dailyBudget,
  campaign_start_date: campaign.campaignStartDate,
  campaign_end_date: campaign.campaignEndDate,
  bidding_strategy: campaign.biddingStrategy,
  target_cpa: campaign.targetCpa,
});

/** The newest day has a row of every campaign: without any activity one of zeros. */
export function ensureListedCampaignRows(
  campaigns: readonly ListedCampaign[],
  rows: AdsCampaignRow[],
  day: string,
  currency: string,
): void {
  const covered = new Set(
    rows.filter((row) => row.metric_date === day).map((row) => row.campaign_id),
  );
  for (const campaign of campaigns.filter(({ id }) => !covered.has(id))) {
    rows.push({
      metric_date: day,
      ...campaignColumns(campaign),
      impressions: 0,
      taps: 0,
      installs: 0,
      spend: 0,
      currency,
      ...defaultInstallMetricsRow(),
    });
  }
}

// Reports

type HistoryOptions = {
  /** Leaves out what belongs to other campaigns. */
  onlyListed?: boolean;
  /** Rows of one page; all pages are read. */
  pageRows?: number | undefined;
  /** Without ad groups and countries. */
  isBrief?: boolean;
  onWindow?: (window: DayWindow) => void;
};

/** Everything about the days of `windows`, which come oldest first. */
export async function readHistory(
  credentials: AppleAdsCredentials,
  campaigns: readonly ListedCampaign[],
  windows: readonly DayWindow[],
  { onlyListed = false, pageRows = MAX_PAGE_ROWS, isBrief = false, onWindow }: HistoryOptions = {},
): Promise<AdsHistory> {
  const listed = new Map(campaigns.map((campaign) => [campaign.id, campaign]));
  const keywords = new Map<string, Promise<KeywordMetadata>>();
  const history: AdsHistory = {
    from: '',
    campaignRows: [],
    adGroupRows: [],
    countryRows: [],
    keywordRows: [],
    searchTermRows: [],
  };

  for (const { from, to } of windows.toReversed()) {
    onWindow?.({ from, to });
    const report = (ask: AskReport) =>
      readReport({ from, to }, ask, { daily: true, limit: pageRows });

    const inDetail: typeof report = async (ask) => (isBrief ? [] : report(ask));

    const found = await report((options) =>
      reportAppleSearchAdsCampaigns(credentials, options),
    ).catch((error: unknown) => {
      // How far back daily reports reach is Apple's to say.
      if (history.from && isRefusal(error)) return null;
      throw error;
    });
    if (!found) break;
    history.from = from;
    const days = found
      .flatMap((row) => reportRowToDailyMetrics(row, 'campaign', '', to))
      .filter((day) => !onlyListed || listed.has(day.campaignId));
    for (const day of days) {
      history.campaignRows.push(campaignRow(day, listed.get(day.campaignId)));
    }

    const active = new Set(
      days.filter((day) => day.impressions > 0 || day.spend > 0).map((day) => day.campaignId),
    );
    const countryReport = await inDetail((options) =>
      reportAppleSearchAdsCampaignsByCountry(credentials, options),
    );
    for (const day of countryReport.flatMap((row) =>
      reportRowToDailyMetrics(row, 'country', '', to),
    )) {
      if (active.has(day.campaignId)) history.countryRows.push(countryRow(day, listed));
    }
    await pMap([...active], CAMPAIGN_CONCURRENCY, async (id) => {
      const name = listed.get(id)?.name ?? '';
      const adGroupReport = await inDetail((options) =>
        reportAppleSearchAdsAdGroups(credentials, id, options),
      );
      for (const row of adGroupReport) {
        for (const day of reportRowToDailyMetrics(row, 'adgroup', id, to)) {
          history.adGroupRows.push(adGroupRow(day, name));
        }
      }
      const supplySources = listed.get(id)?.supplySources?.split(',');
      if (!campaignSupportsKeywordReports({ supplySources })) return;
      const metadata = await keywords.getOrInsertComputed(id, () =>
        readKeywordMetadata(credentials, id),
      );
      const keywordReport = await report((options) =>
        reportAppleSearchAdsKeywords(credentials, id, options),
      ).catch(emptyForSearchTab('keyword'));
      const termReport = await report((options) =>
        reportAppleSearchAdsSearchTerms(credentials, id, options),
      ).catch(emptyForSearchTab('search term'));

      for (const row of keywordReport) {
        for (const day of reportRowToDailyMetrics(row, 'keyword', id, to)) {
          history.keywordRows.push(keywordRow(day, name, metadata));
        }
      }
      for (const row of searchTermRows(termReport, id, to, name, metadata)) {
        history.searchTermRows.push(row);
      }
    });
  }
  return history;
}

const isRefusal = (error: unknown): boolean =>
  error instanceof AppleSearchAdsError && error.statusCode === 400;

const emptyForSearchTab =
  (kind: 'keyword' | 'search term') =>
  (error: unknown): LooseRecord[] => {
    if (isSearchTabReportWithoutRowsError(error, kind)) return [];
    throw error;
  };

// Rows

const measures = (day: AppleAdsMetricRow) => ({
  impressions: day.impressions,
  taps: day.taps,
  installs: day.installs,
  spend: day.spend,
  currency: day.currency,
  ...appleAdsInstallBreakdownDbFields(day),
});

function campaignRow(day: AppleAdsMetricRow, listed: ListedCampaign | undefined): AdsCampaignRow {
  return {
    metric_date: day.metricDate ?? '',
    campaign_id: day.campaignId,
    campaign_name: day.campaignName || listed?.name || '',
    app_name: day.appName ?? listed?.appName ?? null,
    app_adam_id: day.appAdamId ?? listed?.appAdamId ?? null,
    status: day.status ?? listed?.status ?? null,
    display_status: day.displayStatus ?? listed?.displayStatus ?? null,
    serving_status: day.servingStatus ?? listed?.servingStatus ?? null,
    supply_sources: listed?.supplySources ?? null,
    countries_or_regions: listText(day.countriesOrRegions) ?? listed?.countriesOrRegions ?? null,
    daily_budget: day.defaultBid ?? listed?.dailyBudget ?? null,
    campaign_start_date: day.campaignStartDate ?? listed?.campaignStartDate ?? null,
    campaign_end_date: day.campaignEndDate ?? listed?.campaignEndDate ?? null,
    bidding_strategy: day.biddingStrategy ?? listed?.biddingStrategy ?? null,
    target_cpa: day.targetCpa ?? listed?.targetCpa ?? null,
    ...measures(day),
  };
}

const adGroupRow = (day: AppleAdsMetricRow, campaignName: string): AdsAdGroupRow => ({
  metric_date: day.metricDate ?? '',
  campaign_id: day.campaignId,
  campaign_name: day.campaignName || campaignName,
  ad_group_id: day.id,
  ad_group_name: day.name,
  status: day.status,
  ...measures(day),
});

const countryRow = (
  day: AppleAdsMetricRow,
  listed: ReadonlyMap<string, ListedCampaign>,
): AdsCountryRow => ({
  metric_date: day.metricDate ?? '',
  campaign_id: day.campaignId,
  campaign_name: day.campaignName || listed.get(day.campaignId)?.name || '',
  country_or_region: day.id,
  ...measures(day),
});

type ListedKeyword = {
  adGroupId: string | null;
  adGroupName: string | null;
  matchType: string | null;
  status: string | null;
  defaultBid: number | null;
};

/** By the keyword's id and by its text. */
type KeywordMetadata = ReadonlyMap<string, ListedKeyword>;

async function readKeywordMetadata(
  credentials: AppleAdsCredentials,
  campaignId: string,
): Promise<KeywordMetadata> {
  const data = await readPages(async (offset) => {
    const pagination = { offset, limit: MAX_PAGE_ROWS };
    const page = await findAppleSearchAdsTargetingKeywords(credentials, campaignId, { pagination });
    return { rows: page.data, total: page.pagination.totalResults };
  });
  return targetingKeywordMetadata({ data });
}

export function targetingKeywordMetadata(reply: LooseRecord): KeywordMetadata {
  const listed = asArray(reply.data)
    .map(asRecord)
    .filter((row) => row !== null);
  const found = new Map<string, ListedKeyword>();
  for (const row of listed.length > 0 ? listed : findReportRows(reply)) {
    const metadata = asRecord(row.metadata);
    const text = (...keys: string[]) => pickString([metadata, row], keys) ?? null;
    const bid = [
      row.bidAmount,
      row.bid,
      row.defaultBidAmount,
      metadata?.bidAmount,
      metadata?.defaultBidAmount,
    ].find((value) => value !== undefined && value !== null);
    const keyword = {
      adGroupId: text('adGroupId'),
      adGroupName: text('adGroupName'),
      matchType: text('matchType'),
      status: text('status'),
      defaultBid: parseNumber(bid),
    };
    const names = [
      text('id', 'keywordId', 'targetingKeywordId'),
      text('text', 'keyword', 'keywordText'),
    ];
    for (const name of names) if (name) found.set(normalizeKey(name), keyword);
  }
  return found;
}

/** What a keyword and a search term have in common; the listing fills what the report lacks. */
function keywordColumns(day: AppleAdsMetricRow, campaignName: string, metadata: KeywordMetadata) {
  const listed =
    metadata.get(normalizeKey(day.keywordId ?? '')) ??
    metadata.get(normalizeKey(day.keyword ?? ''));
  const columns = {
    metric_date: day.metricDate ?? '',
    campaign_id: day.campaignId,
    campaign_name: day.campaignName || campaignName,
    ad_group_id: day.adGroupId ?? listed?.adGroupId ?? null,
    ad_group_name: day.adGroupName ?? listed?.adGroupName ?? null,
    default_bid: day.defaultBid ?? listed?.defaultBid ?? null,
    ...measures(day),
  };
  return { columns, listed };
}

function keywordRow(
  day: AppleAdsMetricRow,
  campaignName: string,
  metadata: KeywordMetadata,
): AdsKeywordRow {
  const { columns, listed } = keywordColumns(day, campaignName, metadata);
  return {
    ...columns,
    keyword_id: day.id,
    keyword: day.name,
    match_type: day.matchType ?? listed?.matchType ?? null,
    status: day.status ?? listed?.status ?? null,
  };
}

/**
 * Several keywords can lead to one search term, which is stored once for a day and country, under the
 * oldest of them.
 */
function searchTermRows(
  report: readonly LooseRecord[],
  campaignId: string,
  fallbackDate: string,
  campaignName: string,
  metadata: KeywordMetadata,
): Iterable<AdsSearchTermRow> {
  const rows = new Map<string, AdsSearchTermRow>();
  const keywordId = (row: LooseRecord) => Number(asRecord(row.metadata)?.keywordId ?? 0);
  for (const row of report.toSorted((one, other) => keywordId(one) - keywordId(other))) {
    const sources = [asRecord(row.metadata), row];
    const source = pickString(sources, ['searchTermSource', 'matchSource']) ?? '';
    for (const day of reportRowToDailyMetrics(row, 'search_term', campaignId, fallbackDate)) {
      const next = {
        ...keywordColumns(day, campaignName, metadata).columns,
        search_term: day.name,
        match_source: source,
        keyword_id: day.keywordId ?? null,
        keyword: day.keyword ?? null,
        country_or_region: day.countryOrRegion?.toUpperCase() ?? '',
      };
      const key = `${next.metric_date}|${next.search_term}|${source}|${next.country_or_region}`;
      const kept = rows.get(key);
      if (kept) addMeasures(kept, next);
      else rows.set(key, next);
    }
  }
  return rows.values();
}

const COUNTS = ['impressions', 'taps', 'installs', 'spend', ...INSTALL_COLUMNS] as const;

function addMeasures(row: AdsSearchTermRow, next: AdsSearchTermRow): void {
  for (const count of COUNTS) row[count] += next[count];
  // The same parts in another order would otherwise differ in their last digit.
  row.spend = Number(row.spend.toFixed(6));
  row.avg_cpm = row.impressions > 0 ? (row.spend / row.impressions) * 1000 : null;
  row.conversion_rate_tap_through = row.taps > 0 ? row.installs_tap_through / row.taps : null;
}
