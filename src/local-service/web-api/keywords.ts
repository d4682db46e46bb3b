/** What a store's search shows for a term, and how the places of the user's apps there have changed. */

import type { keywordRoutes, ownRankRoutes } from '#common/api/keywords.ts';
import { trimmedText } from '#common/loose-values.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { type RankReading, readKeywordRanks } from '#integrations/keywords/app-store-keywords.ts';
import { buildGoogleVisibility } from '#integrations/keywords/google-play-keywords.ts';
import { readStoredKeywordMetrics } from '#integrations/keywords/keyword-metrics.ts';
import { rankChange } from '#integrations/keywords/rank-change.ts';
import type { Handlers } from '#server/api/area.ts';
import { missing } from '#server/api/requests.ts';
import { ok } from '#server/http.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { keywordTrend } from './app-keywords.ts';
import { ownAppOf } from './requests.ts';
import { rankedApps, rankHistory } from './searched-keywords.ts';
import { daysOf, type StoreQuery } from './store-query.ts';

/** Ranks aren't read every day: the latest of these days before the period counts as its beginning. */
const READ_WITHIN_DAYS = 7;

export const keywords: Handlers<typeof keywordRoutes> = {
  getRankedApps: rankedApps,
  getDensity: rankHistory,
  getHistory: rankHistory,
  getTrend: keywordTrend,
};

export const ownRanks: Handlers<typeof ownRankRoutes> = {
  getMovers: async (c, { appId, country }) => {
    const app = await ownAppOf(c, appId);
    const store = { platform: parseStorePlatform(app.platform), country: countryOf(country) };
    const days = daysOf(c);
    const moves = movesOf(await ranksOf(app, store, days + READ_WITHIN_DAYS), days);
    const metrics = await readStoredKeywordMetrics(
      moves.map(({ keyword }) => keyword),
      store.country,
      store.platform,
    );
    const known = moves.map((move) => ({
      ...move,
      volumeScore: metrics.get(move.keyword)?.volumeScore ?? null,
    }));
    const by = (sign: 1 | -1) =>
      known
        .filter(({ rankChange: gained }) => (gained ?? 0) * sign > 0)
        .sort((one, other) => sign * ((other.rankChange ?? 0) - (one.rankChange ?? 0)));
    return ok(c, {
      topGainers: by(1),
      topLosers: by(-1),
      newEntries: known.filter(({ isNew }) => isNew),
      droppedOut: known.filter(({ currentRank }) => currentRank === null),
    });
  },
  getVisibility: async (c, { appId, country }) => {
    const app = await ownAppOf(c, appId);
    const store = { platform: parseStorePlatform(app.platform), country: countryOf(country) };
    const readings = await ranksOf(app, store, READ_WITHIN_DAYS);
    const found = readings.flatMap(({ keyword, rank }) => (rank === null ? [] : { keyword, rank }));
    return ok(c, buildGoogleVisibility(found));
  },
};

const countryOf = (given: unknown) => trimmedText(given) ?? 'us';

/** Oldest first. */
async function ranksOf(app: OwnerApp, store: StoreQuery, days: number): Promise<RankReading[]> {
  const appId = app.store_app_id ?? app.app_id;
  const readings = await readKeywordRanks({ ...store, appId }, days);
  // That nobody has looked isn't that nothing has moved, or that the app is found nowhere.
  return readings.length > 0 ? readings : missing('Ranks');
}

/** Of the terms under which the app is or was found. The readings come oldest first. */
function movesOf(readings: readonly RankReading[], days: number) {
  return [...Map.groupBy(readings, ({ keyword }) => keyword)].flatMap(([keyword, own]) => {
    const { change, isNew } = rankChange(own, days);
    const currentRank = own.at(-1)?.rank ?? null;
    const lastRank = own.findLast(({ rank }) => rank !== null)?.rank;
    if (lastRank === undefined) return [];
    const before = change === null ? null : (currentRank ?? 0) + change;
    const previousRank = currentRank === null ? lastRank : before;
    return { keyword, previousRank, currentRank, rankChange: change, isNew };
  });
}
