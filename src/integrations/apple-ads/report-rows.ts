/**
 * Apple Ads reports as uniform metric rows. Nothing here raises on odd input: a shape that nobody knows
 * gives no rows, a missing count is 0, a missing rate null.
 */

import type { AppleAdsInstallBreakdown } from '#common/ads-payloads.ts';
import {
  asArray,
  asRecord,
  directRecord,
  type LooseRecord,
  parseNumber,
  pickCurrency,
  pickDateString,
  pickNullableNumber,
  pickNumber,
  pickString,
} from '#common/loose-values.ts';
import { per } from '#common/per.ts';
import { AppleSearchAdsError } from './access/error.ts';
import {
  breakdownOf,
  parseAppleAdsInstallBreakdown,
  sumInstallBreakdown,
} from './install-counts.ts';

export type MetricLevel = 'campaign' | 'adgroup' | 'keyword' | 'search_term' | 'country';

export type CampaignSchedule = {
  campaignStartDate: string | null;
  campaignEndDate: string | null;
  biddingStrategy: string | null;
  targetCpa: number | null;
};

/** One entity of a level, in total or on one day. */
export type AppleAdsMetricRow = AppleAdsInstallBreakdown &
  CampaignSchedule & {
    id: string;
    name: string;
    level: MetricLevel;
    campaignId: string;
    campaignName?: string | undefined;
    adGroupId?: string | undefined;
    adGroupName?: string | undefined;
    keywordId?: string | undefined;
    keyword?: string | undefined;
    matchType?: string | undefined;
    status: string | null;
    displayStatus: string | null;
    servingStatus: string | null;
    /** Of a campaign, its daily budget. */
    defaultBid: number | null;
    countryOrRegion: string | null;
    countriesOrRegions?: string[] | undefined;
    appName: string | null;
    appAdamId: string | null;
    spend: number;
    installs: number;
    taps: number;
    impressions: number;
    revenue: number | null;
    profit: number | null;
    roas: number | null;
    avgCpa: number | null;
    avgCpt: number | null;
    avgCpm: number | null;
    ttr: number | null;
    conversionRate: number | null;
    conversionRateTapThrough: number | null;
    currency: string;
    revenueMatched: boolean;
    /** How many report rows were merged into this one. */
    sourceRows: number;
    /** Texts under which revenue may be attributed to this row. */
    revenueCandidates: string[];
    metricDate?: string;
  };

export const isRunning = ({
  status,
  displayStatus,
}: Pick<AppleAdsMetricRow, 'status' | 'displayStatus'>): boolean =>
  !['PAUSED', 'DELETED'].includes(status?.toUpperCase() ?? '') &&
  displayStatus?.toUpperCase() !== 'PAUSED';

// Which reports a campaign has

/** Only ads among search results are sold by keyword. */
export function campaignSupportsKeywordReports(campaign: LooseRecord): boolean {
  const sources = asArray(campaign.supplySources).map(String);
  return sources.length === 0 || sources.includes('APPSTORE_SEARCH_RESULTS');
}

/** Apple refuses such a report for a Search Tab campaign instead of answering without rows. */
export function isSearchTabReportWithoutRowsError(
  error: unknown,
  kind: 'keyword' | 'search term',
): boolean {
  if (!(error instanceof AppleSearchAdsError) || error.statusCode !== 400) return false;
  const text = error.message.toLowerCase().replace(/[\s_-]+/g, '');
  return (
    text.includes('searchtab') && (text.includes(kind.replace(' ', '')) || /report/.test(text))
  );
}

type Sources = readonly (LooseRecord | null)[];

// Campaign schedule

export function parseCampaignScheduleMeta(sources: Sources): CampaignSchedule {
  return {
    campaignStartDate: pickDateString(sources, ['startTime', 'campaignStartDate', 'startDate']),
    campaignEndDate: pickDateString(sources, ['endTime', 'campaignEndDate', 'endDate']),
    biddingStrategy:
      pickString(sources, ['biddingStrategy', 'pricingModel', 'billingEvent', 'adChannelType']) ??
      null,
    targetCpa: pickNullableNumber(sources, [
      'targetCpa',
      'cpaGoal',
      'defaultCpaBid',
      'tapInstallCPI',
      'totalAvgCPI',
    ]),
  };
}

const NO_SCHEDULE: CampaignSchedule = {
  campaignStartDate: null,
  campaignEndDate: null,
  biddingStrategy: null,
  targetCpa: null,
};

// The rows of a report

/** The report's rows, wherever the answer nests them. */
export function findReportRows(raw: unknown): LooseRecord[] {
  const response = asRecord(raw);
  if (!response) return [];
  const data = asRecord(response.data);
  const reporting = directRecord(data ?? response, 'reportingDataResponse');
  const candidates = [
    reporting?.row,
    reporting?.rows,
    data?.row,
    data?.rows,
    response.row,
    response.rows,
    response.data,
  ];
  for (const candidate of candidates) {
    const rows = recordsOf(candidate);
    if (rows.length > 0 && rows.length === asArray(candidate).length) return rows;
  }
  return nestedRows(response);
}

const recordsOf = (value: unknown): LooseRecord[] =>
  asArray(value)
    .map(asRecord)
    .filter((record) => record !== null);

function nestedRows(response: LooseRecord): LooseRecord[] {
  const records = [response];
  for (const record of records) {
    for (const [key, value] of Object.entries(record)) {
      if ((key === 'row' || key === 'rows') && Array.isArray(value)) return recordsOf(value);
      const nested = asRecord(value);
      if (nested) records.push(nested);
    }
  }
  return [];
}

const SPEND_KEYS = ['localSpend', 'spend', 'cost'];

/** What a report counts, of an entity or of one of its days. */
function measuresOf(sources: Sources) {
  return {
    ...parseAppleAdsInstallBreakdown(sources),
    spend: pickNumber(sources, SPEND_KEYS),
    impressions: pickNumber(sources, ['impressions']),
    taps: pickNumber(sources, ['taps']),
    installs: pickNumber(sources, ['totalInstalls', 'installs', 'conversions']),
    avgCpm: pickNullableNumber(sources, ['avgCPM']),
    conversionRateTapThrough: pickNullableNumber(sources, [
      'tapInstallRate',
      'conversionRateTapThrough',
    ]),
  };
}

type Counts = Pick<
  AppleAdsMetricRow,
  'spend' | 'installs' | 'taps' | 'impressions' | 'installsTapThrough'
>;

function ratesOf({ spend, installs, taps, impressions }: Counts) {
  return {
    avgCpa: per(spend, installs),
    avgCpt: per(spend, taps),
    ttr: per(taps, impressions),
    conversionRate: per(installs, taps),
  };
}

const tapThroughRate = ({ installsTapThrough, taps }: Counts): number | null =>
  installsTapThrough > 0 ? per(installsTapThrough, taps) : null;

const costPerThousand = ({ spend, impressions }: Counts): number | null =>
  impressions > 0 ? (spend / impressions) * 1000 : null;

function finalizeMetricRow(row: AppleAdsMetricRow): AppleAdsMetricRow {
  return {
    ...row,
    ...ratesOf(row),
    conversionRateTapThrough: row.conversionRateTapThrough ?? tapThroughRate(row),
    avgCpm: row.avgCpm ?? costPerThousand(row),
  };
}

/** The first of the values that is there at all. */
const firstNumber = (...values: unknown[]): number | null =>
  parseNumber(values.find((value) => value !== undefined && value !== null));

function targetedCountries(
  row: LooseRecord,
  metadata: LooseRecord | null,
  country: string | undefined,
): string[] | undefined {
  const list = [metadata?.countriesOrRegions, row.countriesOrRegions].find(Array.isArray);
  if (!list) return country ? [country.toUpperCase()] : undefined;
  return list.map((code) => String(code).trim().toUpperCase()).filter(Boolean);
}

/** Apple reports rare searches together, without their text. */
export const UNKNOWN_SEARCH_TERM = 'Unknown search term';

type Identity = { id: string; name: string; candidates: (string | undefined)[] };

function identityOf(
  level: MetricLevel,
  sources: Sources,
  row: Pick<
    AppleAdsMetricRow,
    | 'campaignId'
    | 'campaignName'
    | 'adGroupId'
    | 'adGroupName'
    | 'keywordId'
    | 'keyword'
    | 'countryOrRegion'
    | 'countriesOrRegions'
  >,
): Identity | null {
  const { campaignId, campaignName, adGroupId, adGroupName, keywordId, keyword } = row;
  switch (level) {
    case 'country': {
      const code = row.countryOrRegion?.toUpperCase() ?? row.countriesOrRegions?.[0] ?? '';
      return /^[A-Z]{2}$/.test(code) ? { id: code, name: code, candidates: [code] } : null;
    }
    case 'campaign':
      return {
        id: campaignId,
        name: campaignName ?? campaignId,
        candidates: [campaignName, campaignId],
      };
    case 'adgroup':
      return {
        id: adGroupId ?? `${campaignId}:unknown-adgroup`,
        name: adGroupName ?? adGroupId ?? 'Unknown ad group',
        candidates: [adGroupName, adGroupId],
      };
    case 'search_term': {
      const term = pickString(sources, ['searchTerm', 'searchTermText', 'query']);
      return {
        id: term ?? `${campaignId}:unknown-search-term`,
        name: term ?? UNKNOWN_SEARCH_TERM,
        candidates: [],
      };
    }
    case 'keyword':
      return {
        id: keywordId ?? keyword ?? `${campaignId}:unknown-keyword`,
        name: keyword ?? keywordId ?? 'Unknown keyword',
        candidates: [keyword, keywordId],
      };
  }
}

export function reportRowToMetric(
  row: LooseRecord,
  level: MetricLevel,
  campaignId: string,
): AppleAdsMetricRow | null {
  const metadata = asRecord(row.metadata);
  const sources = [
    metadata,
    asRecord(row.total),
    asRecord(row.metrics),
    asRecord(row.dimensions),
    row,
  ];
  const text = (...keys: string[]) => pickString(sources, keys);
  const country = text('countryOrRegion', 'country');
  const described = {
    campaignId: text('campaignId') ?? campaignId,
    campaignName: text('campaignName', 'campaign', 'campaignDisplayName'),
    adGroupId: text('adGroupId'),
    adGroupName: text('adGroupName', 'adGroup'),
    keywordId: text('keywordId', 'targetingKeywordId'),
    keyword: text('keyword', 'keywordText', 'text', 'targetingKeyword'),
    matchType: text('matchType'),
    countryOrRegion: country ?? null,
    countriesOrRegions: targetedCountries(row, metadata, country),
  };
  const identity = identityOf(level, sources, described);
  if (!identity?.id || !identity.name) return null;

  const app = directRecord(metadata, 'app');
  const isCampaign = level === 'campaign';
  const measures = measuresOf(sources);
  return {
    ...described,
    id: identity.id,
    name: identity.name,
    level,
    status: text('campaignStatus', 'status') ?? null,
    displayStatus: text('displayStatus') ?? null,
    servingStatus: text('servingStatus') ?? null,
    defaultBid: isCampaign
      ? firstNumber(
          metadata?.dailyBudget,
          metadata?.dailyBudgetAmount,
          row.dailyBudgetAmount,
          row.dailyBudget,
        )
      : firstNumber(
          metadata?.defaultBidAmount,
          metadata?.bidAmount,
          row.defaultBidAmount,
          row.bidAmount,
        ),
    appName: pickString([app], ['appName', 'name']) ?? null,
    appAdamId: pickString([app], ['adamId', 'id']) ?? null,
    ...measures,
    ...ratesOf(measures),
    conversionRateTapThrough: measures.conversionRateTapThrough ?? tapThroughRate(measures),
    currency: pickCurrency(sources, SPEND_KEYS) ?? 'USD',
    ...(isCampaign ? parseCampaignScheduleMeta(sources) : NO_SCHEDULE),
    revenue: null,
    profit: null,
    roas: null,
    revenueMatched: false,
    sourceRows: 1,
    revenueCandidates: distinct(identity.candidates),
  };
}

const distinct = (texts: readonly (string | undefined)[]): string[] =>
  [...new Set(texts.filter((text) => text !== undefined && text !== ''))] as string[];

/** One row for each day of a daily report; its totals stand for `fallbackDate` when it names no days. */
export function reportRowToDailyMetrics(
  row: LooseRecord,
  level: MetricLevel,
  campaignId: string,
  fallbackDate?: string,
): AppleAdsMetricRow[] {
  const whole = reportRowToMetric(row, level, campaignId);
  if (!whole) return [];
  const days = asArray(row.granularity);
  if (days.length === 0) {
    return [fallbackDate ? finalizeMetricRow({ ...whole, metricDate: fallbackDate }) : whole];
  }
  return recordsOf(days).flatMap((day) => {
    const metricDate = pickDateString([day], ['date']);
    if (!metricDate) return [];
    const currency = pickCurrency([day], SPEND_KEYS) ?? whole.currency;
    return finalizeMetricRow({ ...whole, ...measuresOf([day]), currency, metricDate });
  });
}

// Merging

/** The form in which ids, names and segments are compared. */
export const normalizeKey = (text: string): string =>
  text.trim().toLowerCase().replace(/\s+/g, ' ');

/** One row for each entity; the first row of an entity keeps its descriptive fields. */
export function aggregateRows(
  rows: readonly AppleAdsMetricRow[],
  level: MetricLevel,
): AppleAdsMetricRow[] {
  const merged = new Map<string, AppleAdsMetricRow>();
  for (const row of rows) {
    const key = `${level}:${normalizeKey(row.id || row.name)}`;
    const kept = merged.get(key);
    merged.set(
      key,
      kept ? mergeRows(kept, row) : { ...row, revenueCandidates: [...row.revenueCandidates] },
    );
  }
  return [...merged.values()];
}

function mergeRows(kept: AppleAdsMetricRow, next: AppleAdsMetricRow): AppleAdsMetricRow {
  const sums = {
    ...sumInstallBreakdown(kept, next),
    spend: kept.spend + next.spend,
    installs: kept.installs + next.installs,
    taps: kept.taps + next.taps,
    impressions: kept.impressions + next.impressions,
  };
  return {
    ...kept,
    status: kept.status || next.status,
    displayStatus: kept.displayStatus || next.displayStatus,
    servingStatus: kept.servingStatus || next.servingStatus,
    appName: kept.appName || next.appName,
    appAdamId: kept.appAdamId || next.appAdamId,
    campaignStartDate: kept.campaignStartDate || next.campaignStartDate,
    campaignEndDate: kept.campaignEndDate || next.campaignEndDate,
    biddingStrategy: kept.biddingStrategy || next.biddingStrategy,
    defaultBid: kept.defaultBid ?? next.defaultBid,
    targetCpa: kept.targetCpa ?? next.targetCpa,
    countriesOrRegions: kept.countriesOrRegions?.length
      ? kept.countriesOrRegions
      : next.countriesOrRegions,
    ...sums,
    sourceRows: kept.sourceRows + next.sourceRows,
    revenueCandidates: distinct([...kept.revenueCandidates, ...next.revenueCandidates]),
    ...ratesOf(sums),
    conversionRateTapThrough: tapThroughRate(sums),
    avgCpm: costPerThousand(sums),
  };
}

/** Two-letter codes, each once. */
export function countryCodes(countries: readonly string[] | undefined): string[] {
  const codes = (countries ?? []).map((code) => code.trim().toUpperCase());
  return [...new Set(codes.filter((code) => code.length === 2))];
}

/** Gives each country that a campaign targets an equal share of it. */
export function allocateCampaignMetricsToCountries(
  campaigns: readonly AppleAdsMetricRow[],
): AppleAdsMetricRow[] {
  const shares = campaigns.flatMap((campaign) => {
    const codes = countryCodes(campaign.countriesOrRegions);
    return codes.map((code) =>
      finalizeMetricRow({
        ...campaign,
        ...breakdownOf(({ field }) => campaign[field] / codes.length),
        spend: campaign.spend / codes.length,
        installs: campaign.installs / codes.length,
        taps: campaign.taps / codes.length,
        impressions: campaign.impressions / codes.length,
        id: code,
        name: code,
        level: 'country',
        countryOrRegion: code,
        countriesOrRegions: [code],
        revenue: null,
        profit: null,
        roas: null,
        revenueMatched: false,
        sourceRows: 1,
        revenueCandidates: [code],
      }),
    );
  });
  return aggregateRows(shares, 'country');
}
