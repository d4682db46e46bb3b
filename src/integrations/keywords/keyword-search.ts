/** What the stores' own searches show for a keyword, alike for both stores. */

import type { FoundApp } from '#common/api/keywords.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { searchAppStore } from '#integrations/store-data/app-store-lookup.ts';
import { searchGooglePlay } from '#integrations/store-data/google-play.ts';
import type { StoreRequest } from '#integrations/store-data/store-access.ts';

/** The apps in the store's order. */
export type KeywordSearch = { resultCount: number; apps: FoundApp[] };

/** How deep a search is read; further down nobody looks. */
export const SEARCH_DEPTH = 200;

/** Fails when the store can't be asked. */
export async function searchKeyword(
  platform: StorePlatform,
  keyword: string,
  country: string,
  request: Pick<StoreRequest, 'haste'> = {},
  limit = SEARCH_DEPTH,
): Promise<KeywordSearch> {
  if (platform === 'google') {
    const found = await searchGooglePlay(keyword, country, limit, 'en', request);
    const apps = found.map(({ icon, ...app }) => ({ ...app, iconUrl: icon }));
    return { resultCount: apps.length, apps };
  }
  const { resultCount, results } = await searchAppStore(keyword, country, limit, request);
  const apps = results.map((app) => ({
    appId: String(app.trackId),
    title: app.trackName,
    developer: app.artistName ?? null,
    iconUrl: app.artworkUrl100 ?? app.artworkUrl512 ?? null,
    rating: app.averageUserRating ?? null,
    reviews: app.userRatingCount ?? null,
  }));
  return { resultCount, apps };
}

/** From 1; null for an app that isn't among the results. */
export function rankIn({ apps }: KeywordSearch, appId: string): number | null {
  return apps.findIndex((app) => app.appId === appId) + 1 || null;
}
