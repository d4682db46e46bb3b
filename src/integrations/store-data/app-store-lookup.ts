/** Apple's public records of any app, its search and its charts. */

import { mapChunks } from '#common/chunks.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { cache } from '#server/cache.ts';
import { NotListedError, type StoreRequest, storeFetchJson } from './store-access.ts';

/** As Apple gives it, with much more in it. */
export type AppStoreLookupRecord = {
  trackId: number;
  trackName: string;
  artistName?: string;
  bundleId?: string;
  description?: string;
  version?: string;
  price?: number;
  currency?: string;
  averageUserRating?: number;
  userRatingCount?: number;
  primaryGenreName?: string;
  primaryGenreId?: number;
  genreIds?: string[];
  releaseDate?: string;
  currentVersionReleaseDate?: string;
  artworkUrl512?: string;
  artworkUrl100?: string;
  screenshotUrls?: string[];
  ipadScreenshotUrls?: string[];
  languageCodesISO2A?: string[];
  languageCodesISO2?: string[];
  supportedLanguages?: string[];
  inAppPurchases?: unknown;
  [member: string]: unknown;
};

type AppStoreSearch = { resultCount: number; results: AppStoreLookupRecord[] };

type ChartEntry = { appId: string; title: string; genreIds: string[] };

const LOOKUP_TTL_MS = HOUR_MS;
const CHART_TTL_MS = 30 * 60_000;
const IDS_A_REQUEST = 100;
const MAX_RESULTS = 200;

/** The feed knows a few lengths only. */
const CHART_LENGTH = 100;

const log = createLogger('app-store');

const inAppleForm = (country: string) => normalizeStoreCountry(country, 'apple');

/** Null when the store has no such app there, or can't be asked. `force` passes by what is known. */
export async function lookupApp(
  appId: string,
  country = 'us',
  { force = false } = {},
): Promise<AppStoreLookupRecord | null> {
  try {
    return await readAppRecord(appId, country, { force });
  } catch (error) {
    if (!(error instanceof NotListedError)) {
      log.warn(`the record of ${appId} could not be read: ${errorMessage(error)}`);
    }
    return null;
  }
}

/** Fails when the store can't be asked, or has no such app there. */
export async function readAppRecord(
  appId: string,
  country: string,
  { force = false } = {},
): Promise<AppStoreLookupRecord> {
  const storefront = inAppleForm(country);
  const key = `itunes-lookup:${appId}:${storefront}`;
  if (force) cache.invalidate(key);
  return cache.get(key, LOOKUP_TTL_MS, async () => {
    const [record] = await lookUp([appId], storefront);
    // Raised, it stays out of the cache: an app can appear at any time.
    if (!record) throw new NotListedError();
    return record;
  });
}

export function lookupApps(
  appIds: readonly string[],
  country = 'us',
): Promise<AppStoreLookupRecord[]> {
  const storefront = inAppleForm(country);
  return mapChunks(appIds, IDS_A_REQUEST, (ids) => lookUp(ids, storefront));
}

async function lookUp(ids: readonly string[], country: string): Promise<AppStoreLookupRecord[]> {
  const query = new URLSearchParams({ id: ids.join(','), country, entity: 'software' });
  const address = `${serviceAddress('app-store-lookup')}/lookup?${query}`;
  return recordsOf(await storeFetchJson(address));
}

/** Apps alone: a lookup by a maker's id begins with the maker. */
function recordsOf(answer: unknown): AppStoreLookupRecord[] {
  return asArray(fieldsOf(answer).results).filter((value): value is AppStoreLookupRecord => {
    const { trackId, trackName } = fieldsOf(value);
    return typeof trackId === 'number' && typeof trackName === 'string';
  });
}

/** In the store's own order. */
export async function searchAppStore(
  term: string,
  country = 'us',
  limit = 50,
  request: Pick<StoreRequest, 'haste'> = {},
): Promise<AppStoreSearch> {
  const query = new URLSearchParams({
    term,
    country: inAppleForm(country),
    entity: 'software',
    media: 'software',
    limit: String(Math.min(limit, MAX_RESULTS)),
  });
  const address = `${serviceAddress('app-store-lookup')}/search?${query}`;
  const results = recordsOf(await storeFetchJson(address, request));
  return { resultCount: results.length, results };
}

/** Raises when the chart can't be had, which says nothing about who is in it. */
export function readAppChart(country: string, chartType: string): Promise<ChartEntry[]> {
  const storefront = inAppleForm(country);
  return cache.get(`app-store-chart:${storefront}:${chartType}`, CHART_TTL_MS, async () => {
    const charts = serviceAddress('app-store-charts');
    const address = `${charts}/${storefront}/apps/${chartType}/${CHART_LENGTH}/apps.json`;
    const { results } = fieldsOf(fieldsOf(await storeFetchJson(address)).feed);
    if (!Array.isArray(results)) throw new Error(`The App Store gave no ${chartType} chart.`);
    return results.map(fieldsOf).map(({ id, name, genres }) => ({
      appId: String(id),
      title: String(name ?? ''),
      genreIds: asArray(genres).map((genre) => String(fieldsOf(genre).genreId)),
    }));
  });
}

export async function fetchAppChart(
  country: string,
  chartType: string,
  limit: number,
): Promise<ChartEntry[]> {
  try {
    return (await readAppChart(country, chartType)).slice(0, limit);
  } catch (error) {
    log.warn(`the ${chartType} chart of ${country} could not be read: ${errorMessage(error)}`);
    return [];
  }
}

export function languageCodesFromApp(app: AppStoreLookupRecord | null): string[] {
  const lists = [app?.languageCodesISO2A, app?.languageCodesISO2, app?.supportedLanguages];
  for (const list of lists) {
    const codes = asArray(list).filter((code): code is string => typeof code === 'string');
    const filled = codes.filter((code) => code.trim() !== '');
    if (filled.length > 0) return filled;
  }
  return [];
}

export function iapsFromItunesApp(app: AppStoreLookupRecord): { name: string; price: number }[] {
  return asArray(app.inAppPurchases)
    .map(fieldsOf)
    .flatMap(({ name, price }) =>
      typeof name === 'string' && typeof price === 'number' ? [{ name, price }] : [],
    );
}
