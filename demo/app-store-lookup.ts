/** The public App Store: lookups, searches, suggestions, product pages, reviews and charts. */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import { appIcon, appScreen } from './app-screens.ts';
import {
  listingsOf,
  type StoreListing,
  searchListings,
  suggestionsFor,
} from './app-store-listings.ts';
import { productPage } from './app-store-pages.ts';
import { type Company, type Review, reviewsOf } from './company.ts';
import { noise } from './noise.ts';
import { type DemoService, startService } from './service.ts';
import { WORLD } from './world.ts';

export type AppStoreLookupService = DemoService & {
  variables: Record<string, string>;
  /** As the store shows them from now on: a change stands at once. */
  listings: StoreListing[];
  /** Apps that have left the store: their pages lead to others. */
  gone: Set<string>;
};

const REVIEWS_A_PAGE = 50;
const CHART_LENGTH = 100;
const LANGUAGES = 'EN DE FR ES IT JA KO PT NL SV PL ZH'.split(' ');

/** Of one address; whoever asks more often gets 403. */
const SEARCHES_A_MINUTE = 20;

/** These pages don't know the id that a review has in its developer's account. */
const publicNumberOf = ({ id }: Review) =>
  String(Number.parseInt(id.replaceAll('-', '').slice(8, 20), 16));

export async function startAppStoreLookup(company: Company): Promise<AppStoreLookupService> {
  const listings = listingsOf(company);
  const gone = new Set<string>();
  const listed = () => listings.filter(({ id }) => !gone.has(id));
  const drawn = new Map<string, Buffer>();
  /** Those of the company's own apps can go into videos; what is kept of others outlives this address. */
  const withIcon = (c: Context, listing: StoreListing): StoreListing =>
    listing.developer === company.name
      ? { ...listing, iconUrl: `${new URL(c.req.url).origin}/icons/${listing.id}/512x512bb.png` }
      : listing;
  let searches: number[] = [];

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/lookup', (c) => {
    const ids = (c.req.query('id') ?? '').split(',');
    const found = listed().filter(({ id }) => ids.includes(id));
    return answer(
      c,
      found.map((listing) => withIcon(c, listing)),
    );
  });
  app.get('/search', (c) => {
    const now = Date.now();
    searches = [...searches.filter((time) => time > now - 60_000), now];
    if (searches.length > SEARCHES_A_MINUTE) return c.text('', 403);
    const limit = Math.min(Number(c.req.query('limit') ?? 50), 200);
    return answer(c, searchListings(listed(), c.req.query('term') ?? '').slice(0, limit));
  });
  app.get('/WebObjects/MZSearchHints.woa/wa/hints', (c) => {
    const storefront = c.req.header('x-apple-store-front');
    const terms = storefront ? suggestionsFor(listed(), c.req.query('term') ?? '') : [];
    return c.body(propertyList(terms), 200, { 'content-type': 'text/xml; charset=utf-8' });
  });
  app.get('/pages/:country/app/:id', (c) => {
    const id = c.req.param('id').replace(/^id/, '');
    const country = WORLD.find(({ code }) => code === c.req.param('country').toUpperCase());
    const listing = gone.has(id) ? listings.at(-1) : listings.find((one) => one.id === id);
    if (!listing || !country) return c.text('Not found', 404);
    const similar = listed().filter((one) => one.genre.id === listing.genre.id && one.id !== id);
    const pictures = `${new URL(c.req.url).origin}/pictures`;
    return c.html(productPage(listing, similar.slice(0, 12), country, pictures));
  });
  app.get('/pictures/:id/:place/:size', (c) => {
    const { id, place, size } = c.req.param();
    const listing = listings.find((one) => one.id === id);
    if (!listing) return c.notFound();
    const picture = drawn.getOrInsertComputed(c.req.path, () =>
      appScreen(listing.name, place, size),
    );
    return c.body(new Uint8Array(picture), 200, { 'content-type': 'image/png' });
  });
  app.get('/icons/:id/:size', (c) => {
    const listing = listings.find(({ id }) => id === c.req.param('id'));
    if (!listing) return c.notFound();
    const icon = drawn.getOrInsertComputed(c.req.path, () => appIcon(listing.iconUrl));
    return c.body(new Uint8Array(icon), 200, { 'content-type': 'image/png' });
  });
  app.get('/:country/rss/customerreviews/:id/:page/:sort/json', (c) => {
    const value = (name: string) => c.req.param(name)?.split('=')[1] ?? '';
    const reviewed = company.apps.find((one) => one.appleId === value('id'));
    const country = (c.req.param('country') ?? '').toUpperCase();
    const reviews = reviewed
      ? reviewsOf(company, reviewed, 'apple').filter((review) => review.country.code === country)
      : [];
    // Who writes more helps more.
    if (value('sort') === 'mostHelpful') reviews.sort((a, b) => b.text.length - a.text.length);
    const from = (Number(value('page')) - 1) * REVIEWS_A_PAGE;
    const entry = reviews.slice(from, from + REVIEWS_A_PAGE).map((review) => ({
      id: { label: publicNumberOf(review) },
      author: { name: { label: review.author } },
      updated: { label: `${review.day}T08:00:00-07:00` },
      'im:rating': { label: String(review.rating) },
      'im:version': { label: review.version },
      title: { label: review.title },
      content: { label: review.text, attributes: { type: 'text' } },
    }));
    // The feed leaves an empty list out and a single review bare.
    return c.json({ feed: entry.length > 1 ? { entry } : entry[0] ? { entry: entry[0] } : {} });
  });
  app.get('/charts/:country/apps/:chart/100/apps.json', (c) => {
    const { country, chart } = c.req.param();
    const [own, others] = [company.apps.length, listed()];
    const results = others.slice(own, own + CHART_LENGTH).map(chartEntry);
    for (const one of company.apps) {
      const place = Math.floor(
        noise(`chart|${country}|${chart}|${one.index}`) * CHART_LENGTH * 1.6,
      );
      const listing = listings.find(({ id }) => id === one.appleId);
      if (place < CHART_LENGTH && listing) results[place] = chartEntry(listing);
    }
    return c.json({ feed: { country, results } });
  });
  const service = await startService(app, (status) => ({ errorMessage: `Status ${status}` }));
  return {
    ...service,
    listings,
    gone,
    variables: addressVariables({
      'app-store-lookup': service.address,
      'app-store-suggestions': service.address,
      'app-store-pages': `${service.address}/pages`,
      'app-store-images': service.address,
      'app-store-charts': `${service.address}/charts`,
    }),
  };
}

const answer = (c: Context, found: readonly StoreListing[]) =>
  c.json({ resultCount: found.length, results: found.map(recordOf) });

/** The feed names no genres, though it has a place for them. */
const chartEntry = ({ id, name, developer }: StoreListing) => ({
  id,
  name,
  artistName: developer,
  genres: [],
});

function propertyList(terms: readonly string[]): string {
  const hints = terms.map((term) => {
    const text = term.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    const link = `https://search.example/search?term=${encodeURIComponent(term)}`;
    return `<dict><key>term</key><string>${text}</string><key>url</key><string>${link}</string></dict>`;
  });
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict><key>title</key><string>Suggestions</string><key>hints</key><array>${hints.join('')}</array></dict></plist>`;
}

function recordOf(listing: StoreListing): Record<string, unknown> {
  const [newest] = listing.versions;
  return {
    kind: 'software',
    wrapperType: 'software',
    trackId: Number(listing.id),
    trackName: listing.name,
    trackViewUrl: `https://apps.apple.com/us/app/id${listing.id}`,
    bundleId: listing.bundleId,
    artistName: listing.developer,
    sellerName: listing.developer,
    artworkUrl100: listing.iconUrl,
    artworkUrl512: listing.iconUrl,
    averageUserRating: listing.rating,
    userRatingCount: listing.ratings,
    primaryGenreName: listing.genre.name,
    primaryGenreId: Number(listing.genre.id),
    genres: [listing.genre.name],
    genreIds: [listing.genre.id],
    description: listing.description,
    version: newest?.version,
    releaseNotes: newest?.notes,
    currentVersionReleaseDate: `${newest?.day}T08:00:00Z`,
    releaseDate: `${listing.versions.at(-1)?.day}T08:00:00Z`,
    price: listing.usdPrice,
    formattedPrice: listing.usdPrice > 0 ? `$${listing.usdPrice}` : 'Free',
    currency: 'USD',
    // The largest have translated their pages.
    languageCodesISO2A: LANGUAGES.slice(0, listing.ratings > 20_000 ? LANGUAGES.length : 3),
    screenshotUrls: [],
    ipadScreenshotUrls: [],
  };
}
