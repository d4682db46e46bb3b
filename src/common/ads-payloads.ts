/**
 * The one shape in which every ads screen and answer speaks, and how replies about Meta and TikTok ads
 * become it.
 */

import type { TikTokAdsConnectionStatus } from './ad-connections.ts';
import { type DayWindow, isoDaysAgo } from './days.ts';
import { sumOfKnown } from './figures.ts';
import { asArray, fieldsOf, type LooseRecord, parseNumber, pickString } from './loose-values.ts';
import { metaUnitsOf } from './meta-budgets.ts';
import { per } from './per.ts';
import type { Figure } from './periods.ts';

export type AppleAdsInstallBreakdown = {
  installsTapThrough: number;
  installsViewThrough: number;
  newDownloadsTotal: number;
  redownloadsTotal: number;
  newDownloadsTapThrough: number;
  redownloadsTapThrough: number;
  newDownloadsViewThrough: number;
  redownloadsViewThrough: number;
  preOrdersTotal: number;
  preOrdersTapThrough: number;
  preOrdersViewThrough: number;
};

/** What a row and the totals of rows have in common. Rates are fractions: 0.025 is 2.5 %. */
type AdsRates = {
  /** Null when nothing was attributed, in this row or in any of those added up. */
  revenue: number | null;
  profit: number | null;
  roas: number | null;
  /** Spend per install. */
  avgCpa: number | null;
  /** Spend per tap. */
  avgCpt: number | null;
  /** Taps per impression. */
  ttr: number | null;
  /** Installs per tap. */
  conversionRate: number | null;
};

type AdsCounts = {
  spend: number;
  /** For Meta, the results. */
  installs: number;
  /** Taps or clicks. */
  taps: number;
  impressions: number;
};

/** One entity of one level; the last group of members is Apple's alone. */
export type AdsPerformanceRow = AdsCounts &
  AdsRates & {
    id: string;
    name: string;
    level: string;
    campaignId: string;
    campaignName: string;
    adGroupId: string | null;
    adGroupName: string | null;
    adId?: string | undefined;
    adName?: string | undefined;
    keywordId?: string | null | undefined;
    keyword?: string | null | undefined;
    matchType?: string | null | undefined;
    status: string | null;
    displayStatus: string | null;
    servingStatus: string | null;
    /** A bid or a daily budget, in major units. */
    defaultBid: number | null;
    /** For as long as it runs, where there is no daily one. */
    lifetimeBudget?: number | null;
    /** Where it isn't that of the figures. */
    budgetCurrency?: string;
    countryOrRegion: string | null;
    countriesOrRegions: string[];
    appName: string | null;
    appAdamId: string | null;
    /** Spend per thousand impressions. */
    avgCpm: number | null;
    currency: string;
    /** What the stores leave of the revenue, from which profit is reckoned. */
    proceeds?: number | null;
    /** The revenue is this row's share of what several brought together. */
    isEstimated?: boolean;
    revenueMatched: boolean;
    sourceRows: number;
    /** Daily spend. */
    trend?: number[];

    conversionRateTapThrough?: number | null;
    campaignStartDate?: string | null;
    campaignEndDate?: string | null;
    biddingStrategy?: string | null;
    targetCpa?: number | null;
    metricDate?: string;
  } & Partial<AppleAdsInstallBreakdown>;

/** Whether a part of its names is the searched text. */
export function isNamed(search: string): (row: AdsPerformanceRow) => boolean {
  const wanted = search.trim().toLowerCase();
  return ({ name, campaignName, keyword }) =>
    [name, campaignName, keyword].some((text) => text?.toLowerCase().includes(wanted));
}

export type AdsTotals = AdsCounts &
  AdsRates & {
    avgCpm?: number | null;
    conversionRateTapThrough?: number | null;
  } & Partial<
    Pick<
      AppleAdsInstallBreakdown,
      | 'installsTapThrough'
      | 'installsViewThrough'
      | 'newDownloadsTotal'
      | 'redownloadsTotal'
      | 'preOrdersTotal'
    >
  >;

export type AdsIntelligencePayload = Partial<Pick<Figure, 'days' | 'asked'>> & {
  from: string;
  to: string;
  appId: string | null;
  level: string;
  currency: string;
  totals: AdsTotals;
  rows: AdsPerformanceRow[];
  source: 'cloud' | 'local' | 'connector-cache';
  cacheAvailable: boolean;
  warnings: string[];
};

// Reading values

const rowsOf = (reply: unknown): LooseRecord[] => asArray(fieldsOf(reply).data).map(fieldsOf);

const numberOf = (value: unknown): number => parseNumber(value) ?? 0;

/** The first that isn't 0. */
const firstOf = (record: LooseRecord, keys: readonly string[]): number =>
  keys.map((key) => numberOf(record[key])).find((count) => count !== 0) ?? 0;

const costPerThousand = ({ spend, impressions }: AdsCounts) => per(spend * 1000, impressions);

function ratesOf({ spend, installs, taps, impressions }: AdsCounts) {
  return {
    avgCpa: per(spend, installs),
    avgCpt: per(spend, taps),
    ttr: per(taps, impressions),
    conversionRate: per(installs, taps),
  };
}

// Meta

/**
 * Meta lists one result under up to three types, so only the first that a row has counts. What begins with
 * "omni" holds the others.
 */
const RESULTS = [
  'omni_app_install',
  'mobile_app_install',
  'app_install',
  'omni_purchase',
  'purchase',
  'offsite_conversion.fb_pixel_purchase',
  'lead',
  'offsite_conversion.fb_pixel_lead',
  'complete_registration',
  'offsite_conversion',
];
const FUNNEL_RESULTS = ['appInstalls', 'purchases', 'leads', 'registrationsCompleted'];
const KEYED_VISITS = ['landing_page_view', 'omni_landing_page_view', 'link_click'];

/** What a campaign achieved: the first way of counting that finds something. */
function metaResultCount(row: LooseRecord): number {
  const listed = Object.fromEntries(
    asArray(row.actions)
      .map(fieldsOf)
      .map((action) => [String(action.action_type), action.value]),
  );
  const keyed = fieldsOf(row.actions);
  return (
    firstOf(listed, RESULTS) ||
    numberOf(row.conversions) ||
    firstOf(keyed, RESULTS) ||
    firstOf(fieldsOf(row.funnel), FUNNEL_RESULTS) ||
    firstOf(keyed, KEYED_VISITS)
  );
}

/** Partner replies nest the figures in `metrics` under names of their own. */
const FLATTENED: Readonly<Record<string, readonly string[]>> = {
  actions: ['actions'],
  action_values: ['actionValues', 'action_values'],
  funnel: ['funnel'],
  conversions: ['conversions'],
  spend: ['spend', 'amountSpent', 'amount_spent'],
  impressions: ['impressions'],
  clicks: ['clicks'],
  reach: ['reach'],
  cpc: ['cpc'],
  cpm: ['cpm'],
  ctr: ['ctr'],
  inline_link_clicks: ['inlineLinkClicks', 'inline_link_clicks'],
  outbound_clicks: ['outboundClicks', 'outbound_clicks'],
};

function flattenMetaRow(row: LooseRecord): LooseRecord {
  const metrics = fieldsOf(row.metrics);
  if (Object.keys(metrics).length === 0) return row;
  const flat: LooseRecord = { ...metrics, ...row };
  for (const [member, names] of Object.entries(FLATTENED)) {
    flat[member] = row[member] ?? names.map((name) => metrics[name]).find((value) => value != null);
  }
  return flat;
}

/** Partners name budgets as they are, Meta itself in units of its own; 0 is none. */
function metaBudgets(row: LooseRecord, currency: string) {
  const major =
    numberOf(fieldsOf(row.budget).amount) || numberOf(fieldsOf(row.campaignBudget).amount);
  const units = metaUnitsOf(currency);
  const inMajor = (counted: unknown) =>
    numberOf(counted) > 0 && units ? numberOf(counted) / units : null;
  return {
    defaultBid: major || inMajor(row.daily_budget),
    lifetimeBudget: inMajor(row.lifetime_budget),
  };
}

const META_ENTITY: Readonly<Record<string, { id: readonly string[]; name: readonly string[] }>> = {
  ad: { id: ['ad_id', 'id', 'platformAdId'], name: ['ad_name', 'name'] },
  adset: { id: ['adset_id', 'id', 'platformAdSetId'], name: ['adset_name', 'name', 'adSetName'] },
};
const META_CAMPAIGN = {
  id: ['campaign_id', 'id', 'platformCampaignId'],
  name: ['campaign_name', 'name', 'campaignName'],
};

function mapMetaInsightRow(
  raw: LooseRecord,
  level: string,
  accountCurrency = 'USD',
): AdsPerformanceRow {
  const row = flattenMetaRow(raw);
  const text = (...keys: string[]) => pickString([row], keys);
  const entity = META_ENTITY[level] ?? META_CAMPAIGN;
  const id = pickString([row], entity.id);
  const name = pickString([row], entity.name);
  const isCampaign = level === 'campaign';

  const spend = numberOf(row.spend);
  const impressions = numberOf(row.impressions);
  const taps =
    numberOf(row.inline_link_clicks) || numberOf(row.outbound_clicks) || numberOf(row.clicks);
  const installs = metaResultCount(row);
  const currency = text('account_currency', 'currency') ?? accountCurrency;
  return {
    id: id ?? `${level}-${name ?? 'row'}`,
    name: name ?? id ?? 'Untitled',
    level,
    campaignId: text('campaign_id', 'platformCampaignId') ?? (isCampaign ? (id ?? '') : ''),
    campaignName: text('campaign_name', 'campaignName') ?? (isCampaign ? (name ?? '') : ''),
    adGroupId: text('adset_id', 'platformAdSetId') ?? null,
    adGroupName: text('adset_name', 'adSetName') ?? null,
    adId: text('ad_id', 'platformAdId'),
    adName: text('ad_name'),
    status: text('status', 'platformCampaignStatus') ?? null,
    displayStatus:
      text('effective_status', 'configured_status', 'status', 'platformCampaignStatus') ?? null,
    servingStatus: null,
    ...metaBudgets(row, currency),
    countryOrRegion: null,
    countriesOrRegions: [],
    appName: null,
    appAdamId: null,
    spend,
    revenue: null,
    profit: null,
    roas: numberOf(row.roas) || null,
    installs,
    taps,
    impressions,
    avgCpa: per(spend, installs),
    // Meta's own price is that of all clicks, of which those above are only a part.
    avgCpt: (per(spend, taps) ?? numberOf(row.cpc)) || null,
    avgCpm: numberOf(row.cpm) || per(spend * 1000, impressions) || null,
    // Meta's own rate is a percentage, and counts other clicks than those above.
    ttr: (per(taps, impressions) ?? numberOf(row.ctr) / 100) || null,
    conversionRate: per(installs, taps),
    currency,
    revenueMatched: false,
    sourceRows: 1,
    trend: [],
  };
}

function metaPayload(
  rows: AdsPerformanceRow[],
  totals: AdsTotals,
  level: string,
  window: DayWindow,
): AdsIntelligencePayload {
  return {
    ...window,
    appId: null,
    level,
    currency: rows[0]?.currency ?? 'USD',
    totals,
    rows,
    source: 'cloud',
    cacheAvailable: rows.length > 0,
    warnings: [],
  };
}

export function mapMetaInsightsToAdsPayload(
  reply: unknown,
  level: string,
  window: DayWindow,
): AdsIntelligencePayload {
  const rows = rowsOf(reply).map((row) => mapMetaInsightRow(row, level));
  const counts = countsOf(rows);
  const totals = {
    ...counts,
    revenue: null,
    profit: null,
    roas: null,
    ...ratesOf(counts),
    avgCpm: costPerThousand(counts),
  };
  return metaPayload(rows, totals, level, window);
}

export const EMPTY_META_TOTALS: Readonly<AdsTotals> = {
  spend: 0,
  revenue: null,
  profit: null,
  roas: null,
  installs: 0,
  taps: 0,
  impressions: 0,
  avgCpa: null,
  avgCpt: null,
  ttr: null,
  conversionRate: null,
};

const META_OBJECT_METRIC_KEYS = [
  'metrics',
  'spend',
  'impressions',
  'clicks',
  'inline_link_clicks',
  'outbound_clicks',
  'reach',
  'cpc',
  'cpm',
  'ctr',
  'roas',
  'actions',
  'action_values',
  'cost_per_action_type',
  'conversions',
  'funnel',
];

/** Objects carry lifetime figures, which must not pass for those of the window. */
function stripMetaObjectMetrics(row: LooseRecord): LooseRecord {
  return Object.fromEntries(
    Object.entries(row).filter(([key]) => !META_OBJECT_METRIC_KEYS.includes(key)),
  );
}

/** Objects don't name the currency of their account. */
export function mapMetaObjectsToAdsPayload(
  reply: unknown,
  level: string,
  window: DayWindow,
  currency?: string,
): AdsIntelligencePayload {
  const rows = rowsOf(reply).map((row) =>
    mapMetaInsightRow(stripMetaObjectMetrics(row), level, currency),
  );
  return metaPayload(rows, { ...EMPTY_META_TOTALS }, level, window);
}

/** Figures come from the insights; names, statuses and budgets from the objects. */
export function mergeMetaAdsPayloads(
  insights: AdsIntelligencePayload,
  objects: AdsIntelligencePayload,
): AdsIntelligencePayload {
  if (objects.rows.length === 0) return insights;
  if (insights.rows.length === 0) {
    return {
      ...objects,
      warnings: [
        'No Meta delivery in the selected date range. Campaigns, ad sets and ads are listed without metrics.',
      ],
    };
  }
  const insightsById = new Map(insights.rows.map((row) => [row.id, row]));
  const objectIds = new Set(objects.rows.map((row) => row.id));
  const rows = [
    ...objects.rows.map((object) => mergeMetaRow(object, insightsById.get(object.id))),
    ...insights.rows.filter((row) => !objectIds.has(row.id)),
  ];
  return { ...insights, rows, cacheAvailable: rows.length > 0 };
}

function mergeMetaRow(
  object: AdsPerformanceRow,
  insight: AdsPerformanceRow | undefined,
): AdsPerformanceRow {
  if (!insight) return object;
  const name = object.name || insight.name;
  const isCampaign = object.level === 'campaign' || insight.level === 'campaign';
  return {
    ...object,
    ...insight,
    name,
    campaignName: object.campaignName || insight.campaignName || (isCampaign ? name : ''),
    campaignId: object.campaignId || insight.campaignId,
    adGroupId: object.adGroupId ?? insight.adGroupId,
    adGroupName: object.adGroupName ?? insight.adGroupName,
    adId: object.adId ?? insight.adId,
    adName: object.adName ?? insight.adName,
    status: object.status ?? insight.status,
    displayStatus: object.displayStatus ?? insight.displayStatus,
    defaultBid: object.defaultBid ?? insight.defaultBid,
    lifetimeBudget: object.lifetimeBudget ?? insight.lifetimeBudget ?? null,
    currency: insight.currency || object.currency,
  };
}

// TikTok

/** What a reply may leave out of its rows: of thousands, that is a third. */
const UNKNOWN = {
  campaignId: '',
  campaignName: '',
  adGroupId: null,
  adGroupName: null,
  keywordId: null,
  keyword: null,
  matchType: null,
  status: null,
  displayStatus: null,
  servingStatus: null,
  defaultBid: null,
  countryOrRegion: null,
  appName: null,
  appAdamId: null,
  revenue: null,
  profit: null,
  roas: null,
  avgCpa: null,
  avgCpt: null,
  avgCpm: null,
  ttr: null,
  conversionRate: null,
} satisfies Partial<AdsPerformanceRow>;

export type TikTokPerformance = {
  dateRange: { from: string; to: string };
  currency: string;
  rows: (Omit<AdsPerformanceRow, keyof typeof UNKNOWN> & Partial<AdsPerformanceRow>)[];
  totals: AdsTotals;
  meta?: {
    warnings?: string[];
    /** Of which `rows` may be a part. */
    rawRowCount?: number;
  };
};

export function mapTikTokPerformanceToAdsPayload(
  result: TikTokPerformance,
  level: string,
): AdsIntelligencePayload {
  const rows = result.rows.map((row) => ({ ...UNKNOWN, ...row, trend: [] }));
  return {
    from: result.dateRange.from,
    to: result.dateRange.to,
    appId: null,
    level,
    currency: result.currency,
    totals: result.totals,
    rows,
    source: 'cloud',
    cacheAvailable: rows.length > 0,
    warnings: result.meta?.warnings ?? [],
  };
}

// Several windows or accounts as one

function recomputeAdsRow(row: AdsPerformanceRow): AdsPerformanceRow {
  return { ...row, ...ratesOf(row), ...returnsOf(row.revenue, row.spend) };
}

function returnsOf(revenue: number | null, spend: number) {
  return {
    profit: revenue === null ? null : revenue - spend,
    roas: revenue === null ? null : per(revenue, spend),
  };
}

function countsOf(rows: readonly AdsPerformanceRow[]): AdsCounts {
  const sum = (count: keyof AdsCounts) => rows.reduce((total, row) => total + (row[count] ?? 0), 0);
  return {
    spend: sum('spend'),
    installs: sum('installs'),
    taps: sum('taps'),
    impressions: sum('impressions'),
  };
}

function mergeAdsRows(existing: AdsPerformanceRow, next: AdsPerformanceRow): AdsPerformanceRow {
  const counts = countsOf([existing, next]);
  return recomputeAdsRow({
    ...existing,
    ...counts,
    avgCpm: costPerThousand(counts),
    name: existing.name || next.name,
    campaignName: existing.campaignName || next.campaignName,
    adGroupName: existing.adGroupName ?? next.adGroupName,
    adName: existing.adName ?? next.adName,
    status: existing.status ?? next.status,
    displayStatus: existing.displayStatus ?? next.displayStatus,
    servingStatus: existing.servingStatus ?? next.servingStatus,
    defaultBid: existing.defaultBid ?? next.defaultBid,
    countriesOrRegions: [...new Set([...existing.countriesOrRegions, ...next.countriesOrRegions])],
    revenue: sumOfKnown([existing.revenue, next.revenue]),
    sourceRows: existing.sourceRows + next.sourceRows,
    trend: [...(existing.trend ?? []), ...(next.trend ?? [])],
  });
}

export function totalsForAdsRows(rows: readonly AdsPerformanceRow[]): AdsTotals {
  const counts = countsOf(rows);
  const revenue = sumOfKnown(rows.map((row) => row.revenue));
  return { ...counts, revenue, ...returnsOf(revenue, counts.spend), ...ratesOf(counts) };
}

function emptyPayload(level: string): AdsIntelligencePayload {
  const today = isoDaysAgo(0);
  return {
    from: today,
    to: today,
    appId: null,
    level,
    currency: 'USD',
    totals: totalsForAdsRows([]),
    rows: [],
    source: 'cloud',
    cacheAvailable: false,
    warnings: [],
  };
}

function groupRows(
  rows: readonly AdsPerformanceRow[],
  keyOf: (row: AdsPerformanceRow) => string,
): AdsPerformanceRow[] {
  const groups = new Map<string, AdsPerformanceRow>();
  for (const row of rows) {
    const kept = groups.get(keyOf(row));
    groups.set(keyOf(row), kept ? mergeAdsRows(kept, row) : row);
  }
  return [...groups.values()];
}

/** Payloads of one level for consecutive date windows, in date order. */
export function mergeTikTokAdsPayloads(
  payloads: readonly AdsIntelligencePayload[],
  level: string,
): AdsIntelligencePayload {
  const first = payloads[0];
  const last = payloads.at(-1);
  if (!first || !last) return emptyPayload(level);
  const rows = groupRows(
    payloads.flatMap((payload) => payload.rows).map(recomputeAdsRow),
    (row) => row.id || `${row.campaignId}:${row.name}`,
  ).sort((one, other) => other.spend - one.spend);
  return {
    ...first,
    to: last.to,
    rows,
    totals: totalsForAdsRows(rows),
    cacheAvailable: rows.length > 0,
    warnings: [...new Set(payloads.flatMap((payload) => payload.warnings))],
  };
}

/** The figures in dollars, of which one buys so many of the account's units; budgets stay as they were set. */
export function inDollars(
  payload: AdsIntelligencePayload,
  unitsPerDollar: number | null | undefined,
): AdsIntelligencePayload {
  if (!unitsPerDollar || payload.currency === 'USD') return payload;
  const dollars = <Amount extends number | null | undefined>(amount: Amount) =>
    (amount && amount / unitsPerDollar) as Amount;
  const converted = <Figures extends AdsCounts & AdsRates & { avgCpm?: number | null }>(
    figures: Figures,
  ): Figures => ({
    ...figures,
    spend: dollars(figures.spend),
    avgCpa: dollars(figures.avgCpa),
    avgCpt: dollars(figures.avgCpt),
    avgCpm: dollars(figures.avgCpm),
  });
  return {
    ...payload,
    currency: 'USD',
    totals: converted(payload.totals),
    rows: payload.rows.map((row) => ({
      ...converted(row),
      currency: 'USD',
      budgetCurrency: row.currency,
    })),
  };
}

/**
 * Payloads of one level and window for several ad accounts. Amounts in different currencies have no sum:
 * the totals are those in dollars, where there are any.
 */
export function mergeAccountPayloads(
  payloads: readonly AdsIntelligencePayload[],
): AdsIntelligencePayload {
  const [first] = payloads;
  if (!first) return emptyPayload('campaign');
  if (payloads.length === 1) return first;
  const rows = groupRows(
    payloads.flatMap((payload) => payload.rows),
    (row) => row.id,
  );
  const currency = rows.some((row) => row.currency === 'USD') ? 'USD' : first.currency;
  const counts = countsOf(rows.filter((row) => row.currency === currency));
  const isMixed = rows.some((row) => row.currency !== currency);
  const warning = `The totals are those of the accounts in ${currency} alone.`;
  return {
    ...first,
    currency,
    rows,
    warnings: isMixed ? [...first.warnings, warning] : first.warnings,
    totals: { ...first.totals, ...counts, ...ratesOf(counts), avgCpm: costPerThousand(counts) },
    cacheAvailable: rows.length > 0,
  };
}

const NAMED_ACCOUNTS = 3;

/** Of which accounts the figures are, unless they are those of all: a sum would pass for the whole. */
export function coverageNote(chosen: readonly string[], known: number, what: string): string[] {
  if (chosen.length >= known) return [];
  const names = chosen.length > NAMED_ACCOUNTS ? '' : `: ${chosen.join(', ')}`;
  return [
    `${chosen.length} of ${known} ${what}${names}. Settings › Ads integrations has the others.`,
  ];
}

/** The figures are always those of one advertiser. */
export const tiktokCoverage = (status: TikTokAdsConnectionStatus): string[] =>
  status.connected
    ? coverageNote([status.defaultAdvertiserName ?? ''], status.advertiserCount, 'advertisers')
    : [];

export type ProfitabilityInsight = {
  type: 'scale' | 'wasting_spend' | 'profitable' | 'no_revenue_attribution' | 'needs_more_data';
  title: string;
  detail: string;
  rows: Pick<
    AdsPerformanceRow,
    'id' | 'name' | 'campaignName' | 'spend' | 'revenue' | 'profit' | 'roas' | 'installs'
  >[];
};
