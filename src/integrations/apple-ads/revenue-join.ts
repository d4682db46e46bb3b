/** Joins Apple Ads rows with the subscription revenue that RevenueCat attributes to Apple Ads. */

import type { AdsPerformanceRow, AdsTotals, ProfitabilityInsight } from '#common/ads-payloads.ts';
import { isoDay } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { asArray, asRecord, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import { per } from '#common/per.ts';
import {
  type AppleAdsMetricRow,
  countryCodes,
  isRunning,
  type MetricLevel,
  normalizeKey,
} from './report-rows.ts';

/** Amounts by the normalised id or name of what they belong to. */
export type RevenueMap = ReadonlyMap<string, number>;

const usableText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

const sumUnder = (sums: Map<string, number>, key: string, amount: number): void => {
  sums.set(key, (sums.get(key) ?? 0) + amount);
};

// Which segment of the revenue chart carries the attribution

const ATTRIBUTION_SEGMENTS: Readonly<
  Record<string, { ids: readonly string[]; names: readonly string[] }>
> = {
  campaign: {
    ids: [
      'attribution_campaign',
      'apple_search_ads_campaign',
      'apple_ads_campaign',
      'search_ads_campaign',
    ],
    names: [
      'attribution_campaign',
      'attribution campaign',
      'apple search ads campaign',
      'apple ads campaign',
    ],
  },
  adgroup: {
    ids: [
      'attribution_ad_group',
      'apple_search_ads_group',
      'apple_search_ads_ad_group',
      'apple_ads_group',
      'apple_ads_ad_group',
      'search_ads_group',
      'search_ads_ad_group',
    ],
    names: [
      'attribution_ad_group',
      'attribution ad group',
      'apple search ads group',
      'apple search ads ad group',
      'apple ads group',
      'apple ads ad group',
    ],
  },
  keyword: {
    ids: [
      'attribution_keyword',
      'apple_search_ads_keyword',
      'apple_ads_keyword',
      'search_ads_keyword',
    ],
    names: [
      'attribution_keyword',
      'attribution keyword',
      'apple search ads keyword',
      'apple ads keyword',
    ],
  },
};

type Segment = { id: string; name: string };

function segmentsOf(chart: unknown): Segment[] {
  return asArray(asRecord(chart)?.segments).map((value) => {
    const segment = asRecord(value);
    return { id: usableText(segment?.id), name: usableText(segment?.display_name) };
  });
}

/** `options` are those of the revenue chart, or null when they could not be read. */
export function resolveRevenueSegmentId(options: unknown, level: string): string | null {
  const known = Object.hasOwn(ATTRIBUTION_SEGMENTS, level)
    ? ATTRIBUTION_SEGMENTS[level]
    : undefined;
  if (!known) return null;
  if (!options) return known.ids[0] ?? null;
  const segments = segmentsOf(options).map(({ id, name }) => ({
    id,
    texts: [normalizeKey(id), normalizeKey(name)],
  }));
  const exact = known.ids
    .map((id) => segments.find((segment) => segment.texts.includes(id)))
    .find(Boolean);
  const similar = segments.find(({ texts }) =>
    known.names.some((name) => texts.some((text) => text.includes(name))),
  );
  return (exact ?? similar)?.id || null;
}

/** Rows of whole projects lie in the same table as those of Apple Ads segments. */
export function isProfitabilityAttributionRevenueSegment(segmentId: string): boolean {
  const id = segmentId.trim().toLowerCase();
  return id !== '' && id !== 'total' && !id.endsWith(':revenue');
}

// Reading a chart

const AMOUNT_KEYS = ['value', 'total', 'revenue', 'amount', 'gross_revenue', 'proceeds'];
const NAME_KEYS = [
  'segment_id',
  'segmentId',
  'segment',
  'display_name',
  'displayName',
  'name',
  'id',
];

const isPlain = (value: unknown): boolean => typeof value !== 'object';

const isSecondaryMeasure = (record: LooseRecord): boolean =>
  typeof record.measure === 'number' && record.measure !== 0;

function segmentIndexOf(record: LooseRecord, segmentCount: number): number | null {
  const index = [record.segment, record.segment_index, record.segmentIndex].find(
    (value) => typeof value === 'number',
  );
  return typeof index === 'number' && Number.isInteger(index) && index >= 0 && index < segmentCount
    ? index
    : null;
}

function primaryMeasure(chart: LooseRecord): string {
  const measure = asRecord(asArray(chart.measures)[0]);
  return usableText(measure?.display_name) || usableText(measure?.id) || 'Revenue';
}

/** What each segment earned in all, found under its id and under its name. */
export function extractRevenueBySegment(raw: unknown): Map<string, number> {
  const chart = asRecord(raw);
  if (!chart) return new Map();
  for (const member of ['summary', 'measures', 'values']) {
    const revenue = revenueIn(chart[member], chart);
    if (revenue.size > 0) return revenue;
  }
  return new Map();
}

function revenueIn(start: unknown, chart: LooseRecord): Map<string, number> {
  const revenue = new Map<string, number>();
  const segments = segmentsOf(chart).map(({ id, name }) => [
    ...new Set([id, name].map(normalizeKey).filter(Boolean)),
  ]);
  const aliasesOf = new Map(segments.flatMap((aliases) => aliases.map((key) => [key, aliases])));
  const measureName = primaryMeasure(chart);

  const add = (aliases: readonly string[] | undefined, value: unknown) => {
    const amount = parseNumber(value);
    if (amount === null) return;
    for (const alias of aliases ?? []) sumUnder(revenue, alias, amount);
  };
  const addByName = (name: string, value: unknown) => {
    const key = normalizeKey(name);
    if (key) add(aliasesOf.get(key) ?? [key], value);
  };

  const measureValue = (record: LooseRecord): unknown => {
    if (record[measureName] !== undefined) return record[measureName];
    for (const name of [measureName, 'Revenue'].map(normalizeKey)) {
      const member = Object.keys(record).find((key) => normalizeKey(key) === name);
      if (member !== undefined) return record[member];
    }
    return undefined;
  };

  const walkList = (list: unknown[]) => {
    const isValueRow =
      segments.length > 0 && list.every((value) => isPlain(value) && parseNumber(value) !== null);
    const isPeriodRow = list.length === segments.length + 1 && list.every(isPlain);
    if (isPeriodRow || (isValueRow && list.length === segments.length)) {
      const amounts = isPeriodRow ? list.slice(1) : list;
      for (const [index, amount] of amounts.entries()) add(segments[index], amount);
      return;
    }
    const name = list.find((value) => typeof value === 'string');
    const amount = list.find((value) => isPlain(value) && parseNumber(value) !== null);
    if (typeof name === 'string' && amount !== undefined) addByName(name, amount);
    for (const value of list) walk(value);
  };

  const walkRecord = (record: LooseRecord) => {
    if (isSecondaryMeasure(record)) return;
    const amount = AMOUNT_KEYS.map((key) => record[key]).find(
      (value) => !asRecord(value) && parseNumber(value) !== null,
    );
    const index = segmentIndexOf(record, segments.length);
    if (index !== null) {
      add(segments[index], amount);
      return;
    }
    const name = NAME_KEYS.map((key) => record[key]).find(
      (value) => typeof value === 'string' && value.trim(),
    );
    if (typeof name === 'string' && parseNumber(amount)) addByName(name, amount);
    for (const [key, value] of Object.entries(record)) {
      const aliases = aliasesOf.get(normalizeKey(key));
      // Averages lie beside the totals.
      if (!aliases && normalizeKey(key) === 'average') continue;
      const nested = asRecord(value);
      if (aliases) add(aliases, nested ? measureValue(nested) : value);
      if (!aliases || !nested) walk(value);
    }
  };

  const walk = (value: unknown): void => {
    const record = asRecord(value);
    if (record) walkRecord(record);
    else if (Array.isArray(value)) walkList(value);
  };

  walk(start);
  return revenue;
}

export type RevenueDay = {
  metric_date: string;
  segment_id: string;
  segment_name: string;
  revenue: number;
  currency: string;
};

/** A period is a text, or the seconds or milliseconds since 1970. */
function periodDay(period: unknown): string | null {
  if (typeof period === 'string') return period.slice(0, 10) || null;
  if (typeof period !== 'number' || !Number.isFinite(period)) return null;
  return isoDay(period < 1e12 ? period * 1000 : period);
}

export function extractRevenueDailyBySegment(raw: unknown, currency = 'USD'): RevenueDay[] {
  const chart = asRecord(raw);
  if (!chart) return [];
  const segments = segmentsOf(chart);
  const total = { id: 'total', name: 'total' };
  const chartCurrency = usableText(chart.yaxis_currency) || currency;
  const rows: RevenueDay[] = [];
  const add = (day: string, segment: Segment | undefined, value: unknown) => {
    const revenue = parseNumber(value);
    const id = segment?.id || segment?.name;
    if (!segment || !id || revenue === null) return;
    const name = segment.name || id;
    rows.push({
      metric_date: day,
      segment_id: id,
      segment_name: name,
      revenue,
      currency: chartCurrency,
    });
  };
  for (const entry of asArray(chart.values)) {
    const record = asRecord(entry);
    if (record) {
      const day = periodDay(record.cohort ?? record.date ?? record.timestamp);
      if (!day || isSecondaryMeasure(record)) continue;
      const index = segmentIndexOf(record, segments.length);
      if (index !== null) add(day, segments[index], record.value);
      else if (segments.length === 0) add(day, total, record.value);
    } else if (Array.isArray(entry) && entry.length >= 2) {
      const day = periodDay(entry[0]);
      if (!day) continue;
      if (segments.length === 0) add(day, total, entry[1]);
      for (const [index, segment] of segments.entries()) add(day, segment, entry[index + 1]);
    }
  }
  return rows;
}

// What the log may know of a chart that gave no revenue: its shape, none of its contents

export function describeRcChartShape(raw: unknown): LooseRecord {
  const chart = asRecord(raw) ?? {};
  const segments = asArray(chart.segments);
  const values = asArray(chart.values);
  return {
    segmentCount: segments.length,
    segmentKeys: Object.keys(asRecord(segments[0]) ?? {}),
    segmentsWithId: segments.filter((segment) => {
      const id = asRecord(segment)?.id;
      return typeof id === 'string' && id !== '';
    }).length,
    valuesCount: values.length,
    firstValueShape: shapeOf(values[0]),
    summaryShape: shapeOf(chart.summary),
    summaryKeys: Object.keys(asRecord(chart.summary) ?? {}).slice(0, 10),
    measuresCount: asArray(chart.measures).length,
    summarySkeleton: redactedSkeleton(chart.summary),
    measuresSkeleton: redactedSkeleton(chart.measures),
  };
}

function shapeOf(value: unknown): string {
  if (Array.isArray(value)) return `array(${value.length})`;
  const record = asRecord(value);
  if (record) return `object{${Object.keys(record).join(',')}}`;
  return value === null ? 'null' : typeof value;
}

function redactedSkeleton(value: unknown, depth = 0): unknown {
  if (depth > 5) return '…';
  if (typeof value === 'number') return '#';
  if (typeof value === 'string') return 's';
  if (typeof value === 'boolean') return value;
  if (Array.isArray(value)) {
    const items = value.slice(0, 2).map((item) => redactedSkeleton(item, depth + 1));
    return { len: value.length, items };
  }
  const record = asRecord(value);
  if (!record) return null;
  const members = Object.entries(record);
  const skeleton: LooseRecord = {};
  for (const [key, member] of members.slice(0, 8)) {
    skeleton[key] = redactedSkeleton(member, depth + 1);
  }
  if (members.length > 8) skeleton['…'] = `${members.length - 8} more keys`;
  return skeleton;
}

// Matching rows with segments

const LOOKUP_MEMBERS: Readonly<Record<string, readonly (keyof AppleAdsMetricRow)[]>> = {
  keyword: ['keyword', 'keywordId', 'id', 'name'],
  search_term: ['keyword', 'keywordId', 'id', 'name'],
  campaign: ['campaignId', 'campaignName', 'id', 'name'],
  adgroup: ['adGroupId', 'adGroupName', 'id', 'name'],
  country: ['countryOrRegion', 'id', 'name'],
};

export function revenueLookupCandidates(row: AppleAdsMetricRow): string[] {
  const members = LOOKUP_MEMBERS[row.level] ?? ['name', 'id'];
  const texts = [
    ...members.map((member) => usableText(row[member])),
    ...(row.level === 'country' ? (row.countriesOrRegions ?? []) : []),
    ...row.revenueCandidates,
  ];
  return [...new Set(texts.map(normalizeKey).filter(Boolean))];
}

type Allocation = { revenue: number | null; matched: boolean };

/** Rows that match the same segment share its revenue by their installs, else by their spend. */
export function allocateRevenue(
  rows: readonly AppleAdsMetricRow[],
  revenue: RevenueMap,
): Allocation[] {
  if (revenue.size === 0) return rows.map(() => ({ revenue: null, matched: false }));
  const keys = rows.map((row) => revenueLookupCandidates(row).find((key) => revenue.has(key)));
  const groups = new Map<string, { installs: number; spend: number; rows: number }>();
  for (const [index, row] of rows.entries()) {
    const key = keys[index];
    if (key === undefined) continue;
    const group = groups.get(key) ?? { installs: 0, spend: 0, rows: 0 };
    group.installs += atLeastZero(row.installs);
    group.spend += atLeastZero(row.spend);
    group.rows += 1;
    groups.set(key, group);
  }
  return rows.map((row, index) => {
    const key = keys[index];
    const group = key === undefined ? undefined : groups.get(key);
    if (key === undefined || !group) return { revenue: 0, matched: false };
    let share = 1 / group.rows;
    if (group.installs > 0) share = atLeastZero(row.installs) / group.installs;
    else if (group.spend > 0) share = atLeastZero(row.spend) / group.spend;
    return { revenue: (revenue.get(key) ?? 0) * share, matched: true };
  });
}

const atLeastZero = (value: number): number => Math.max(value || 0, 0);

/** The nudge rounds 10.005 up, whose binary number lies just below it. */
const round = (value: number, digits: number): number => {
  const scale = 10 ** digits;
  return Math.round(value * scale * (1 + Number.EPSILON)) / scale;
};
const roundKnown = (value: number | null, digits: number): number | null =>
  value === null ? null : round(value, digits);

/**
 * The rows with their revenue, profit and ROAS. Revenue in another currency than a row's spend is shown,
 * but never set off against it.
 */
export function joinProfitabilityRows(
  rows: readonly AppleAdsMetricRow[],
  revenue: RevenueMap,
  revenueCurrency?: string,
): AdsPerformanceRow[] {
  const allocations = allocateRevenue(rows, revenue);
  return rows.map(({ revenueCandidates: _, ...row }, index) => {
    const allocated = allocations[index]?.revenue ?? null;
    const isComparable = !revenueCurrency || revenueCurrency === row.currency;
    const comparable = isComparable ? allocated : null;
    return {
      ...row,
      campaignName: row.campaignName ?? '',
      adGroupId: row.adGroupId ?? null,
      adGroupName: row.adGroupName ?? null,
      countriesOrRegions: row.countriesOrRegions ?? [],
      spend: round(row.spend || 0, 2),
      revenue: roundKnown(allocated, 2),
      profit: roundKnown(comparable === null ? null : comparable - row.spend, 2),
      roas: roundKnown(comparable === null ? null : per(comparable, row.spend), 4),
      avgCpa: roundKnown(row.avgCpa, 2),
      avgCpt: roundKnown(row.avgCpt, 2),
      avgCpm: roundKnown(row.avgCpm, 2),
      ttr: roundKnown(row.ttr, 4),
      conversionRate: roundKnown(row.conversionRate, 4),
      conversionRateTapThrough: roundKnown(row.conversionRateTapThrough, 4),
      revenueMatched: allocations[index]?.matched ?? false,
    };
  });
}

// Revenue by country

type Weights = ReadonlyMap<string, number>;

type Attributed = Pick<AdsPerformanceRow, 'revenue' | 'countryOrRegion' | 'countriesOrRegions'>;

/** RevenueCat knows no countries of ads: a keyword's revenue goes to those that its campaign targets. */
export function aggregateRevenueByCountryFromKeywordRows(
  rows: readonly Attributed[],
  weights?: Weights,
): Map<string, number> {
  const revenue = new Map<string, number>();
  for (const row of rows) {
    if (!row.revenue) continue;
    const own = countryCodes(row.countryOrRegion ? [row.countryOrRegion] : []);
    const targets = targetCountries(row);
    const codes = targets.length > 0 ? targets : own;
    const weighed = codes.map((code) => atLeastZero(weights?.get(code) ?? 0));
    const sum = sumOf(weighed);
    for (const [index, code] of codes.entries()) {
      const share = sum > 0 ? (weighed[index] ?? 0) / sum : 1 / codes.length;
      if (share > 0) sumUnder(revenue, code, row.revenue * share);
    }
  }
  return revenue;
}

const targetCountries = (row: Attributed): string[] => countryCodes(row.countriesOrRegions);

export function hasMultiCountryAttributedRevenue(rows: readonly Attributed[]): boolean {
  return rows.some((row) => Boolean(row.revenue) && targetCountries(row).length > 1);
}

export function revenueMapToSegmentLookup(amounts: RevenueMap): Map<string, number> {
  const lookup = new Map<string, number>();
  for (const [key, amount] of amounts) sumUnder(lookup, normalizeKey(key), amount);
  return lookup;
}

// Currency, totals, insights

/** The currency in which most was spent. */
export function reportCurrencyFor(
  rows: readonly { currency: string; spend: number }[],
  fallback: string,
): string {
  const spend = new Map<string, number>();
  for (const row of rows) if (row.currency) sumUnder(spend, row.currency, row.spend || 0);
  let currency = fallback;
  let most = Number.NEGATIVE_INFINITY;
  for (const [candidate, sum] of spend) {
    if (sum > most) [currency, most] = [candidate, sum];
  }
  return currency;
}

export function totalsFor(rows: readonly AdsPerformanceRow[]): Required<AdsTotals> {
  const sum = (read: (row: AdsPerformanceRow) => number | null | undefined): number =>
    rows.reduce((total, row) => total + (read(row) || 0), 0);
  const spend = round(
    sum((row) => row.spend),
    2,
  );
  const revenue = rows.every((row) => row.revenue !== null)
    ? round(
        sum((row) => row.revenue),
        2,
      )
    : null;
  // A row whose revenue is in another currency than its spend has no profit.
  const comparable = rows.every((row) => row.profit !== null) ? revenue : null;
  const installs = sum((row) => row.installs);
  const taps = sum((row) => row.taps);
  const impressions = sum((row) => row.impressions);
  const installsTapThrough = sum((row) => row.installsTapThrough);
  return {
    spend,
    revenue,
    profit: comparable === null ? null : round(comparable - spend, 2),
    roas: comparable === null ? null : roundKnown(per(comparable, spend), 4),
    installs,
    taps,
    impressions,
    avgCpa: roundKnown(per(spend, installs), 2),
    avgCpt: roundKnown(per(spend, taps), 2),
    avgCpm: roundKnown(per(spend * 1000, impressions), 2),
    ttr: roundKnown(per(taps, impressions), 4),
    conversionRate: roundKnown(per(installs, taps), 4),
    conversionRateTapThrough:
      installsTapThrough > 0 ? roundKnown(per(installsTapThrough, taps), 4) : null,
    installsTapThrough,
    installsViewThrough: sum((row) => row.installsViewThrough),
    newDownloadsTotal: sum((row) => row.newDownloadsTotal),
    redownloadsTotal: sum((row) => row.redownloadsTotal),
    preOrdersTotal: sum((row) => row.preOrdersTotal),
  };
}

export function buildProfitabilityInsights(
  rows: readonly AdsPerformanceRow[],
  minSpend: number,
): ProfitabilityInsight[] {
  const most = (read: (row: AdsPerformanceRow) => number | null, among = material) =>
    among.toSorted((one, other) => (read(other) ?? 0) - (read(one) ?? 0));
  const material = rows.filter((row) => row.spend >= minSpend);
  // There is nothing to raise or to stop about the others.
  const running = material.filter(isRunning);
  const groups: ProfitabilityInsight[] = [
    {
      type: 'scale',
      title: 'Scale candidates',
      detail: `Rows with ROAS >= 1.5 and at least ${minSpend} spend.`,
      rows: most((row) => row.roas, running).filter(
        (row) => (row.roas ?? 0) >= 1.5 && row.installs > 0,
      ),
    },
    {
      type: 'wasting_spend',
      title: 'Wasting spend',
      detail: `Rows spending at least ${minSpend} with weak ROAS or zero installs.`,
      rows: most((row) => row.spend, running).filter(
        (row) =>
          row.revenue !== null &&
          row.profit !== null &&
          ((row.roas ?? 0) < 0.7 || row.installs === 0),
      ),
    },
    {
      type: 'profitable',
      title: 'Most profitable',
      detail: 'Highest absolute profit after subtracting Apple Ads spend from RevenueCat revenue.',
      rows: most((row) => row.profit).filter((row) => (row.profit ?? 0) > 0),
    },
    {
      type: 'no_revenue_attribution',
      title: 'Revenue attribution unavailable',
      detail: 'RevenueCat did not expose a matching Apple Search Ads segment for these rows.',
      rows: rows.filter((row) => row.revenue === null),
    },
  ];
  const found = groups.filter((group) => group.rows.length > 0);
  if (found.length === 0) {
    found.push({
      type: 'needs_more_data',
      title: 'Needs more data',
      detail: 'No strong winners or losers crossed the current spend threshold.',
      rows: most((row) => row.spend, [...rows]),
    });
  }
  return found.map((group) => ({
    ...group,
    rows: group.rows
      .slice(0, 5)
      .map(({ id, name, campaignName, spend, revenue, profit, roas, installs }) => ({
        id,
        name,
        campaignName,
        spend,
        revenue,
        profit,
        roas,
        installs,
      })),
  }));
}

/** From which of Apple's reports the figures of a level come. */
export const APPLE_REPORTS = {
  campaign: 'campaigns',
  adgroup: 'keywords',
  keyword: 'keywords',
  search_term: 'searchterms',
  country: 'countries',
} as const;

/** The answer to how profitable Apple Ads are at one level, from live reports or from the local store. */
export type AppleAdsProfitabilityResult = {
  level: MetricLevel;
  dateRange: { from: string; to: string };
  currency: string;
  campaigns: { id: string; name: string }[];
  /** Highest spend first. */
  rows: AdsPerformanceRow[];
  totals: AdsTotals;
  insights?: ProfitabilityInsight[];
  meta: {
    source: 'live';
    appleReport: (typeof APPLE_REPORTS)[MetricLevel];
    revenueSource: 'revenuecat_charts' | null;
    revenueSegmentId: string | null;
    revenueAttributionAvailable: boolean;
    warnings: string[];
  };
};
