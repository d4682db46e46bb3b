/** What an advertiser's ads on TikTok cost and brought, one row a campaign, an ad group or an ad. */

import {
  type AdsPerformanceRow,
  type AdsTotals,
  mapTikTokPerformanceToAdsPayload,
  mergeTikTokAdsPayloads,
} from '#common/ads-payloads.ts';
import { addDays, type DayWindow } from '#common/days.ts';
import {
  fieldsOf,
  type LooseRecord,
  pickNullableNumber,
  pickString,
} from '#common/loose-values.ts';
import { per } from '#common/per.ts';
import { lastDaysIn } from '#common/time-zones.ts';
import {
  DIMENSION_BY_LEVEL,
  getTikTokIntegratedReport,
  listTikTokAdGroups,
  listTikTokAds,
  listTikTokCampaigns,
  readAllTikTokPages,
  type TikTokAdsToken,
  type TikTokDataLevel,
} from './marketing-client.ts';

export type TikTokLevel = 'advertiser' | 'campaign' | 'adgroup' | 'ad';

export type TikTokAdsPerformance = {
  level: TikTokLevel;
  dateRange: DayWindow;
  currency: string;
  /** The most expensive first. */
  rows: AdsPerformanceRow[];
  /** Of all rows, whatever the limit left out. */
  totals: AdsTotals;
  meta: {
    source: 'live';
    tiktokReport: 'integrated';
    revenueAttributionAvailable: false;
    warnings: string[];
    /** Before the limit. */
    rawRowCount: number;
  };
};

type TikTokPerformanceOptions = Partial<DayWindow> & {
  token: TikTokAdsToken;
  advertiserId: string;
  level?: TikTokLevel;
  /** So many complete days where the advertiser is, unless `from` and `to` are both given. */
  days?: number;
  timeZone?: string | null;
  /** The advertiser's own. */
  currency?: string | null;
  limit?: number;
};

const DAYS = 14;
const MAX_DAYS = 730;
/** Of one report, when it isn't split by days. */
const REPORT_DAYS = 365;

const METRICS = ['spend', 'impressions', 'clicks', 'conversion', 'real_time_conversion'];

type Level = {
  dataLevel: TikTokDataLevel;
  /** Lists leave out what was deleted since; reports know what it was called. */
  names: readonly string[];
  list?: typeof listTikTokCampaigns;
  /** What its own members begin with. */
  prefix: string;
};

const GROUP_NAMES = ['campaign_id', 'campaign_name', 'adgroup_name'];

const LEVELS: Readonly<Record<TikTokLevel, Level>> = {
  advertiser: { dataLevel: 'AUCTION_ADVERTISER', prefix: 'advertiser', names: [] },
  campaign: {
    ...{ dataLevel: 'AUCTION_CAMPAIGN', prefix: 'campaign', list: listTikTokCampaigns },
    names: ['campaign_name'],
  },
  adgroup: {
    ...{ dataLevel: 'AUCTION_ADGROUP', prefix: 'adgroup', list: listTikTokAdGroups },
    names: GROUP_NAMES,
  },
  ad: {
    ...{ dataLevel: 'AUCTION_AD', prefix: 'ad', list: listTikTokAds },
    names: [...GROUP_NAMES, 'adgroup_id', 'ad_name'],
  },
};

export async function getTikTokAdsPerformance(
  options: TikTokPerformanceOptions,
): Promise<TikTokAdsPerformance> {
  const { token, advertiserId, level = 'campaign', limit } = options;
  const currency = options.currency ?? 'USD';
  const dateRange = resolveWindow(options);
  const { list, prefix } = LEVELS[level];
  const entities = list ? await readAllTikTokPages((page) => list(token, advertiserId, page)) : [];
  const byId = new Map(entities.map((entity) => [String(entity[`${prefix}_id`]), entity]));

  const payloads = [];
  for (const window of reportWindows(dateRange)) {
    const report = await readReport(token, advertiserId, level, window);
    const rows = report.flatMap((row) => rowToPerformance(row, level, currency, byId));
    const whole = { dateRange: window, currency, rows, totals: NO_TOTALS };
    payloads.push(mapTikTokPerformanceToAdsPayload(whole, level));
  }
  const { rows, totals, warnings } = mergeTikTokAdsPayloads(payloads, level);
  return {
    level,
    dateRange,
    currency,
    rows: rows.slice(0, limit),
    totals,
    meta: {
      source: 'live',
      tiktokReport: 'integrated',
      revenueAttributionAvailable: false,
      warnings,
      rawRowCount: rows.length,
    },
  };
}

/** Added up anew when the windows are joined. */
const NO_TOTALS = {} as AdsTotals;

function resolveWindow({ from, to, days = DAYS, timeZone }: TikTokPerformanceOptions): DayWindow {
  if (from && to) return { from, to };
  return lastDaysIn(timeZone, Math.min(Math.max(Math.trunc(days) || DAYS, 1), MAX_DAYS));
}

/** In their order, as long as a report may be. */
export function reportWindows({ from, to }: DayWindow): DayWindow[] {
  const windows: DayWindow[] = [];
  for (let first = from; first <= to; first = addDays(first, REPORT_DAYS)) {
    const last = addDays(first, REPORT_DAYS - 1);
    windows.push({ from: first, to: last < to ? last : to });
  }
  return windows;
}

function readReport(
  token: TikTokAdsToken,
  advertiserId: string,
  level: TikTokLevel,
  { from, to }: DayWindow,
): Promise<LooseRecord[]> {
  const { dataLevel, prefix, names } = LEVELS[level];
  const inAnyState = {
    field_name: `${prefix}_status`,
    filter_type: 'IN',
    filter_value: JSON.stringify(['STATUS_ALL']),
  };
  return readAllTikTokPages((page) =>
    getTikTokIntegratedReport(token, advertiserId, {
      dataLevel,
      // By day a campaign would stand there once a day, and 30 days would be the most.
      dimensions: [DIMENSION_BY_LEVEL[dataLevel]],
      metrics: [...METRICS, ...names],
      // What was deleted since has cost its money all the same.
      filtering: level === 'advertiser' ? undefined : [inAnyState],
      startDate: from,
      endDate: to,
      ...page,
    }),
  );
}

/** Of at most 30 days, all campaigns together. */
export async function readTikTokDailySpend(
  token: TikTokAdsToken,
  advertiserId: string,
  { from, to }: DayWindow,
): Promise<Map<string, number>> {
  const days = await readAllTikTokPages((page) =>
    getTikTokIntegratedReport(token, advertiserId, {
      dataLevel: 'AUCTION_ADVERTISER',
      metrics: ['spend'],
      startDate: from,
      endDate: to,
      ...page,
    }),
  );
  return new Map(
    days.map(({ dimensions, metrics }) => [
      String(fieldsOf(dimensions).stat_time_day).slice(0, 10),
      pickNullableNumber([fieldsOf(metrics)], ['spend']) ?? 0,
    ]),
  );
}

function rowToPerformance(
  row: LooseRecord,
  level: TikTokLevel,
  currency: string,
  entities: ReadonlyMap<string, LooseRecord>,
): AdsPerformanceRow[] {
  const { prefix } = LEVELS[level];
  const dimensions = fieldsOf(row.dimensions);
  const metrics = fieldsOf(row.metrics);
  const id = pickString([dimensions, row], [`${prefix}_id`, 'advertiser_id']);
  if (!id) return [];
  const entity = entities.get(id);
  const text = (...keys: string[]) => pickString([dimensions, row, entity, metrics], keys) ?? null;
  const count = (key: string) => pickNullableNumber([metrics], [key]) ?? 0;
  const name = text(`${prefix}_name`, 'name') ?? id;
  const isCampaign = level === 'campaign';
  return [
    {
      id,
      name,
      level,
      campaignId: isCampaign ? id : (text('campaign_id') ?? ''),
      campaignName: isCampaign ? name : (text('campaign_name', 'campaign_id') ?? ''),
      adGroupId: text('adgroup_id'),
      adGroupName: text('adgroup_name'),
      ...(level === 'ad' && { adId: id, adName: name }),
      status: text('operation_status', 'status'),
      displayStatus: text('secondary_status', 'display_status'),
      servingStatus: null,
      // A budget of 0 is none.
      defaultBid:
        pickNullableNumber([entity], ['bid_price']) ||
        pickNullableNumber([entity], ['budget']) ||
        null,
      countryOrRegion: text('country_code', 'country'),
      countriesOrRegions: [],
      appName: null,
      appAdamId: null,
      spend: count('spend'),
      taps: count('clicks'),
      impressions: count('impressions'),
      installs: count('real_time_conversion') || count('conversion'),
      ...UNKNOWN_RATES,
      avgCpm: per(count('spend') * 1000, count('impressions')),
      currency,
      revenueMatched: false,
      sourceRows: 1,
    },
  ];
}

/** Rates follow from the counts; TikTok's own are percentages. */
const UNKNOWN_RATES = {
  revenue: null,
  profit: null,
  roas: null,
  avgCpa: null,
  avgCpt: null,
  ttr: null,
  conversionRate: null,
};
