/** What the provider knows of keywords: volumes, prices, related searches, and who ranks for them. */

import { inChunks } from '#common/chunks.ts';
import { normalizeDomain } from '#common/domains.ts';
import { asArray, asText, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import type { MonthlySearches, SearchIntent, SeoKeywordMetrics, SeoProject } from '#common/seo.ts';
import { optional } from '#server/optional.ts';
import { assertBudget } from './provider-budget.ts';
import { atProvider, LABS, NoSearchDataError, type SendTask } from './provider-tasks.ts';
import { type Market, saveKeywordMetrics } from './store/keyword-metrics.ts';
import { distinctKeywords } from './store/keywords.ts';

const MAX_KEYWORDS_PER_CALL = 700;

/** Fewer related searches than this aren't worth much without the long tail. */
const MIN_IDEAS_BEFORE_LONG_TAIL = 30;

/** One that the provider doesn't take makes it refuse the whole batch. */
const isTaken = (keyword: string) => keyword.length <= 80 && keyword.split(/\s+/).length <= 10;
const isTakenByAds = (keyword: string) => /^[\p{L}\p{M}\p{N}\s&'’.\-+#/:]+$/u.test(keyword);

/**
 * A record for each keyword, in their order, also where the provider knows nothing of it. Those whose
 * volumes it failed to look up have none: they are asked for again.
 */
export async function fetchKeywordMetrics(
  send: SendTask,
  keywords: readonly string[],
  market: Market,
): Promise<SeoKeywordMetrics[]> {
  const wanted = distinctKeywords(keywords);
  const taken = wanted.filter(isTaken);
  const refreshedAt = new Date().toISOString();
  const found = new Map<string, LabsItem>();
  for (const batch of inChunks(taken, MAX_KEYWORDS_PER_CALL)) {
    const sending = send(`${LABS}/keyword_overview/live`, { keywords: batch }, market);
    const overview = await sending.catch((error: unknown) => {
      // Google Ads may know their volumes all the same.
      if (error instanceof NoSearchDataError) return [];
      throw error;
    });
    for (const item of labsItems(itemsOf(overview))) found.set(item.keyword, item);
  }
  const unknown = taken.filter(
    (keyword) => numberOf(found.get(keyword)?.info.search_volume) === null,
  );
  const ofAds = await fetchAdsVolumes(send, unknown.filter(isTakenByAds), market);
  const answered = wanted.filter((keyword) => !ofAds.failed.has(keyword));
  return answered.map((keyword) => {
    const item = found.get(keyword);
    const ads = ofAds.found.get(keyword);
    return {
      ...metricsOfItem({ keyword, info: {}, difficulty: null, intent: null, ...item }, market),
      searchVolume: numberOf(item?.info.search_volume) ?? numberOf(ads?.search_volume),
      cpc: numberOf(item?.info.cpc) ?? numberOf(ads?.cpc),
      competition: normalizeCompetition(item?.info) ?? normalizeCompetition(ads),
      monthlySearches: normalizeMonthly(item?.info.monthly_searches ?? ads?.monthly_searches),
      refreshedAt,
    };
  });
}

type AdsVolumes = { found: Map<string, LooseRecord>; failed: Set<string> };

/** Beside the main source, whose figures are worth having without it. */
async function fetchAdsVolumes(
  send: SendTask,
  keywords: readonly string[],
  market: Market,
): Promise<AdsVolumes> {
  const found = new Map<string, LooseRecord>();
  const failed = new Set<string>();
  for (const batch of inChunks(keywords, MAX_KEYWORDS_PER_CALL)) {
    const task = { keywords: batch, include_adult_keywords: false };
    const sending = send('/v3/keywords_data/google_ads/search_volume/live', task, market);
    const rows = await optional('the volumes of Google Ads', [], sending, () => {
      for (const keyword of batch) failed.add(keyword);
    });
    for (const row of rows.map(fieldsOf)) {
      const keyword = asText(row.keyword)?.toLowerCase();
      if (keyword) found.set(keyword, row);
    }
  }
  return { found, failed };
}

/** Searches like the seed, the most frequent first. */
async function fetchKeywordIdeas(
  send: SendTask,
  seed: string,
  market: Market,
): Promise<SeoKeywordMetrics[]> {
  const keyword = seed.trim();
  if (!keyword) return [];
  const task = { keyword, include_seed_keyword: true, limit: 200 };
  const relatedTask = {
    ...task,
    depth: 2,
    order_by: ['keyword_data.keyword_info.search_volume,desc'],
  };
  const related = await send(`${LABS}/related_keywords/live`, relatedTask, market);
  const ideas = new Map<string, SeoKeywordMetrics>();
  const collect = (results: unknown[]) => {
    for (const item of labsItems(itemsOf(results))) {
      if (!ideas.has(item.keyword)) ideas.set(item.keyword, metricsOfItem(item, market));
    }
  };
  collect(related);
  if (ideas.size < MIN_IDEAS_BEFORE_LONG_TAIL) {
    const longTailTask = {
      ...task,
      include_serp_info: false,
      order_by: ['keyword_info.search_volume,desc'],
    };
    const sending = send(`${LABS}/keyword_suggestions/live`, longTailTask, market);
    collect(await optional('longer searches with the seed', [], sending));
  }
  return [...ideas.values()].sort(
    (one, other) => (other.searchVolume ?? 0) - (one.searchVolume ?? 0),
  );
}

export type RankedKeyword = {
  keyword: string;
  position: number | null;
  /** When the provider looked. */
  foundAt: string | null;
  searchVolume: number | null;
  difficulty: number | null;
  cpc: number | null;
  intent: SearchIntent | null;
};

/** The searches for which a website stands among the first 30. */
export async function fetchRankedKeywords(
  send: SendTask,
  domain: string,
  market: Market,
  limit = 250,
): Promise<RankedKeyword[]> {
  const task = {
    target: domain,
    limit: Math.min(limit, 1000),
    order_by: ['keyword_data.keyword_info.search_volume,desc'],
    filters: ['ranked_serp_element.serp_item.rank_group', '<=', 30],
  };
  const results = await send(`${LABS}/ranked_keywords/live`, task, market);
  const ranked = labsItems(itemsOf(results)).map(
    ({ keyword, position, foundAt, info, difficulty, intent }) => {
      const figures = { searchVolume: numberOf(info.search_volume), cpc: numberOf(info.cpc) };
      return { keyword, position, foundAt, ...figures, difficulty, intent };
    },
  );
  return eachAtItsBest(ranked);
}

/** A keyword keeps the place in the list at which it came first. */
export function eachAtItsBest<Ranked extends Pick<RankedKeyword, 'keyword' | 'position'>>(
  rows: readonly Ranked[],
): Ranked[] {
  const best = new Map<string, Ranked>();
  for (const row of rows) {
    const kept = best.get(row.keyword);
    if (!kept || isBetterPosition(row.position, kept.position)) best.set(row.keyword, row);
  }
  return [...best.values()];
}

const isBetterPosition = (position: number | null, kept: number | null) =>
  position !== null && (kept === null || position < kept);

type DomainCompetitor = { domain: string; intersections: number; avgPosition: number | null };

/** Websites that rank for the same searches, those with the most in common first. */
export async function fetchDomainCompetitors(
  send: SendTask,
  domain: string,
  market: Market,
  limit: number,
): Promise<DomainCompetitor[]> {
  const task = {
    target: domain,
    limit: Math.min(Math.max(limit, 1), 50),
    exclude_top_domains: true,
    item_types: ['organic'],
    order_by: ['intersections,desc'],
    filters: ['intersections', '>', 10],
  };
  const results = await send(`${LABS}/competitors_domain/live`, task, market);
  const found = new Map<string, DomainCompetitor>();
  for (const item of itemsOf(results)) {
    const name = normalizeDomain(asText(item.domain));
    if (!name || name === domain || found.has(name)) continue;
    const avgPosition = numberOf(item.avg_position);
    found.set(name, {
      domain: name,
      intersections: numberOf(item.intersections) ?? 0,
      avgPosition,
    });
  }
  return [...found.values()];
}

export async function researchKeywords(
  project: SeoProject,
  seed: string,
): Promise<SeoKeywordMetrics[]> {
  assertBudget(project);
  const { result: ideas } = await atProvider(
    project,
    'keyword_metrics',
    (send) => fetchKeywordIdeas(send, seed, project),
    (found) => found.length,
  );
  saveKeywordMetrics(ideas);
  return ideas;
}

// Reading the answers

type LabsItem = {
  keyword: string;
  info: LooseRecord;
  difficulty: number | null;
  intent: SearchIntent | null;
  position: number | null;
  foundAt: string | null;
  /** The result with which a website ranks for it. */
  result: LooseRecord;
};

export const numberOf = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;

/** The provider writes "2019-11-15 12:57:46 +00:00". */
export function timeOf(value: unknown): string | null {
  const written = trimmedText(value);
  if (!written) return null;
  const parts = /^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d:\d\d)\s*(?:(Z)|([+-]\d\d):?(\d\d))?$/.exec(
    written,
  );
  const [, day, time, , hours, minutes] = parts ?? [];
  const zone = hours ? `${hours}:${minutes}` : 'Z';
  const moment = Date.parse(parts ? `${day}T${time}${zone}` : written);
  return Number.isNaN(moment) ? null : new Date(moment).toISOString();
}

/** Most endpoints put their items below the first result. */
export const itemsOf = (results: readonly unknown[]): LooseRecord[] =>
  asArray(fieldsOf(results[0]).items).map(fieldsOf);

/** The facts of a keyword lie at the top of an item or one level below. */
export function labsItems(items: readonly LooseRecord[]): LabsItem[] {
  return items.flatMap((item) => {
    const nested = fieldsOf(item.keyword_data);
    const keyword = (asText(nested.keyword) ?? asText(item.keyword))?.toLowerCase();
    if (!keyword) return [];
    const part = (name: string) => fieldsOf(nested[name] ?? item[name]);
    const result = fieldsOf(fieldsOf(item.ranked_serp_element).serp_item);
    return [
      {
        keyword,
        info: part('keyword_info'),
        difficulty: numberOf(part('keyword_properties').keyword_difficulty),
        intent: parseIntent(part('search_intent_info').main_intent),
        position: numberOf(result.rank_group) ?? numberOf(result.rank_absolute),
        foundAt: timeOf(part('serp_info').last_updated_time),
        result,
      },
    ];
  });
}

/** Under the language that was asked for, so that the project finds its figures again. */
function metricsOfItem(
  { keyword, info, difficulty, intent }: Omit<LabsItem, 'position' | 'foundAt' | 'result'>,
  { country, languageCode }: Market,
): SeoKeywordMetrics {
  return {
    keyword,
    country,
    languageCode,
    searchVolume: numberOf(info.search_volume),
    cpc: numberOf(info.cpc),
    competition: normalizeCompetition(info),
    difficulty,
    searchIntent: intent,
    monthlySearches: normalizeMonthly(info.monthly_searches),
    provider: 'dataforseo',
    refreshedAt: new Date().toISOString(),
  };
}

/** A share, though some endpoints give it in per cent. */
function normalizeCompetition(info: LooseRecord | undefined): number | null {
  const share = numberOf(info?.competition);
  if (share !== null) return share > 1 ? share / 100 : share;
  const index = numberOf(info?.competition_index);
  return index === null ? null : index / 100;
}

function normalizeMonthly(months: unknown): MonthlySearches[] {
  return asArray(months).flatMap((month) => {
    const { year, month: number, search_volume: searches } = fieldsOf(month);
    const [ofYear, ofMonth, searchVolume] = [year, number, searches].map(numberOf);
    return ofYear && ofMonth
      ? [{ year: ofYear, month: ofMonth, searchVolume: searchVolume ?? 0 }]
      : [];
  });
}

const INTENTS: readonly SearchIntent[] = [
  'informational',
  'navigational',
  'commercial',
  'transactional',
];

const parseIntent = (value: unknown): SearchIntent | null =>
  INTENTS.find((intent) => intent === asText(value)?.toLowerCase()) ?? null;
