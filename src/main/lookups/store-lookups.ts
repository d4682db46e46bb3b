/** What Apple tells anybody about an App Store app: its page, reviews, search and charts. */

import type {
  AppMetadata,
  AppReviewPage,
  CountryRankings,
  StoreSearchHit,
} from '#common/api/store-apps.ts';
import { countryName } from '#common/english-names.ts';
import { fieldsOf } from '#common/loose-values.ts';
import {
  lookupApp,
  readAppChart,
  searchAppStore,
} from '#integrations/store-data/app-store-lookup.ts';
import { storeFetchJson } from '#integrations/store-data/store-access.ts';
import { serviceAddress } from '#node/service-addresses.ts';

/** Apple answers nothing after the tenth page of reviews, and a full page has fifty. */
const REVIEW_PAGES = 10;
const REVIEWS_A_PAGE = 50;

/** The storefronts that a ranking scan covers, those with the most customers first. */
const STOREFRONTS = (
  'us cn jp gb de fr ca au kr br it es nl ru mx tw in se ch sa tr th hk sg id my vn ph pl be at no dk ' +
  'fi ie pt nz il ae za cl co ar pe cz gr hu ro ua eg kw qa pk ng ke kz bg hr sk si lt lv ee lu cy mt'
).split(' ');
const CHART_LENGTH = 100;

const isAppId = (appId: string) => /^\d+$/.test(appId);

/** Null when the store has no such app there, or doesn't answer. */
export async function lookupAppMetadata(
  appId: string,
  country = 'us',
): Promise<AppMetadata | null> {
  const record = isAppId(appId) ? await lookupApp(appId, country) : null;
  return (
    record && {
      iconUrl: record.artworkUrl512 ?? record.artworkUrl100 ?? null,
      title: record.trackName,
      developer: record.artistName ?? null,
      averageUserRating: record.averageUserRating ?? null,
      userRatingCount: record.userRatingCount ?? null,
      metadata: record,
    }
  );
}

/** Fails when the store doesn't answer the search. */
export async function searchAppsLocal(
  term: string,
  country = 'us',
  limit = 25,
): Promise<StoreSearchHit[]> {
  const wanted = term.trim();
  if (!wanted) return [];
  const { results } = await searchAppStore(wanted, country, limit, { haste: 'now' });
  return results.map(({ trackId, trackName, artistName, primaryGenreName, ...app }) => ({
    id: trackId,
    appId: trackId,
    storeAppId: String(trackId),
    title: trackName,
    developer: artistName ?? '',
    iconUrl: app.artworkUrl512 ?? app.artworkUrl100 ?? null,
    ...(primaryGenreName && { category: primaryGenreName }),
  }));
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
  const body = await storeFetchJson(serviceAddress('app-store-lookup') + path, { haste: 'now' });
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

const scans = new Map<string, Promise<CountryRankings>>();

/** Where the app stands in each country's chart. Fails when no chart can be had from here. */
export async function getCountryRankingsLocal(
  appId: string,
  chart = 'top-free',
): Promise<CountryRankings | null> {
  if (!isAppId(appId) || !/^[a-z-]+$/.test(chart)) return null;
  await readAppChart(STOREFRONTS[0] ?? 'us', chart);
  const key = `${appId}:${chart}`;
  return scans.getOrInsertComputed(key, () =>
    scanCountryRankings(appId, chart).finally(() => scans.delete(key)),
  );
}

async function scanCountryRankings(appId: string, chart: string): Promise<CountryRankings> {
  const unreadCountries: string[] = [];
  const readings = STOREFRONTS.map(async (code) => {
    const countryCode = code.toUpperCase();
    const country = countryName(countryCode);
    const entries = await readAppChart(code, chart).catch(() => unreadCountries.push(country));
    if (!Array.isArray(entries)) return [];
    const rank = entries.slice(0, CHART_LENGTH).findIndex((entry) => entry.appId === appId) + 1;
    if (rank === 0) return [];
    return [{ rank, rankChange1D: null, country, countryCode, reviewsCount: null }];
  });
  const rankings = (await Promise.all(readings)).flat().sort((a, b) => a.rank - b.rank);
  return { rankings, unreadCountries };
}
