/** Where an app stands against its competitors, by search term and by theme. */

import {
  type ClusterGap,
  type ComparedKeyword,
  type KeywordCluster,
  type KeywordClusters,
  type KeywordComparison,
  type KeywordGap,
  keywordMarketRoutes,
} from '#common/api/keywords.ts';
import { counted } from '#common/counted.ts';
import { meanOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import {
  normalizeStoreCountry,
  type StoreDevice,
  type StorePlatform,
} from '#common/store-platform.ts';
import { MINUTE_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { type RankedKeyword, rankedKeywords } from './app-store-keywords.ts';
import { readMarket } from './keyword-market.ts';
import { keywordDifficulty } from './keyword-metrics.ts';

const COMPARISON_TTL_MS = 15 * MINUTE_MS;
const GAP_TTL_MS = 5 * MINUTE_MS;
const CLUSTERS_TTL_MS = 30 * MINUTE_MS;

const storefrontOf = (country: string, device: StoreDevice) =>
  normalizeStoreCountry(country, device === 'android' ? 'google' : 'apple');

const UNCOUNTED = "This wasn't counted here: conclude nothing from the empty list.";

/** The same set, however it was given, is the same question. */
const withoutApp = (appId: string, competitorIds: readonly string[]): string[] =>
  [...new Set(competitorIds)].filter((id) => id !== appId).sort();

// One competitor

export function compareKeywords(
  appId: string,
  competitorId: string,
  country = 'us',
  platform: StorePlatform = 'apple',
): Promise<KeywordComparison> {
  const storefront = normalizeStoreCountry(country, platform);
  const asked = { appId, competitorId, country: storefront, platform };
  return readMarket(keywordMarketRoutes.compare, asked, COMPARISON_TTL_MS, async () => {
    const of = (id: string) =>
      rankedKeywords({ platform, appId: id, country: storefront }, { includeWeak: true });
    const [yours, theirs] = await Promise.all([of(appId), of(competitorId)]);
    return { appId, competitorId, country: storefront, ...compared(yours, theirs) };
  });
}

type Ranked = Pick<RankedKeyword, 'keyword' | 'rank' | 'volumeScore' | 'difficulty'>;

/** Both lists come best rank first. */
export function compared(
  yours: readonly Ranked[],
  theirs: readonly Ranked[],
): Omit<KeywordComparison, 'appId' | 'competitorId' | 'country'> {
  const theirRanks = new Map(theirs.map(({ keyword, rank }) => [keyword, rank]));
  const yourTerms = new Set(yours.map(({ keyword }) => keyword));
  const entry = (
    { keyword, volumeScore, difficulty }: Ranked,
    yourRank: number | null,
    competitorRank: number | null,
  ): ComparedKeyword => ({
    keyword,
    yourRank,
    competitorRank,
    rankDiff: yourRank === null || competitorRank === null ? null : competitorRank - yourRank,
    volumeScore,
    difficulty,
  });
  const own = yours.map((one) => entry(one, one.rank, theirRanks.get(one.keyword) ?? null));
  const shared = own.filter(({ competitorRank }) => competitorRank !== null);
  const yourUnique = own.filter(({ competitorRank }) => competitorRank === null).sort(byVolume);
  const competitorUnique = theirs
    .filter(({ keyword }) => !yourTerms.has(keyword))
    .map((one) => entry(one, null, one.rank))
    .sort(byVolume);
  const gapAnalysis = shared
    .filter(({ rankDiff }) => (rankDiff ?? 0) < 0)
    .sort((one, other) => (one.rankDiff ?? 0) - (other.rankDiff ?? 0));
  const all = shared.length + yourUnique.length + competitorUnique.length;
  return {
    shared,
    yourUnique,
    competitorUnique,
    gapAnalysis,
    summary: {
      totalShared: shared.length,
      totalYourUnique: yourUnique.length,
      totalCompetitorUnique: competitorUnique.length,
      totalGaps: gapAnalysis.length,
      overlapPercent: all > 0 ? Math.round((100 * shared.length) / all) : 0,
    },
  };
}

const byVolume = (one: ComparedKeyword, other: ComparedKeyword) =>
  (other.volumeScore ?? -1) - (one.volumeScore ?? -1);

// All of them

export function getKeywordGap(
  appId: string,
  competitorIds: readonly string[],
  country: string,
  device: StoreDevice,
  limit = 25,
): Promise<KeywordGap> {
  const others = withoutApp(appId, competitorIds);
  const storefront = storefrontOf(country, device);
  const asked = { appId, competitorIds: others, country: storefront, device, limit };
  return readMarket(keywordMarketRoutes.getGap, asked, GAP_TTL_MS, async () => {
    const { data } = await supabase
      .rpc('compute_keyword_gap', {
        p_app_id: appId,
        p_competitor_ids: others,
        p_country: storefront,
        p_device: device,
        p_limit: limit,
      })
      .overrideTypes<{ keyword: string; best_competitor: string; best_competitor_rank: number }>();
    // Null without a hosted service, whose function it is.
    const opportunities = (data ?? []).map((row) => {
      const volumeScore = Number(row.volume_score ?? 0);
      const measured = row.difficulty === null ? null : Number(row.difficulty);
      return {
        keyword: row.keyword,
        bestCompetitor: row.best_competitor,
        bestCompetitorRank: row.best_competitor_rank,
        yourRank: row.your_rank,
        volumeScore,
        difficulty: keywordDifficulty(measured, volumeScore),
        opportunityScore: rounded(Number(row.opportunity_score), 2),
      };
    });
    const averageOf = (member: 'volumeScore' | 'difficulty') =>
      rounded(meanOf(opportunities.map((one) => one[member])) ?? 0, 1);
    return {
      appId,
      competitorIds: others,
      country: storefront,
      device,
      opportunities,
      summary: {
        totalGaps: opportunities.length,
        avgVolumeScore: averageOf('volumeScore'),
        avgDifficulty: averageOf('difficulty'),
      },
    };
  });
}

// Themes

export function getAppKeywordClusters(
  appId: string,
  country: string,
  device: StoreDevice,
  competitorIds: readonly string[] = [],
): Promise<KeywordClusters> {
  const others = withoutApp(appId, competitorIds);
  const storefront = storefrontOf(country, device);
  const asked = { appId, competitorIds: others, country: storefront, device };
  return readMarket(keywordMarketRoutes.getClusters, asked, CLUSTERS_TTL_MS, async () => {
    const clustersOf = (id: string) => readClusters(id, storefront, device);
    const [clusters, theirs, newest] = await Promise.all([
      clustersOf(appId),
      Promise.all(others.map((id) => optional(`the themes of ${id}`, [], clustersOf(id)))),
      supabase
        .from('app_store_keyword_clusters')
        .select('updated_at')
        .eq('country', storefront)
        .order('updated_at', { ascending: false })
        .limit(1)
        .maybeSingle(),
    ]);
    return {
      appId,
      country: storefront,
      device,
      asOf: newest.data?.updated_at ?? null,
      total: clusters.length,
      clusters,
      gaps: clusterGaps(clusters, theirs),
      ...(!newest.data && { note: UNCOUNTED }),
    };
  });
}

async function readClusters(
  appId: string,
  country: string,
  device: StoreDevice,
): Promise<KeywordCluster[]> {
  const { data } = await supabase
    .rpc('compute_app_keyword_clusters', { p_app_id: appId, p_country: country, p_device: device })
    .overrideTypes<{
      cluster_id: string;
      cluster_label: string;
      keywords_ranked: number;
      top_keywords: string[];
    }>();
  // Null without a hosted service, whose function it is.
  return (data ?? []).map((row) => {
    const avgRank = Number(row.avg_rank);
    const weightedVisibility = rounded(Number(row.weighted_visibility), 2);
    return {
      clusterId: row.cluster_id,
      clusterLabel: row.cluster_label,
      keywordsRanked: row.keywords_ranked,
      avgRank,
      weightedVisibility,
      topKeywords: row.top_keywords,
      strength: clusterStrength(weightedVisibility, avgRank),
    };
  });
}

export function clusterStrength(visibility: number, avgRank: number): KeywordCluster['strength'] {
  if (visibility >= 10 && avgRank >= 1 && avgRank <= 15) return 'strong';
  return visibility >= 4 && avgRank >= 1 && avgRank <= 30 ? 'moderate' : 'weak';
}

type Cluster = Omit<KeywordCluster, 'strength' | 'keywordsRanked'>;

/** Themes where competitors are seen and the app isn't; `theirs` has a list for each competitor. */
export function clusterGaps(
  own: readonly Pick<Cluster, 'clusterId'>[],
  theirs: readonly (readonly Cluster[])[],
): ClusterGap[] {
  const present = new Set(own.map(({ clusterId }) => clusterId));
  const seen = theirs
    .flat()
    .filter((one) => one.weightedVisibility >= 1 && one.avgRank > 0 && !present.has(one.clusterId));
  return [...Map.groupBy(seen, ({ clusterId }) => clusterId)]
    .map(([clusterId, found]) => {
      const rank = rounded(meanOf(found.map(({ avgRank }) => avgRank)) ?? 0, 1);
      const count = found.length;
      return {
        clusterId,
        clusterLabel: found[0]?.clusterLabel ?? clusterId,
        topKeywords: [...new Set(found.flatMap(({ topKeywords }) => topKeywords))].slice(0, 5),
        competitorsPresent: count,
        competitorAvgRank: rank,
        yourRank: null,
        interpretation: `${counted(count, 'competitor')} ranked in this cluster, at avg rank ${rank}, you're absent. Worth investigating as a content/keyword gap.`,
      };
    })
    .sort(
      (one, other) =>
        other.competitorsPresent - one.competitorsPresent ||
        one.competitorAvgRank - other.competitorAvgRank,
    );
}
