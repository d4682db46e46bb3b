/** What a store's search shows for a keyword, whoever's apps are among it. */

import type { keywordRoutes } from '#common/api/keywords.ts';
import { readKeywordDensity } from '#integrations/keywords/app-store-keywords.ts';
import { measureKeyword, readStoredSearch } from '#integrations/keywords/keyword-metrics.ts';
import type { Handler } from '#server/api/area.ts';
import { ok } from '#server/http.ts';
import { refreshed } from './keyword-searches.ts';
import { daysOf, keywordMissing, keywordOf, storeOf } from './store-query.ts';

export const rankedApps: Handler<typeof keywordRoutes.getRankedApps> = async (c) => {
  const keyword = keywordOf(c);
  if (!keyword) return keywordMissing(c);
  const { platform, country } = storeOf(c);
  const read = () => readStoredSearch(platform, keyword, country);
  const isChecking = await refreshed([platform, country, keyword], (await read())?.checkedAt, () =>
    measureKeyword(platform, keyword, country, { haste: 'now' }),
  );
  const search = await read();
  if (!search) return ok(c, null);
  const apps = search.apps.map((app, place) => ({ rank: place + 1, ...app }));
  return ok(c, { keyword, country, ...search, apps, isChecking });
};

/** How crowded the term has been. */
export const rankHistory: Handler<typeof keywordRoutes.getDensity> = async (c) => {
  const keyword = keywordOf(c);
  if (!keyword) return keywordMissing(c);
  const { platform, country } = storeOf(c);
  const history = await readKeywordDensity(keyword, { platform, country }, daysOf(c));
  return ok(c, { keyword, country, history });
};
