/** Which search terms are heating up, told by the apps that come first for them. */

import { allRows } from '#common/all-rows.ts';
import {
  type DemandEdge,
  type DemandTrend,
  type KeywordDemandTrend,
  keywordMarketRoutes,
  type TrendingKeyword,
  type TrendingKeywords,
} from '#common/api/keywords.ts';
import { isoDaysAgo } from '#common/days.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { pMap } from '#common/p-map.ts';
import { rounded } from '#common/rounded.ts';
import {
  normalizeStoreCountry,
  type StoreDevice,
  type StorePlatform,
  storeDevice,
} from '#common/store-platform.ts';
import { DAY_MS, MINUTE_MS } from '#common/times.ts';
import { getKeywordSuggestions } from '#integrations/store-data/google-play.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { readMarket } from './keyword-market.ts';
import { readStoredKeywordMetrics, readStoredSearch } from './keyword-metrics.ts';

const DEMAND_TTL_MS = 10 * MINUTE_MS;
const TRENDING_TTL_MS = 30 * MINUTE_MS;

// One term

export function getKeywordDemandTrend(
  keyword: string,
  country: string,
  device: StoreDevice,
  days: number,
): Promise<KeywordDemandTrend> {
  const term = normalizeKeyword(keyword);
  const storefront = normalizeStoreCountry(country, device === 'android' ? 'google' : 'apple');
  const asked = { keyword: term, country: storefront, device, days };
  return readMarket(keywordMarketRoutes.getDemand, asked, DEMAND_TTL_MS, async () => {
    const { data } = await supabase.rpc('compute_keyword_demand_trend', {
      p_keyword: term,
      p_country: storefront,
      p_device: device,
      p_days: days,
    });
    // Null without a hosted service, whose function it is.
    const [row] = data ?? [];
    const edge = (name: 'latest' | 'previous'): DemandEdge | null => {
      const date = row?.[`${name}_date`];
      if (!date) return null;
      const resultCount = row[`${name}_result_count`] ?? 0;
      return { date, resultCount, topAppReviews: row[`${name}_top_app_reviews`] };
    };
    const moved = demandBetween(edge('previous'), edge('latest'), days);
    return { keyword: term, country: storefront, device, windowDays: days, ...moved };
  });
}

export function demandBetween(
  previous: DemandEdge | null,
  current: DemandEdge | null,
  days: number,
): Omit<KeywordDemandTrend, 'keyword' | 'country' | 'device' | 'windowDays'> {
  const hasFullWindow = previous !== null && current !== null;
  const resultCountDelta = hasFullWindow ? current.resultCount - previous.resultCount : null;
  const resultCountChangePct = changePct(previous?.resultCount, resultCountDelta);
  const [before, now] = [previous?.topAppReviews ?? null, current?.topAppReviews ?? null];
  const gained = before === null || now === null ? null : now - before;
  const daysBetween = hasFullWindow
    ? (Date.parse(current.date) - Date.parse(previous.date)) / DAY_MS
    : days;
  const reviewVelocityPct = changePct(before, gained);
  const trend = trendOf(0.6 * (resultCountChangePct ?? 0) + 0.4 * (reviewVelocityPct ?? 0));
  return {
    current,
    previous,
    resultCountDelta,
    resultCountChangePct,
    reviewVelocity: gained === null ? null : Math.round(gained / Math.max(daysBetween, 1)),
    reviewVelocityPct,
    trend,
    hasFullWindow,
    interpretation: hasFullWindow
      ? `${MEANING[trend]} (${signedPct(resultCountChangePct)} results, ${signedPct(reviewVelocityPct)} reviews of the top app).`
      : 'Not enough history to read the trend yet — at least one window edge is missing.',
  };
}

const changePct = (before: number | null | undefined, change: number | null): number | null =>
  before && change !== null ? rounded((100 * change) / before, 1) : null;

const signedPct = (pct: number | null) =>
  pct === null ? 'unknown' : `${pct > 0 ? '+' : ''}${pct}%`;

function trendOf(score: number): DemandTrend {
  if (score >= 25) return 'surging';
  if (score >= 8) return 'rising';
  if (score <= -25) return 'declining';
  return score <= -8 ? 'cooling' : 'steady';
}

const MEANING: Record<DemandTrend, string> = {
  surging: 'Demand and competition are surging: whoever wants this term should move now',
  rising: 'Demand is rising and more apps compete for the term',
  steady: 'Demand is steady',
  cooling: 'Demand is cooling a little',
  declining: 'Demand is declining: other terms are worth more effort',
};

// All of a storefront's

type Reach = Pick<TrendingKeyword, 'keyword' | 'growthPercent' | 'maxReach' | 'currentReach'>;

const READS_AT_ONCE = 8;

export function getTrendingKeywords(
  country = 'us',
  days = 7,
  limit = 50,
  platform: StorePlatform = 'apple',
): Promise<TrendingKeywords> {
  const storefront = normalizeStoreCountry(country, platform);
  const asked = { country: storefront, platform, days, limit };
  return readMarket(keywordMarketRoutes.listTrending, asked, TRENDING_TTL_MS, async () => {
    const found = trendingAmong(await readReach(platform, storefront, days), isoDaysAgo(days));
    const suggested =
      found.keywords.length === 0 && platform === 'google'
        ? await suggestedTerms(storefront)
        : found.keywords;
    const shown = suggested.slice(0, limit);
    const terms = shown.map(({ keyword }) => keyword);
    const metrics = await readStoredKeywordMetrics(terms, storefront, platform);
    return {
      country: storefront,
      period: `${days}d`,
      source: suggested === found.keywords ? found.source : 'play_suggest',
      total: suggested.length,
      keywords: await pMap(shown, READS_AT_ONCE, async (reach) => {
        const search = await readStoredSearch(platform, reach.keyword, storefront);
        const { volumeScore = null, difficulty = null } = metrics.get(reach.keyword) ?? {};
        return {
          ...reach,
          volumeScore,
          resultCount: search?.resultCount ?? null,
          difficulty,
          topApps: (search?.apps ?? [])
            .slice(0, 5)
            .map(({ appId, title, iconUrl }) => ({ appId, title, icon: iconUrl })),
        };
      }),
    };
  });
}

type ReachReading = { keyword: string; scrapedAt: string; reviews: number };

async function readReach(
  platform: StorePlatform,
  country: string,
  days: number,
): Promise<ReachReading[]> {
  const rows = await allRows((from, to) =>
    supabase
      .from('app_store_keyword_ranks')
      .select('keyword, scraped_at, top_app_reviews')
      .match({ platform, country, device: storeDevice(platform) })
      .not('top_app_reviews', 'is', null)
      .gte('scraped_at', isoDaysAgo(2 * days))
      .order('scraped_at')
      .order('keyword')
      .order('app_id')
      .range(from, to),
  );
  return rows.map((row) => ({
    keyword: row.keyword,
    scrapedAt: row.scraped_at,
    reviews: row.top_app_reviews ?? 0,
  }));
}

const MIN_CHARS = 3;

/** A new term counts as one that doubled, when so many know its first app. */
const NOTABLE_REACH = 1000;

/** The readings since `start` against those before it. */
function trendingAmong(
  readings: readonly ReachReading[],
  start: string,
): { source: 'rank_growth' | 'current_reach'; keywords: Reach[] } {
  const terms = [...Map.groupBy(readings, ({ keyword }) => keyword)].flatMap(([keyword, all]) => {
    const largest = (some: readonly ReachReading[]) =>
      Math.max(0, ...some.map(({ reviews }) => reviews));
    const now = largest(all.filter(({ scrapedAt }) => scrapedAt >= start));
    const before = largest(all.filter(({ scrapedAt }) => scrapedAt < start));
    if (keyword.length < MIN_CHARS || now === 0) return [];
    const ofNew = now > NOTABLE_REACH ? 100 : 0;
    const growthPercent = before > 0 ? rounded((100 * (now - before)) / before, 1) : ofNew;
    return [{ keyword, growthPercent, maxReach: Math.max(now, before), currentReach: now }];
  });
  const grown = terms.filter(({ growthPercent }) => growthPercent > 0);
  return grown.length > 0 || terms.length === 0
    ? {
        source: 'rank_growth',
        keywords: grown.sort((one, other) => other.growthPercent - one.growthPercent),
      }
    : {
        source: 'current_reach',
        keywords: terms.sort((one, other) => other.currentReach - one.currentReach),
      };
}

const CATEGORY_WORDS = [
  'game',
  'photo',
  'video',
  'music',
  'fitness',
  'budget',
  'learn',
  'weather',
  'travel',
  'notes',
];

/** What Google Play offers to those who begin to type such a word. */
async function suggestedTerms(country: string): Promise<Reach[]> {
  const lists = await pMap(CATEGORY_WORDS, READS_AT_ONCE, (word) =>
    optional('search suggestions', [], getKeywordSuggestions(word, country)),
  );
  const terms = new Set(lists.flat().map(({ term }) => normalizeKeyword(term)));
  return [...terms]
    .filter((keyword) => keyword.length >= MIN_CHARS)
    .map((keyword) => ({ keyword, growthPercent: null, maxReach: null, currentReach: null }));
}
