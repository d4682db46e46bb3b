/** Weeks of the App Store's searches around the company's apps, as the hosted service has measured them. */

import { inChunks } from '#common/chunks.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { estimateMetrics } from '#integrations/keywords/keyword-metrics.ts';
import { rankIn, SEARCH_DEPTH } from '#integrations/keywords/keyword-search.ts';
import { supabase } from '#server/database/client.ts';
import { listingsOf, type StoreListing, searchListings } from './app-store-listings.ts';
import { type Company, searchTermsOf } from './company.ts';
import { between } from './noise.ts';

const DAYS = 45;
const COUNTRIES = ['us', 'de'];
const ROWS_AT_ONCE = 1000;
/** Who has more ratings is followed. */
const KNOWN_FROM = 1000;

/** The company's apps of the category and those that compete with them. */
export const followedIn = (listings: readonly StoreListing[], category: string): StoreListing[] =>
  listings.filter(({ genre, ratings }) => genre.name === category && ratings > KNOWN_FROM);

/** Adds the days since the service last ran, too. */
export async function fillSearchHistory(company: Company): Promise<void> {
  const ranks = supabase.from('app_store_keyword_ranks');
  const newest = ranks.select('scraped_at').order('scraped_at', { ascending: false }).limit(1);
  const [known] = (await newest).data;
  const age = known ? Math.floor((Date.now() - Date.parse(known.scraped_at)) / DAY_MS) : DAYS;
  const days = Math.min(age, DAYS);
  if (days === 0) return;
  const now = timeDaysAgo(0);
  const listings = listingsOf(company);
  for (const category of new Set(company.apps.map((app) => app.category))) {
    const terms = searchTermsOf({ category });
    const followed = followedIn(listings, category);
    const measured = terms.map((keyword, place) => {
      const found = searchListings(listings, keyword).slice(0, SEARCH_DEPTH);
      const apps = found.map(({ id, name, ratings, ...listing }) => ({
        ...{ appId: id, title: name, reviews: ratings },
        ...{ developer: listing.developer, iconUrl: listing.iconUrl, rating: listing.rating },
      }));
      const search = { resultCount: apps.length, apps };
      return { keyword, search, metrics: estimateMetrics(keyword, search, (place % 10) + 1) };
    });
    for (const country of COUNTRIES) {
      const place = { platform: 'apple', country };
      const readings = measured.flatMap(({ keyword, search, metrics }) =>
        followed.flatMap(({ id }) =>
          Array.from({ length: days }, (_, ago) => ({
            ...{ ...place, device: 'iphone', app_id: id, keyword, scraped_at: timeDaysAgo(ago) },
            rank: rankThen(rankIn(search, id), ago, `${id}|${keyword}|${country}`),
            result_count: search.resultCount,
            top_app_reviews: reviewsThen(metrics.topAppReviews ?? 0, ago, keyword),
          })),
        ),
      );
      for (const rows of inChunks(readings, ROWS_AT_ONCE)) await ranks.insert(rows);
      await supabase.from('app_store_keyword_stats').upsert(
        measured.map(({ keyword, metrics }) => ({
          ...{ ...place, keyword, metrics_source: 'reference', updated_at: now },
          volume_score: metrics.volumeScore,
          difficulty: metrics.difficulty,
          opportunity: metrics.opportunity,
          result_count: metrics.resultCount,
          top_app_rating: metrics.topAppRating,
          top_app_reviews: metrics.topAppReviews,
        })),
        { onConflict: 'platform,country,keyword,metrics_source' },
      );
      await supabase.from('app_store_keyword_searches').upsert(
        measured.map(({ keyword, search }) => ({
          ...{ ...place, keyword, searched_at: now, result_count: search.resultCount },
          top_apps: search.apps.slice(0, 50),
        })),
        { onConflict: 'platform,country,keyword' },
      );
      await supabase.from('app_store_keyword_clusters').upsert(
        terms.map((keyword) => {
          const theme = themeOf(keyword, terms);
          return { country, keyword, cluster_id: theme, cluster_label: theme, updated_at: now };
        }),
        { onConflict: 'country,keyword' },
      );
    }
  }
}

/** Where an app stands now it has come to since. */
function rankThen(rank: number | null, ago: number, key: string): number | null {
  const placesADay = between(-0.3, 0.7, `pace|${key}`);
  return rank && Math.min(Math.max(rank + Math.round(ago * placesADay), 1), SEARCH_DEPTH);
}

const reviewsThen = (reviews: number, ago: number, keyword: string): number =>
  Math.round(reviews * (1 - ago * between(0, 0.01, `growth|${keyword}`)));

/** The word that a term shares with others. */
const themeOf = (keyword: string, terms: readonly string[]): string =>
  keyword
    .split(' ')
    .find((word) => terms.some((term) => term !== keyword && term.split(' ').includes(word))) ??
  keyword;
