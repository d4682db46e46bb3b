/**
 * One search of a store, and everything that it tells: where an app and its competitors stand for the
 * term, how hard the term is, and who comes first.
 */

import type { KeywordMetrics } from '#common/api/store-apps.ts';
import {
  isValidStoreAppId,
  normalizeStoreCountry,
  parseStorePlatform,
  type StorePlatform,
} from '#common/store-platform.ts';
import type { StoreRequest } from '#integrations/store-data/store-access.ts';
import { quotedValue } from '#server/database/filter-text.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { type RankedApp, readKeywordRanks, recordKeywordRanks } from './app-store-keywords.ts';
import {
  computeOpportunityScore,
  type MeasuredKeyword,
  measureKeyword,
} from './keyword-metrics.ts';
import { type KeywordSearch, rankIn } from './keyword-search.ts';
import { rankChange } from './rank-change.ts';

export type WatchedApp = RankedApp & {
  /** Its rows in the lists of whoever owns it; none for a stranger's app. */
  userAppIds: readonly string[];
  /** Those that the owners watch, as the store knows them. */
  competitors: readonly { appId: string; name: string | null }[];
};

/** The country in the store's form. */
export async function findWatchedApp(
  platform: StorePlatform,
  appId: string,
  country: string,
): Promise<WatchedApp> {
  const app = { platform, appId, country: normalizeStoreCountry(country, platform) };
  if (!isValidStoreAppId(appId, platform)) return { ...app, userAppIds: [], competitors: [] };
  const web = getWebSupabase();
  const rows = web.from('user_apps').select('id, platform');
  const { data: own } = await (platform === 'apple'
    ? rows.or(`app_id.eq.${appId},store_app_id.eq.${quotedValue(appId)}`)
    : rows.eq('store_app_id', appId));
  const userAppIds = own
    .filter((row) => parseStorePlatform(row.platform) === platform)
    .map(({ id }) => id);
  const { data: watched } = await web
    .from('user_app_competitors')
    .select('competitor_app_id, competitor_store_app_id, competitor_platform, competitor_name')
    .in('user_app_id', userAppIds);
  const competitors = watched
    .filter((row) => parseStorePlatform(row.competitor_platform) === platform)
    .map((row) => ({
      appId: row.competitor_store_app_id ?? String(row.competitor_app_id),
      name: row.competitor_name,
    }));
  return { ...app, userAppIds, competitors };
}

type CheckOptions = Pick<StoreRequest, 'haste'> & {
  /** Whether a term is worth following under which the app isn't found; each is unless said otherwise. */
  isWorthwhile?: (search: KeywordSearch) => boolean;
};

/** Answers whether the app's rank was kept. Fails when the store can't be asked. */
export async function checkKeyword(
  app: WatchedApp,
  keyword: string,
  { haste, isWorthwhile = () => true }: CheckOptions = {},
): Promise<boolean> {
  const measured = await measureKeyword(app.platform, keyword, app.country, { haste });
  const isFound = rankIn(measured.search, app.appId) !== null;
  if (!isFound && !isWorthwhile(measured.search)) return false;
  await keepRanks(app, keyword, measured);
  return true;
}

/** Where the app and its competitors stand in a search that was made. */
export async function keepRanks(
  app: WatchedApp,
  keyword: string,
  { search, metrics }: MeasuredKeyword,
): Promise<void> {
  const { platform, country } = app;
  const { resultCount, topAppReviews, updatedAt } = metrics;
  for (const appId of new Set([app.appId, ...app.competitors.map((one) => one.appId)])) {
    const row = { keyword, rank: rankIn(search, appId), resultCount, topAppReviews };
    await recordKeywordRanks(platform, appId, country, [row], updatedAt);
  }
  await updateRankings(app, keyword, rankIn(search, app.appId), metrics);
}

/** What the owners see in their lists. Whether they have hidden the term stays as it is. */
async function updateRankings(
  app: WatchedApp,
  keyword: string,
  rank: number | null,
  { volumeScore, difficulty }: KeywordMetrics,
): Promise<void> {
  if (app.userAppIds.length === 0) return;
  const rankings = getWebSupabase().from('app_keyword_rankings');
  // The lists have one form of a country for both stores.
  const country = normalizeStoreCountry(app.country, 'apple');
  if (rank === null) {
    // One that they have hidden must not come back when the app does.
    const gone = rankings.delete().match({ keyword, country, is_dismissed: false });
    await gone.in('user_app_id', app.userAppIds);
    return;
  }
  const { change, isNew } = rankChange(await readKeywordRanks(app, 30, [keyword]));
  await rankings.upsert(
    app.userAppIds.map((userAppId) => ({
      user_app_id: userAppId,
      keyword,
      country,
      rank,
      is_new: isNew,
      volume_score: volumeScore,
      difficulty,
      opportunity: computeOpportunityScore(volumeScore, difficulty, rank),
      rank_change_7d: change,
    })),
    { onConflict: 'user_app_id,country,keyword' },
  );
}
