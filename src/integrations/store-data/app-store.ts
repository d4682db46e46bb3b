/** Any App Store app's listing, the apps beside it, and what the store suggests to those who search. */

import type { NeighbourApp } from '#common/api/store-apps.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import {
  type AppStoreLookupRecord,
  fetchAppChart,
  lookupApp,
  lookupApps,
  searchAppStore,
} from './app-store-lookup.ts';
import { readStorePage } from './app-store-page.ts';
import { storeFetch } from './store-access.ts';
import { readStoredApp, type StoreAppRecord, storeApp } from './stored-apps.ts';
import { storefrontHeader } from './storefronts.ts';

const LISTING_TTL_MS = HOUR_MS;
const SUGGESTIONS_TTL_MS = 12 * HOUR_MS;
const SIMILAR_TTL_MS = 12 * HOUR_MS;
const CATEGORY_TTL_MS = 6 * HOUR_MS;

const log = createLogger('app-store');

type Listing = { record: StoreAppRecord; hasPage: boolean };

/** `skipHtml` leaves out what only the product page shows. `force` reads everything anew. */
export async function getOrFetchApp(
  appId: string,
  country = 'us',
  device = 'iphone',
  { force = false, skipHtml = false }: { force?: boolean; skipHtml?: boolean } = {},
): Promise<StoreAppRecord | null> {
  const storefront = normalizeStoreCountry(country, 'apple');
  const key = `app-meta:${appId}:${storefront}:${device}`;
  const known = force ? undefined : await cache.getIfPresent<Listing>(key, LISTING_TTL_MS);
  if (known && (known.hasPage || skipHtml)) return known.record;

  const [app, page] = await Promise.all([
    lookupApp(appId, storefront, { force }),
    skipHtml ? null : readStorePage(appId, storefront, { force }),
  ]);
  if (!app) {
    const stored = readStoredApp('apple', appId, storefront);
    return optional(`the stored listing of ${appId}`, null, stored);
  }
  const record: StoreAppRecord = {
    appId,
    title: app.trackName,
    developer: app.artistName ?? '',
    iconUrl: app.artworkUrl512 ?? app.artworkUrl100 ?? null,
    metadata: {
      ...app,
      ...(page && {
        subtitle: page.subtitle,
        promotionalText: null,
        versionHistory: page.versionHistory,
        inAppPurchases: page.inAppPurchases.map(({ name, formattedPrice }) => ({
          name,
          priceFormatted: formattedPrice,
        })),
      }),
    },
  };
  cache.set(key, { record, hasPage: page !== null } satisfies Listing, LISTING_TTL_MS);
  await storeApp('apple', storefront, record);
  return record;
}

// What people search for

export type KeywordSuggestion = { term: string; suggestRank: number };

async function readPropertyList(text: string): Promise<LooseRecord> {
  const { XMLParser } = await import('fast-xml-parser');
  const parser = new XMLParser({
    parseTagValue: false,
    isArray: (name) => name === 'dict' || name === 'string',
  });
  return fieldsOf(fieldsOf(parser.parse(text)).plist);
}

export function getKeywordSuggestions(term: string, country = 'us'): Promise<KeywordSuggestion[]> {
  const storefront = normalizeStoreCountry(country, 'apple');
  const typed = term.trim().toLowerCase();
  const key = `app-store-suggestions:${storefront}:${typed}`;
  return cache.get(key, SUGGESTIONS_TTL_MS, async () => {
    const header = storefrontHeader(storefront);
    if (!header) throw new Error(`The App Store has no storefront "${storefront}".`);
    const query = new URLSearchParams({ clientApplication: 'Software', term: typed });
    const path = `/WebObjects/MZSearchHints.woa/wa/hints?${query}`;
    const { ok, status, text } = await storeFetch(serviceAddress('app-store-suggestions') + path, {
      headers: { 'X-Apple-Store-Front': header },
    });
    if (!ok) throw new Error(`The App Store gave no suggestions (${status}).`);
    const { dict } = await readPropertyList(text);
    const { array } = fieldsOf(asArray(dict)[0]);
    return asArray(fieldsOf(array).dict).flatMap((hint, place) => {
      const [suggested] = asArray(fieldsOf(hint).string);
      return typeof suggested === 'string' ? [{ term: suggested, suggestRank: place + 1 }] : [];
    });
  });
}

// The apps beside it

const MIN_WORD_LENGTH = 3;
const MAX_SEARCH_WORDS = 3;

/** Those that compete for the same searches, best known first. */
export async function getSimilarApps(
  appId: string,
  country = 'us',
  maximum = 10,
  genre: string | null = null,
  title: string | null = null,
  developer: string | null = null,
): Promise<NeighbourApp[]> {
  const storefront = normalizeStoreCountry(country, 'apple');
  const key = `app-store-similar:${appId}:${storefront}:${maximum}`;
  try {
    return await cache.get(key, SIMILAR_TTL_MS, async () => {
      const page = await readStorePage(appId, storefront);
      const shown = await lookupApps(page?.similarAppIds ?? [], storefront);
      const words = shown.length < maximum ? searchWords(page?.subtitle, title) : '';
      const searched = words ? (await searchAppStore(words, storefront, 50)).results : [];
      const inGenre = searched.filter((app) => !genre || app.primaryGenreName === genre);
      const others = [...shown, ...inGenre].filter(
        (app) => String(app.trackId) !== appId && app.artistName !== developer,
      );
      const found = [...new Map(others.map((app) => [app.trackId, app])).values()];
      // Nothing found may be a bad moment: it isn't kept.
      if (found.length === 0) throw new Error('the store showed none');
      return found.sort(byRatings).slice(0, maximum).map(similarApp);
    });
  } catch (error) {
    log.warn(`no similar apps of ${appId}: ${errorMessage(error)}`);
    return [];
  }
}

/** What the app does is said by its subtitle, or behind the name in its title. */
function searchWords(subtitle: string | null | undefined, title: string | null): string {
  const [name = '', ...description] = (title ?? '').split(/\s*[:–—|-]\s+/);
  const text = subtitle || description.join(' ') || name;
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  return words
    .filter((word) => word.length >= MIN_WORD_LENGTH && !FILLERS.has(word))
    .slice(0, MAX_SEARCH_WORDS)
    .join(' ');
}

/** Words that nobody looks for. */
export const FILLERS: ReadonlySet<string> = new Set([
  'and',
  'for',
  'the',
  'with',
  'your',
  'you',
  'app',
]);

const byRatings = (one: AppStoreLookupRecord, other: AppStoreLookupRecord) =>
  (other.userRatingCount ?? 0) - (one.userRatingCount ?? 0);

const similarApp = (app: AppStoreLookupRecord): NeighbourApp => ({
  appId: String(app.trackId),
  title: app.trackName,
  icon: app.artworkUrl512 ?? app.artworkUrl100 ?? null,
  developer: app.artistName ?? '',
  rating: app.averageUserRating ?? null,
  reviewsCount: app.userRatingCount ?? null,
});

// Categories

const GENRES: Readonly<Record<string, string>> = {
  6000: 'Business',
  6001: 'Weather',
  6002: 'Utilities',
  6003: 'Travel',
  6004: 'Sports',
  6005: 'Social Networking',
  6006: 'Reference',
  6007: 'Productivity',
  6008: 'Photo & Video',
  6009: 'News',
  6010: 'Navigation',
  6011: 'Music',
  6012: 'Lifestyle',
  6013: 'Health & Fitness',
  6014: 'Games',
  6015: 'Finance',
  6016: 'Entertainment',
  6017: 'Education',
  6018: 'Books',
  6020: 'Medical',
  6021: 'Magazines & Newspapers',
  6023: 'Food & Drink',
  6024: 'Shopping',
  6026: 'Developer Tools',
  6027: 'Graphics & Design',
};

export type CategoryApp = { title: string; appId: string; rank: number };

/** The feed has one chart for all categories; where few of its apps fit, the best-known ones follow. */
export async function getTopAppsInCategory(
  genreId: string,
  country = 'us',
  chartType = 'top-free',
  limit = 50,
): Promise<{ apps: CategoryApp[] }> {
  const genre = GENRES[genreId];
  if (!genre) return { apps: [] };
  const storefront = normalizeStoreCountry(country, 'apple');
  const key = `app-store-category:${genreId}:${storefront}:${chartType}:${limit}`;
  return cache.get(key, CATEGORY_TTL_MS, async () => {
    const chart = await fetchAppChart(storefront, chartType, 100);
    const records = await lookupApps(
      chart.map(({ appId }) => appId),
      storefront,
    );
    const inGenre = (app: AppStoreLookupRecord) =>
      String(app.primaryGenreId) === genreId || Boolean(app.genreIds?.includes(genreId));
    const isInChart = ({ price = 0 }: AppStoreLookupRecord) =>
      chartType === 'top-free' ? price === 0 : chartType !== 'top-paid' || price > 0;
    const charted = records.filter(inGenre);
    const searched =
      charted.length < limit ? (await searchAppStore(genre, storefront, 200)).results : [];
    const known = searched.filter((app) => inGenre(app) && isInChart(app)).sort(byRatings);
    const found = new Map([...charted, ...known].map((app) => [app.trackId, app.trackName]));
    const apps = [...found].slice(0, limit).map(([id, title], place) => ({
      title,
      appId: String(id),
      rank: place + 1,
    }));
    return { apps };
  });
}
