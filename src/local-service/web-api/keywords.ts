/** What a store's search shows for a term, and how the places of the user's apps there have changed. */

import { Hono } from 'hono';
import { parseStorePlatform } from '#common/store-platform.ts';
import { type RankReading, readKeywordRanks } from '#integrations/keywords/app-store-keywords.ts';
import { readStoredKeywordMetrics } from '#integrations/keywords/keyword-metrics.ts';
import { rankChange } from '#integrations/keywords/rank-change.ts';
import { ok, type ServerEnv } from '#server/http.ts';
import { findOwnerApp, loadAppsOfUser } from '#server/owner-apps.ts';
import { notFound } from './requests.ts';
import { rankedApps, rankHistory } from './searched-keywords.ts';
import { daysOf } from './store-query.ts';

/** Ranks aren't read every day: the latest of these days before the period counts as its beginning. */
const READ_WITHIN_DAYS = 7;

export const keywordRoutes = new Hono<ServerEnv>()
  .get('/ranks', rankedApps)
  .get('/ranks/history', rankHistory)
  .get('/movers', async (c) => {
    const { appId = '', country = 'us' } = c.req.query();
    const app = findOwnerApp(await loadAppsOfUser(c.get('orvantaWebUser').id), appId);
    if (!app) return notFound(c, 'App');
    const store = { platform: parseStorePlatform(app.platform), country };
    const days = daysOf(c);
    const readings = await readKeywordRanks(
      { ...store, appId: app.store_app_id ?? app.app_id },
      days + READ_WITHIN_DAYS,
    );
    // That nobody has looked isn't that nothing has moved.
    if (readings.length === 0) return notFound(c, 'Ranks');
    const moves = movesOf(readings, days);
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
  });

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
