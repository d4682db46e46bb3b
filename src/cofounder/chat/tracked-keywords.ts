/** The keywords that the owner tracks, as the dashboard lists them, and where the apps stand for them. */

import { allRows } from '#common/all-rows.ts';
import { listedPlaces } from '#integrations/store-data/followed.ts';
import { findOwnerApp, loadAppsOfUser } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';

/** Of one app: some owners track thousands, and a model reads no more than it must. */
const MAX_LISTED = 200;
/** Of all apps together, whose whole numbers are told. */
const MAX_OF_ALL = 600;
const MAX_OTHERS = 25;

/** Of every app where none is named; `appIds` are those that whoever asks may see. */
export async function listTrackedKeywords(
  userId: string,
  appId: string | null,
  appIds?: readonly string[] | null,
) {
  const [apps, tracked] = await Promise.all([
    loadAppsOfUser(userId),
    allRows((from, to) =>
      getWebSupabase()
        .from('user_tracked_keywords')
        .select('keyword, country, is_active, created_at, user_app_id')
        .eq('user_id', userId)
        .order('created_at', { ascending: false })
        .order('id')
        .range(from, to),
    ),
  ]);
  const ofApp = Map.groupBy(
    tracked.filter(({ is_active }) => is_active !== false),
    (row) => row.user_app_id,
  );
  const app = appId === null ? null : findOwnerApp(apps, appId);
  if (appId !== null && !app) return { error: `App ${appId} is not connected.`, keywords: [] };
  const wanted = app ? [app] : apps.filter((one) => appIds?.includes(one.app_id) ?? true);
  const { placeOf, besides } = await listedPlaces(wanted.map(({ id }) => id));
  const listedOfEach = Math.min(Math.ceil(MAX_OF_ALL / wanted.length), MAX_LISTED);
  const keywordsOf = (id: string) => {
    const rows = ofApp.get(id) ?? [];
    const keywords = rows.slice(0, listedOfEach).map(({ keyword, country, created_at }) => ({
      keyword,
      country,
      addedAt: created_at,
      ...placeOf(id, { keyword, country }),
    }));
    return { count: rows.length, keywords };
  };
  if (app) {
    const untracked = besides(app.id, ofApp.get(app.id) ?? []).slice(0, MAX_OTHERS);
    return { mode: 'single', appId, ...keywordsOf(app.id), untracked };
  }
  const listed = wanted
    .map((app) => ({
      appId: app.app_id,
      appName: app.app_name,
      isLive: Boolean(app.is_live),
      ...keywordsOf(app.id),
    }))
    .sort((one, other) => other.count - one.count);
  return {
    mode: 'portfolio',
    totalApps: listed.length,
    totalKeywords: listed.reduce((sum, { count }) => sum + count, 0),
    apps: listed,
  };
}
