/** What Apple tells anybody about an App Store app: its page, reviews, search and charts. */

import type { AppReviewPage, CountryRanking, StoreSearchHit } from '#bridge/local-data.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { pMap } from '#main/connector/p-map.ts';
import { serviceAddress } from '#node/service-addresses.ts';

const LOOKUP_MS = 10_000;
const SEARCH_MS = 12_000;
const CHART_MS = 12_000;
const CHART_CACHE_TTL_MS = 30 * 60_000;

/** Apple answers nothing after the tenth page of reviews, and a full page has fifty. */
const REVIEW_PAGES = 10;
const REVIEWS_A_PAGE = 50;

/** The storefronts that a ranking scan covers, those with the most customers first. */
const STOREFRONTS = (
  'us cn jp gb de fr ca au kr br it es nl ru mx tw in se ch sa tr th hk sg id my vn ph pl be at no dk ' +
  'fi ie pt nz il ae za cl co ar pe cz gr hu ro ua eg kw qa pk ng ke kz bg hr sk si lt lv ee lu cy mt'
).split(' ');
const STOREFRONTS_AT_ONCE = 12;

const countryNames = new Intl.DisplayNames('en', { type: 'region' });

export type AppMetadata = {
  iconUrl: string | null;
  title: string | null;
  developer: string | null;
  averageUserRating: number | null;
  userRatingCount: number | null;
  /** Everything that the store says of the app. */
  metadata: LooseRecord;
};

const isAppId = (appId: string) => /^\d+$/.test(appId);

/** Null when the store has no such app there. */
export async function lookupAppMetadata(
  appId: string,
  country = 'us',
): Promise<AppMetadata | null> {
  if (!isAppId(appId)) return null;
  const address = new URL(`${serviceAddress('app-store-lookup')}/lookup`);
  address.search = new URLSearchParams({
    id: appId,
    country: country.toLowerCase(),
    entity: 'software',
  }).toString();
  const record = asArray(fieldsOf(await fetchJson(address, LOOKUP_MS)).results)[0];
  if (!record) return null;
  const metadata = fieldsOf(record);
  const number = (value: unknown) => (typeof value === 'number' ? value : null);
  return {
    iconUrl: firstText(metadata.artworkUrl512, metadata.artworkUrl100),
    title: firstText(metadata.trackName),
    developer: firstText(metadata.artistName),
    averageUserRating: number(metadata.averageUserRating),
    userRatingCount: number(metadata.userRatingCount),
    metadata,
  };
}

/** Null when the store didn't answer the search: another service may. */
export async function searchAppsLocal(
  term: string,
  country = 'us',
  limit = 25,
): Promise<StoreSearchHit[] | null> {
  const wanted = term.trim();
  if (!wanted) return [];
  const address = new URL(`${serviceAddress('app-store-lookup')}/search`);
  address.search = new URLSearchParams({
    term: wanted,
    country: country.toLowerCase(),
    entity: 'software',
    media: 'software',
    limit: String(limit),
  }).toString();
  const { results } = fieldsOf(await fetchJson(address, SEARCH_MS));
  if (!Array.isArray(results)) return null;
  return results.map(fieldsOf).flatMap((app) => {
    const { trackId, trackName } = app;
    if (typeof trackId !== 'number' || typeof trackName !== 'string') return [];
    return {
      id: trackId,
      appId: trackId,
      storeAppId: String(trackId),
      title: trackName,
      developer: firstText(app.artistName) ?? '',
      iconUrl: firstText(app.artworkUrl512, app.artworkUrl100),
    };
  });
}

/** Fails when the feed can't be had: that says nothing about the app's reviews. */
export async function fetchAppReviewsLocal(
  appId: string,
  country = 'us',
  page = 1,
  sortBy = 'mostRecent',
): Promise<AppReviewPage> {
  const isAskable = isAppId(appId) && /^[a-z]{2}$/i.test(country) && /^\w+$/.test(sortBy);
  if (!isAskable) return { reviews: [], hasMore: false, page };
  const path = `/${country.toLowerCase()}/rss/customerreviews/id=${appId}/page=${Math.trunc(page)}/sortby=${sortBy}/json`;
  const body = await fetchJson(new URL(serviceAddress('app-store-lookup') + path), LOOKUP_MS);
  if (body === null) {
    throw new Error('The reviews could not be read. Check your connection and try again.');
  }
  const { entry } = fieldsOf(fieldsOf(body).feed);
  // A page with one review has it bare.
  const entries = Array.isArray(entry) ? entry : entry ? [entry] : [];
  const reviews = entries.map(fieldsOf).flatMap((review) => {
    const content = labelOf(review.content) || labelOf(review['im:content']);
    if (!content) return [];
    return {
      author: labelOf(fieldsOf(review.author).name) || 'Anonymous',
      rating: Number.parseInt(labelOf(review['im:rating']), 10) || 0,
      title: labelOf(review.title),
      content,
      date: labelOf(review.updated),
    };
  });
  return { reviews, hasMore: reviews.length >= REVIEWS_A_PAGE && page < REVIEW_PAGES, page };
}

function labelOf(value: unknown): string {
  const { label } = fieldsOf(value);
  return typeof label === 'string' ? label.trim() : '';
}

function firstText(...values: unknown[]): string | null {
  return (
    (values.find((value) => typeof value === 'string' && value !== '') as string | null) ?? null
  );
}

const charts = new Map<string, { ids: string[]; expiresAt: number }>();
const scans = new Map<string, Promise<CountryRanking[]>>();

/** Where the app stands in each country's chart; null when the charts can't be had from here. */
export async function getCountryRankingsLocal(
  appId: string,
  chart = 'top-free',
): Promise<CountryRanking[] | null> {
  if (!isAppId(appId) || !/^[a-z-]+$/.test(chart)) return null;
  if ((await chartIds(STOREFRONTS[0] ?? 'us', chart)).length === 0) return null;
  const key = `${appId}:${chart}`;
  let scan = scans.get(key);
  if (!scan) {
    scan = scanCountryRankings(appId, chart).finally(() => scans.delete(key));
    scans.set(key, scan);
  }
  return scan;
}

async function scanCountryRankings(appId: string, chart: string): Promise<CountryRanking[]> {
  const rankings = await pMap(STOREFRONTS, STOREFRONTS_AT_ONCE, async (code) => {
    const rank = (await chartIds(code, chart)).indexOf(appId) + 1;
    if (rank === 0) return [];
    const countryCode = code.toUpperCase();
    const country = countryNames.of(countryCode) ?? countryCode;
    return [{ rank, rankChange1D: null, country, countryCode, reviewsCount: null }];
  });
  return rankings.flat().sort((a, b) => a.rank - b.rank);
}

/** The chart's apps in order; none when it can't be had now. */
async function chartIds(country: string, chart: string): Promise<string[]> {
  const key = `${country}:${chart}`;
  const cached = charts.get(key);
  if (cached && cached.expiresAt > Date.now()) return cached.ids;
  const address = `${serviceAddress('app-store-charts')}/${country}/apps/${chart}/100/apps.json`;
  const body = await fetchJson(new URL(address), CHART_MS);
  const { results } = fieldsOf(fieldsOf(body).feed);
  if (!Array.isArray(results)) return [];
  const ids = results.map((app) => String(fieldsOf(app).id));
  charts.set(key, { ids, expiresAt: Date.now() + CHART_CACHE_TTL_MS });
  return ids;
}

/** Null for any failure, whose kind makes no difference to any caller. */
async function fetchJson(address: URL, timeoutMs: number): Promise<unknown> {
  try {
    const response = await fetch(address, {
      headers: { Accept: 'application/json' },
      signal: AbortSignal.timeout(timeoutMs),
    });
    return response.ok ? await response.json() : null;
  } catch {
    return null;
  }
}
