/** Search terms under which an app could be found: those that its store suggests, and those it nearly ranks for. */

import { trimmedText } from '#common/loose-values.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { type RankedKeyword, rankedKeywords } from '#integrations/keywords/app-store-keywords.ts';
import { extractBrandName } from '#integrations/keywords/keyword-field.ts';
import {
  computeOpportunityScore,
  getKeywordMetricsBatch,
} from '#integrations/keywords/keyword-metrics.ts';
import * as appStore from '#integrations/store-data/app-store.ts';
import * as googlePlay from '#integrations/store-data/google-play.ts';
import { optional } from '#server/optional.ts';
import { awaitsKeywords, keptUntilKeywordsCome } from './aso-audit.ts';

export type KeywordOpportunity = {
  keyword: string;
  volumeScore: number;
  difficulty: number | null;
  opportunityScore: number;
  currentRank: number | null;
  competitorRank: null;
  source: 'suggestion' | 'improvable-rank';
  /** The app's own name, or that of a well-known one. */
  isBrandTerm?: true;
};

export type KeywordOpportunityReport = {
  appId: string;
  country: string;
  opportunities: KeywordOpportunity[];
  summary: Record<'totalOpportunities' | 'highPriority' | 'mediumPriority' | 'lowPriority', number>;
  keywordDiscoveryPending?: true;
};

/** There the category's English name is searched for. */
const ENGLISH_STOREFRONTS = new Set(['us', 'gb', 'au', 'nz', 'ie']);

const MAX_TITLE_SEEDS = 5;
const MAX_CANDIDATES = 20;
const MAX_OPPORTUNITIES = 30;
const CHART_LENGTH = 20;
const MIN_OWN_BRAND_CHARS = 3;
const MIN_BRAND_CHARS = 4;

/** Null for an app that the store doesn't have. */
export const findOpportunities = (
  appId: string,
  country = 'us',
  platform: StorePlatform = 'apple',
  lang = 'en',
): Promise<KeywordOpportunityReport | null> =>
  keptUntilKeywordsCome(`aso-opps:${platform}:${appId}:${country}`, () =>
    platform === 'google'
      ? computeGoogleOpportunities(appId, country, lang)
      : computeOpportunities(appId, country),
  );

type Searched = {
  platform: StorePlatform;
  title: string;
  seeds: readonly string[];
  suggest: (seed: string) => Promise<readonly { term: string }[]>;
  /** The best-known apps of its category. */
  topApps: () => Promise<readonly { title: string }[]>;
};

async function computeOpportunities(
  appId: string,
  country: string,
): Promise<KeywordOpportunityReport | null> {
  const record = await appStore.getOrFetchApp(appId, country);
  if (!record) return null;
  const { trackName, primaryGenreName, primaryGenreId } = record.metadata;
  const title = trimmedText(trackName) ?? record.title;
  const category = trimmedText(primaryGenreName)?.toLowerCase();
  const isEnglish = ENGLISH_STOREFRONTS.has(country.toLowerCase());
  return opportunitiesOf(appId, country, {
    platform: 'apple',
    title,
    seeds: [...tokenizeSearchSeeds(title), ...(category && isEnglish ? [category] : [])],
    suggest: (seed) => appStore.getKeywordSuggestions(seed, country),
    topApps: async () => {
      if (!primaryGenreId) return [];
      const genre = String(primaryGenreId);
      return (await appStore.getTopAppsInCategory(genre, country, 'top-free', CHART_LENGTH)).apps;
    },
  });
}

async function computeGoogleOpportunities(
  appId: string,
  country: string,
  lang: string,
): Promise<KeywordOpportunityReport | null> {
  const record = await googlePlay.getOrFetchApp(appId, country, lang);
  if (!record) return null;
  const { title, metadata } = record;
  const genre = trimmedText(metadata.genre)?.toLowerCase();
  const genreId = trimmedText(metadata.genreId);
  const { getKeywordSuggestions, getTopAppsInCategory } = googlePlay;
  return opportunitiesOf(appId, country, {
    platform: 'google',
    title,
    seeds: [...tokenizeSearchSeeds(title), ...(genre ? [genre] : [])],
    suggest: (seed) =>
      optional('search suggestions', [], getKeywordSuggestions(seed, country, lang)),
    topApps: async () => {
      if (!genreId) return [];
      const chart = await getTopAppsInCategory(genreId, country, 'top-free', CHART_LENGTH, lang);
      return chart.apps;
    },
  });
}

export const tokenizeSearchSeeds = (text: string): string[] =>
  text
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}]+/u)
    .filter((word) => word.length >= 3)
    .slice(0, MAX_TITLE_SEEDS);

async function opportunitiesOf(
  appId: string,
  country: string,
  { platform, title, seeds, suggest, topApps }: Searched,
): Promise<KeywordOpportunityReport> {
  const ranked = await rankedKeywords({ platform, appId, country }, { includeWeak: true });
  const isPending = ranked.length === 0 && (await awaitsKeywords(platform, appId, country));
  const known = new Set(ranked.map(({ keyword }) => keyword));
  const suggested = (await Promise.all(seeds.map(suggest))).flat().map(({ term }) => term);
  const candidates = [...new Set(suggested)]
    .filter((term) => !known.has(term) && term.length >= 3 && term.length <= 40)
    .slice(0, MAX_CANDIDATES);
  const [metrics, charted] = await Promise.all([
    getKeywordMetricsBatch(candidates, country, platform),
    optional('the top apps of the category', [], topApps()),
  ]);
  const fresh = candidates.flatMap((keyword): KeywordOpportunity[] => {
    const measured = metrics.get(keyword.trim().toLowerCase());
    if (!measured) return [];
    const { volumeScore, difficulty } = measured;
    const opportunityScore = computeOpportunityScore(volumeScore, difficulty, null);
    if (opportunityScore <= 5) return [];
    const source = 'suggestion';
    const ranks = { currentRank: null, competitorRank: null };
    return [{ keyword, volumeScore, difficulty, opportunityScore, ...ranks, source }];
  });
  const brands = brandNames(title, charted);
  const opportunities = [...fresh, ...(platform === 'apple' ? improvable(ranked) : [])]
    .map((one) => (isBrandTerm(one.keyword, brands) ? { ...one, isBrandTerm: true as const } : one))
    .sort((one, other) => other.opportunityScore - one.opportunityScore)
    .slice(0, MAX_OPPORTUNITIES);
  const countFrom = (from: number, below = Number.POSITIVE_INFINITY) =>
    opportunities.filter(({ opportunityScore: score }) => score >= from && score < below).length;
  return {
    appId,
    country,
    opportunities,
    summary: {
      totalOpportunities: opportunities.length,
      highPriority: countFrom(50),
      mediumPriority: countFrom(25, 50),
      lowPriority: countFrom(0, 25),
    },
    ...(isPending && { keywordDiscoveryPending: true }),
  };
}

/** Terms for which a better place would bring much. */
const improvable = (ranked: readonly RankedKeyword[]): KeywordOpportunity[] =>
  ranked.flatMap(({ keyword, rank, volumeScore, difficulty, opportunity }) =>
    opportunity === null || opportunity < 30 || rank <= 10
      ? []
      : {
          keyword,
          volumeScore: volumeScore ?? 0,
          difficulty,
          opportunityScore: opportunity,
          currentRank: rank,
          competitorRank: null,
          source: 'improvable-rank',
        },
  );

function brandNames(title: string, charted: readonly { title: string }[]): string[] {
  const own = extractBrandName(title).toLowerCase();
  const others = charted.map((app) => extractBrandName(app.title).toLowerCase());
  return [
    ...(own.length >= MIN_OWN_BRAND_CHARS ? [own] : []),
    ...others.filter((brand) => brand.length >= MIN_BRAND_CHARS),
  ];
}

const isBrandTerm = (keyword: string, brands: readonly string[]): boolean => {
  const term = keyword.toLowerCase();
  return brands.some((brand) => term.includes(brand) || brand.includes(term));
};
