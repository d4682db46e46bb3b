/** Where an app stands in its store's search: as it was measured, or else as a search shows it now. */

import type { keywordRoutes } from '#common/api/keywords.ts';
import type { KeywordIdea, storeAppRoutes } from '#common/api/store-apps.ts';
import { trimmedText } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import { readKeywordRanks, readRanksOfApps } from '#integrations/keywords/app-store-keywords.ts';
import { checkKeyword, findWatchedApp } from '#integrations/keywords/keyword-check.ts';
import type { DiscoveryReason } from '#integrations/keywords/keyword-discovery.ts';
import {
  computeOpportunityScore,
  measureKeyword,
  readStoredKeywordMetrics,
  readStoredPlaces,
} from '#integrations/keywords/keyword-metrics.ts';
import { rankChange } from '#integrations/keywords/rank-change.ts';
import type { Handler } from '#server/api/area.ts';
import { ok } from '#server/http.ts';
import { discoveryOf, refreshed, startDiscovery } from './keyword-searches.ts';
import {
  daysOf,
  KNOWN_DAYS,
  keywordMissing,
  keywordOf,
  type StoreQuery,
  storeOf,
} from './store-query.ts';

export const appKeywords: Handler<typeof storeAppRoutes.getKeywords> = async (c, asked) => {
  const appId = String(asked.appId);
  const store = storeOf(c, appId);
  if (asked.discover === '1') {
    const triggerReason = asked.reason as DiscoveryReason | undefined;
    const themeHint = trimmedText(asked.theme);
    const mode = asked.mode === 'lite' ? 'lite' : 'full';
    startDiscovery(store, { appId, triggerReason, mode, ...(themeHint && { themeHint }) });
  }
  return ok(c, { keywords: await knownKeywords(appId, store), ...discoveryOf(appId, store) });
};

export const keywordMetrics: Handler<typeof storeAppRoutes.getKeywordMetrics> = async (c) => {
  const keyword = keywordOf(c);
  if (!keyword) return keywordMissing(c);
  const { platform, country } = storeOf(c);
  const stored = await readStoredKeywordMetrics([keyword], country, platform);
  const measure = () => measureKeyword(platform, keyword, country, { haste: 'now' });
  return ok(c, stored.get(keyword) ?? (await measure()).metrics);
};

export const keywordTrend: Handler<typeof keywordRoutes.getTrend> = async (c, asked) => {
  const keyword = keywordOf(c);
  if (!keyword) return keywordMissing(c);
  const appId = String(asked.appId);
  const { platform, country } = storeOf(c, appId);
  const app = await findWatchedApp(platform, appId, country);
  const days = daysOf(c);
  const read = () => readKeywordRanks(app, Math.max(days, KNOWN_DAYS), [keyword]);
  const known = await read();
  const search = [platform, country, appId, keyword];
  const isChecking = await refreshed(search, known.at(-1)?.scrapedAt, () =>
    checkKeyword(app, keyword, { haste: 'soon' }),
  );
  const readings = await read();
  const start = Date.now() - days * DAY_MS;
  return ok(c, {
    keyword,
    history: readings
      .filter(({ scrapedAt }) => Date.parse(scrapedAt) >= start)
      .map(({ rank, scrapedAt }) => ({ date: scrapedAt, rank })),
    rankChange7d: rankChange(readings).change,
    isActive: true,
    lastQueriedAt: readings.at(-1)?.scrapedAt ?? null,
    isChecking,
  });
};

/** Best first; behind them those under which only competitors are found, or that are worth a try. */
async function knownKeywords(appId: string, store: StoreQuery): Promise<KeywordIdea[]> {
  const { competitors } = await findWatchedApp(store.platform, appId, store.country);
  const competitorIds = competitors.map((one) => one.appId);
  const readings = await readRanksOfApps([appId, ...competitorIds], store, KNOWN_DAYS);
  const newest = new Map(readings.map((one) => [`${one.appId} ${one.keyword}`, one]));
  const keywords = [...new Set(readings.map(({ keyword }) => keyword))];
  // A competitor that was just added is in searches of before.
  const added = competitorIds.filter((id) => readings.every(({ appId: known }) => known !== id));
  const [metrics, places] = await Promise.all([
    readStoredKeywordMetrics(keywords, store.country, store.platform),
    readStoredPlaces(added, keywords, store),
  ]);
  const ofKeyword = Map.groupBy([...newest.values(), ...places], ({ keyword }) => keyword);
  return [...ofKeyword]
    .flatMap(([keyword, ranks]) => {
      const own = ranks.find((one) => one.appId === appId);
      if (!own) return [];
      const { volumeScore = null, difficulty = null } = metrics.get(keyword) ?? {};
      const isKnown = volumeScore !== null && difficulty !== null;
      return {
        keyword,
        volumeScore,
        difficulty,
        opportunity: isKnown ? computeOpportunityScore(volumeScore, difficulty, own.rank) : null,
        rank: own.rank,
        competitorRanks: Object.fromEntries(
          ranks.flatMap((one) => (one === own || !one.rank ? [] : [[one.appId, one.rank]])),
        ),
      };
    })
    .sort((one, other) => (one.rank ?? Infinity) - (other.rank ?? Infinity));
}
