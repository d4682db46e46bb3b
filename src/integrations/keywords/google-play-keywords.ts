/** Where an app stands in Google Play's search, how that has moved, and how visible it makes the app. */

import type { KeywordVisibility } from '#common/api/keywords.ts';
import type { KeywordMovers } from '#common/keyword-movers.ts';
import { type RankedKeyword, rankedKeywords, readKeywordRanks } from './app-store-keywords.ts';

/** Best first. */
export const getKeywordsForApp = (
  packageName: string,
  country = 'US',
  options: { includeWeak?: boolean } = {},
): Promise<RankedKeyword[]> =>
  rankedKeywords({ platform: 'google', appId: packageName, country }, options);

type KeywordRank = { keyword: string; rank: number };

/** Oldest first. */
export async function loadGoogleKeywordRankWindow(
  packageName: string,
  country: string,
  days = 7,
): Promise<KeywordRank[]> {
  const app = { platform: 'google', appId: packageName, country } as const;
  const readings = await readKeywordRanks(app, days);
  return readings.flatMap(({ keyword, rank }) => (rank === null ? [] : { keyword, rank }));
}

/** Smaller moves are the store's own noise. */
const NOTABLE_MOVE = 5;

/** Null without ranks. */
export function buildGoogleKeywordMovers(
  rows: readonly KeywordRank[],
  period: string,
): KeywordMovers | null {
  if (rows.length === 0) return null;
  const moves = [...Map.groupBy(rows, ({ keyword }) => keyword)].map(([keyword, readings]) => {
    const rankBefore = readings[0]?.rank ?? 0;
    const rankAfter = readings.at(-1)?.rank ?? 0;
    return { keyword, rankBefore, rankAfter, delta: rankBefore - rankAfter, volume: null };
  });
  const topGainers = moves
    .filter(({ delta }) => delta >= NOTABLE_MOVE)
    .sort((one, other) => other.delta - one.delta);
  const topLosers = moves
    .filter(({ delta }) => delta <= -NOTABLE_MOVE)
    .sort((one, other) => one.delta - other.delta);
  return {
    period,
    summary: {
      gainers: topGainers.length,
      losers: topLosers.length,
      newEntries: 0,
      droppedOut: 0,
    },
    topGainers,
    topLosers,
    newEntries: [],
    droppedOut: [],
  };
}

const PERIOD_DAYS: Readonly<Record<string, number>> = { '90d': 90, '30d': 30 };

export async function getGoogleKeywordMovers(
  packageName: string,
  country: string,
  period: string,
): Promise<KeywordMovers | null> {
  const days = PERIOD_DAYS[period] ?? 7;
  const rows = await loadGoogleKeywordRankWindow(packageName, country, days);
  return buildGoogleKeywordMovers(rows, `${days}d`);
}

/** Null without ranks. */
export function buildGoogleVisibility(rows: readonly KeywordRank[]): KeywordVisibility | null {
  if (rows.length === 0) return null;
  const newest = [...new Map(rows.map((row) => [row.keyword, row])).values()];
  const upTo = (place: number) => newest.filter(({ rank }) => rank <= place).length;
  const breakdown = { top3: upTo(3), top10: upTo(10), top30: upTo(30), top100: upTo(100) };
  const { top3, top10, top30, top100 } = breakdown;
  return {
    score: Math.min(100, Math.round(12 * top3 + 4 * top10 + 1.5 * top30 + 0.3 * top100)),
    topContributors: newest.sort((one, other) => one.rank - other.rank).slice(0, 5),
    breakdown,
  };
}
