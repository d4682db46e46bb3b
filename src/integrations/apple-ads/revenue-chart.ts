/** Reads RevenueCat's revenue chart: what each segment that stands for a part of Apple Ads earned. */

import { isoDay } from '#common/days.ts';
import { asArray, asRecord, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import { normalizeKey } from './report-rows.ts';

export const usableText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

export const sumUnder = (sums: Map<string, number>, key: string, amount: number): void => {
  sums.set(key, (sums.get(key) ?? 0) + amount);
};

/** The most parts into which a chart splits a project's revenue, the largest. */
export const MOST_SEGMENTS = 200;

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
      // More may still come.
      if (record.incomplete === true) continue;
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
