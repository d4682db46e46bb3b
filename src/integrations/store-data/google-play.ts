/** Any Google Play app's listing, the apps beside it, and what the store finds and suggests. */

import type { NeighbourApp } from '#common/api/store-apps.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray } from '#common/loose-values.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import type { CategoryApp, KeywordSuggestion } from './app-store.ts';
import {
  askPlay,
  at,
  collectionOn,
  type ListedApp,
  numberAt,
  type PlayLocale,
  type PlayPage,
  readPlayChart,
  readPlayPage,
  searchResultsOn,
  textAt,
  withFurtherPages,
} from './google-play-pages.ts';
import { NotListedError, type StoreRequest } from './store-access.ts';
import { readStoredApp, type StoreAppRecord, storeApp } from './stored-apps.ts';

const LISTING_TTL_MS = 24 * HOUR_MS;
const SUGGESTIONS_TTL_MS = 12 * HOUR_MS;
const SIMILAR_TTL_MS = 12 * HOUR_MS;
const CATEGORY_TTL_MS = 6 * HOUR_MS;

const log = createLogger('google-play');

const localeOf = (country: string, lang: string): PlayLocale => ({
  country: normalizeStoreCountry(country, 'google'),
  lang,
});

const appPath = (packageName: string) =>
  `/store/apps/details?${new URLSearchParams({ id: packageName })}`;

/** For people. */
export const appAddress = (packageName: string): string =>
  serviceAddress('google-play-store') + appPath(packageName);

/** As the store shows it now; fails when it can't be asked, or has no such app there. */
export async function readPlayListing(
  packageName: string,
  country = 'US',
  lang = 'en',
): Promise<StoreAppRecord> {
  const locale = localeOf(country, lang);
  const page = await readPlayPage(appPath(packageName), locale);
  if (!page) throw new NotListedError();
  const record = await recordOn(page, packageName);
  if (!record) throw new Error("Google Play's page of an app has changed and can't be read.");
  await storeApp('google', locale.country, record);
  return record;
}

export async function getOrFetchApp(
  packageName: string,
  country = 'US',
  lang = 'en',
  { force = false }: { force?: boolean } = {},
): Promise<StoreAppRecord | null> {
  const locale = localeOf(country, lang);
  const key = `google-play-app:${packageName}:${locale.country}:${lang}`;
  if (force) cache.invalidate(key);
  try {
    return await cache.get(key, LISTING_TTL_MS, () =>
      readPlayListing(packageName, locale.country, lang),
    );
  } catch (error) {
    log.warn(`the listing of ${packageName} could not be read: ${errorMessage(error)}`);
    const stored = readStoredApp('google', packageName, locale.country);
    return optional(`the stored listing of ${packageName}`, null, stored);
  }
}

/** Null where the page has changed: nobody may take that for an empty listing. */
async function recordOn({ blocks }: PlayPage, appId: string): Promise<StoreAppRecord | null> {
  const app = blocks
    .map((block) => at(block, 1, 2))
    .find((one) => textAt(one, 0, 0) && textAt(one, 68, 0));
  const title = textAt(app, 0, 0);
  if (!title) return null;
  const developer = textAt(app, 68, 0) ?? '';
  const icon = textAt(app, 95, 0, 3, 2);
  const offer = at(app, 57, 0, 0, 0, 0, 1, 0);
  // Some members stand under their own number in a last one.
  const further = (member: number, ...place: number[]) =>
    at(app, member, ...place) ?? at(app, -1, String(member + 1), ...place);
  const price = (numberAt(offer, 0) ?? 0) / 1e6;
  const updated = numberAt(further(145, 0, 1, 0));
  return {
    appId,
    title,
    developer,
    iconUrl: icon,
    metadata: {
      title,
      summary: textAt(app, 73, 0, 1),
      description: await plainText(textAt(app, 12, 0, 0, 1) ?? textAt(app, 72, 0, 1)),
      version: textAt(further(140, 0, 0, 0)),
      rating: numberAt(app, 51, 0, 1),
      ratings: numberAt(app, 51, 2, 1),
      reviews: numberAt(app, 51, 3, 1),
      price,
      free: price === 0,
      currency: textAt(offer, 1),
      recentChanges: await plainText(textAt(further(144, 1, 1))),
      genre: textAt(app, 79, 0, 0, 0),
      genreId: textAt(app, 79, 0, 0, 2),
      updated: updated && updated * 1000,
      screenshots: asArray(at(app, 78, 0)).flatMap((picture) => textAt(picture, 3, 2) ?? []),
      icon,
      developer,
    },
  };
}

async function plainText(html: string | null): Promise<string | null> {
  if (!html) return html;
  const { load } = await import('cheerio/slim');
  const page = load(html.replaceAll(/<br\s*\/?>/g, '\n'));
  return page.text().trim();
}

type PlaySearchResult = ListedApp & { reviews: null };

/** In the store's own order. */
export async function searchGooglePlay(
  term: string,
  country = 'US',
  limit = 50,
  lang = 'en',
  request: Pick<StoreRequest, 'haste'> = {},
): Promise<PlaySearchResult[]> {
  const locale = localeOf(country, lang);
  const path = `/store/search?${new URLSearchParams({ c: 'apps', q: term, price: '0' })}`;
  const page = await readPlayPage(path, locale, request);
  const first = page && searchResultsOn(page);
  if (!first) throw new Error("Google Play's search has changed and can't be read.");
  const { cookies } = page;
  const apps = await withFurtherPages(first, limit, locale, { ...request, cookies });
  return apps.map((app) => ({ ...app, reviews: null }));
}

export function getKeywordSuggestions(
  term: string,
  country = 'US',
  lang = 'en',
): Promise<KeywordSuggestion[]> {
  const locale = localeOf(country, lang);
  const typed = term.trim().toLowerCase();
  const key = `google-play-suggestions:${locale.country}:${lang}:${typed}`;
  return cache.get(key, SUGGESTIONS_TTL_MS, async () => {
    const answer = await askPlay('IJ4APc', [[null, [typed], [10], [2], 4]], locale);
    const terms = asArray(at(answer, 0, 0)).flatMap((one) => textAt(one, 0)?.toLowerCase() ?? []);
    return terms.map((suggested, place) => ({ term: suggested, suggestRank: place + 1 }));
  });
}

export async function getSimilarApps(
  packageName: string,
  country = 'US',
  limit = 10,
  lang = 'en',
): Promise<NeighbourApp[]> {
  const locale = localeOf(country, lang);
  const key = `google-play-similar:${packageName}:${locale.country}:${lang}:${limit}`;
  try {
    return await cache.get(key, SIMILAR_TTL_MS, async () => {
      const page = await readPlayPage(appPath(packageName), locale);
      const path = page && similarPathOn(page);
      const collection = path ? await readPlayPage(path, locale) : null;
      const first = collection && collectionOn(collection);
      if (!first) throw new Error('the store showed none');
      const { cookies } = collection;
      const apps = await withFurtherPages(first, limit + 1, locale, { cookies });
      return apps
        .filter(({ appId }) => appId !== packageName)
        .slice(0, limit)
        .map((app) => ({ ...app, reviewsCount: null }));
    });
  } catch (error) {
    log.warn(`no similar apps of ${packageName}: ${errorMessage(error)}`);
    return [];
  }
}

/** Of the collections on the page the first is that of similar apps. */
function similarPathOn({ blocks }: PlayPage): string | null {
  const paths = blocks
    .flatMap((block) => asArray(at(block, 1, 1)))
    .flatMap((collection) => textAt(collection, 21, 1, 2, 4, 2) ?? []);
  return paths.find((path) => path.startsWith('/store/apps/collection/')) ?? null;
}

const CHARTS: Readonly<Record<string, string>> = {
  'top-free': 'topselling_free',
  'top-paid': 'topselling_paid',
  'top-grossing': 'topgrossing',
};

export async function getTopAppsInCategory(
  genreId: string,
  country = 'US',
  chartType = 'top-free',
  limit = 50,
  lang = 'en',
): Promise<{ apps: CategoryApp[] }> {
  const chart = CHARTS[chartType];
  if (!chart) return { apps: [] };
  const locale = localeOf(country, lang);
  const key = `google-play-category:${genreId}:${locale.country}:${lang}:${chartType}:${limit}`;
  try {
    return await cache.get(key, CATEGORY_TTL_MS, async () => {
      const charted = await readPlayChart(chart, genreId, limit, locale);
      // Nothing found may be a bad moment: it isn't kept.
      if (charted.length === 0) throw new Error('it is empty');
      const apps = charted.slice(0, limit);
      return { apps: apps.map(({ title, appId }, place) => ({ title, appId, rank: place + 1 })) };
    });
  } catch (error) {
    log.warn(`the ${chartType} chart of ${genreId} could not be read: ${errorMessage(error)}`);
    return { apps: [] };
  }
}
