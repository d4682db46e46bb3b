/**
 * The public Google Play: pages that carry their data as lists without names, and the address at which
 * they ask for more.
 */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import {
  listingsOf,
  type StoreListing,
  searchListings,
  suggestionsFor,
} from './app-store-listings.ts';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';
import { WORLD } from './world.ts';

/** `id` is the package name. */
type PlayListing = StoreListing;

export type GooglePlayStoreService = DemoService & {
  variables: Record<string, string>;
  /** As the store shows them from now on: a change stands at once. */
  listings: PlayListing[];
  /** The questions to `batchexecute`, as they came. */
  questions: string[];
};

const FIRST_PAGE = 30;
/** By this cookie the store knows a visitor again. */
export const VISIT = 'NID=made-up-visit';

/** Under these names the store knows its charts and its categories. */
const CHARTS = ['topselling_free', 'topselling_paid', 'topgrossing'];
const categoryOf = ({ genre }: PlayListing) => genre.name.toUpperCase().replaceAll(' ', '_');

export async function startGooglePlayStore(company: Company): Promise<GooglePlayStoreService> {
  const listings = playListings(company);
  const questions: string[] = [];
  const app = new Hono<{ Bindings: HttpBindings }>();

  app.get('/store/apps/details', (c) => {
    const listing = listings.find(({ id }) => id === c.req.query('id'));
    if (!listing) return c.text('<title>Not Found</title>', 404);
    const collection = `/store/apps/collection/cluster?clp=${listing.id}`;
    return page(c, {
      'ds:3': ['a block without anything of the app'],
      'ds:5': nested([[1, 2], detailsOf(listing, c.req.query('gl') ?? 'US')]),
      'ds:7': nested(
        [[1, 1, 0, 21, 1, 0], 'Similar apps'],
        [[1, 1, 0, 21, 1, 2, 4, 2], collection],
      ),
    });
  });
  app.get('/store/apps/collection/cluster', (c) => {
    const found = similarTo(listings, c.req.query('clp') ?? '').slice(0, FIRST_PAGE);
    return page(c, { 'ds:3': nested([[0, 1, 0, 21, 0], found.map(inCollection)]) });
  });
  app.get('/store/search', (c) => {
    const term = c.req.query('q') ?? '';
    const [best, ...others] = searchListings(listings, term);
    // The app that is plainly meant stands on a card of its own.
    const isMeant = best?.name.toLowerCase() === term.trim().toLowerCase();
    const results = isMeant ? others : [best, ...others].filter((one) => one !== undefined);
    const next = FIRST_PAGE + Number(isMeant);
    return page(c, {
      'ds:1': [],
      'ds:4': nested(
        [[0, 1, 0, 23], isMeant && best ? cardOf(best) : null],
        [[0, 1, 1, 22, 0], results.slice(0, FIRST_PAGE).map(inSection)],
        [[0, 1, 1, 22, 1, 3, 1], results.length > FIRST_PAGE ? `${next}|${term}` : null],
      ),
    });
  });
  app.post('/_/PlayStoreUi/data/batchexecute', async (c) => {
    const asked = String((await c.req.parseBody())['f.req']);
    questions.push(asked);
    const [[[name, question]]] = JSON.parse(asked);
    const isSameVisit = c.req.header('cookie')?.includes(VISIT) ?? false;
    const answer = answerTo(name, JSON.parse(question), listings, isSameVisit);
    if (answer === undefined) return c.text('', 400);
    const parts = JSON.stringify([
      ['wrb.fr', name, JSON.stringify(answer), null, null, null, 'generic'],
    ]);
    const hasLengths = c.req.query('rt') === 'c';
    return c.text(`)]}'\n\n${hasLengths ? `${parts.length}\n${parts}\n` : parts}`);
  });

  const service = await startService(app, () => '<html>Our systems have detected unusual traffic.');
  return {
    ...service,
    listings,
    questions,
    variables: addressVariables({ 'google-play-store': service.address }),
  };
}

function playListings(company: Company): PlayListing[] {
  return listingsOf(company).flatMap((listing) => {
    const own = company.apps.find(({ appleId }) => appleId === listing.id);
    if (own && !own.packageName) return [];
    const id = own?.packageName ?? `${listing.bundleId}.v${Number(listing.id) % 1000}`;
    return [{ ...listing, id, bundleId: id }];
  });
}

function answerTo(
  name: string,
  question: unknown[],
  listings: PlayListing[],
  isSameVisit: boolean,
): unknown {
  const [[, first, second, last]] = question as [unknown[]];
  if (name === 'IJ4APc') {
    const terms = suggestionsFor(listings, String((first as string[])[0]));
    return terms.length > 0 ? [[terms.map((term) => [term])]] : null;
  }
  if (name === 'qnKhOb') {
    const [from = '0', term = ''] = String(last).split('|');
    // A visitor whom the store doesn't know sees the list from its beginning.
    const start = isSameVisit ? Number(from) : 0;
    const found = searchListings(listings, term);
    const next = start + 100;
    return nested(
      [[0, 0, 0], found.slice(start, next).map(inFurtherPage)],
      [[0, 0, 7, 1], next < found.length ? `${next}|${term}` : null],
    );
  }
  const [, chart, category] = second as [number, string, string];
  if (name !== 'vyAe2' || !CHARTS.includes(chart)) return undefined;
  const charted = listings
    .filter((one) => categoryOf(one) === category)
    .filter(({ usdPrice }) => chart !== 'topselling_paid' || usdPrice > 0)
    .sort((one, other) => other.ratings - one.ratings);
  return nested([[0, 1, 0, 28, 0], charted.slice(0, 50).map(inSection)]);
}

function similarTo(listings: readonly PlayListing[], id: string): PlayListing[] {
  const genre = listings.find((one) => one.id === id)?.genre.id;
  return listings
    .filter((one) => one.genre.id === genre && one.id !== id)
    .sort((one, other) => other.ratings - one.ratings);
}

/** Lists within lists, with nothing where nothing was said. */
function nested(...members: [place: readonly number[], value: unknown][]): unknown[] {
  const whole: unknown[] = [];
  for (const [place, value] of members) {
    let list = whole;
    for (const index of place.slice(0, -1)) {
      if (!Array.isArray(list[index])) list[index] = [];
      list = list[index] as unknown[];
    }
    list[place.at(-1) ?? 0] = value;
  }
  return whole;
}

function detailsOf(listing: PlayListing, countryCode: string): unknown[] {
  const [newest] = listing.versions;
  const { currency, unitsPerUsd } = WORLD.find(({ code }) => code === countryCode) ?? {
    currency: 'USD',
    unitsPerUsd: 1,
  };
  const price = Math.round(listing.usdPrice * unitsPerUsd * 100) * 10_000;
  const screenshots = Array.from({ length: listing.screenshots.phone }, (_, place) =>
    nested([[3, 2], `https://pictures.example/${listing.id}/phone-${place + 1}`]),
  );
  return nested(
    [[0, 0], listing.name],
    [[10, 0], 'Jan 4, 2024'],
    [[51], [null, [null, [], [], [], [], []]]],
    [
      [51, 0],
      [listing.rating.toFixed(1), listing.rating],
    ],
    [[51, 2, 1], listing.ratings],
    [[51, 3, 1], Math.round(listing.ratings / 20)],
    [
      [57, 0, 0, 0, 0, 1, 0],
      [price, currency, price > 0 ? `${currency} ${price / 1e6}` : ''],
    ],
    [[68, 0], listing.developer],
    [[68, 1, 4, 2], `/store/apps/developer?id=${encodeURIComponent(listing.developer)}`],
    [[72, 0, 1], `${listing.description}<br>Works offline &amp; at sea.`],
    [[73, 0, 1], listing.subtitle],
    [[78, 0], screenshots],
    [[79, 0, 0, 0], listing.genre.name],
    [[79, 0, 0, 2], categoryOf(listing)],
    [[95, 0, 3, 2], listing.iconUrl],
    [[140, 0, 0, 0], newest?.version],
    [[144, 1, 1], newest?.notes],
    [[145, 0, 1, 0], Date.parse(`${newest?.day}T08:00:00Z`) / 1000],
  );
}

const inCollection = (listing: PlayListing) =>
  nested(
    [[0, 0], listing.id],
    [[1, 3, 2], listing.iconUrl],
    [[3], listing.name],
    [[4], [listing.rating.toFixed(1), listing.rating]],
    [
      [8, 1, 0],
      [listing.usdPrice * 1e6, 'USD'],
    ],
    [[10, 4, 2], `/store/apps/details?id=${listing.id}`],
    [[13, 1], listing.subtitle],
    [[14], listing.developer],
  );

const inSection = (listing: PlayListing) => [inCollection(listing)];

const inFurtherPage = (listing: PlayListing) =>
  nested(
    [[1, 1, 0, 3, 2], listing.iconUrl],
    [[2], listing.name],
    [
      [4, 0, 0],
      [listing.developer, nested([[4, 2], `/store/apps/dev?id=${listing.developer}`])],
    ],
    [
      [6, 0, 2, 1],
      [listing.rating.toFixed(1), listing.rating],
    ],
    [[9, 4, 2], `/store/apps/details?id=${listing.id}`],
    [[12, 0], listing.id],
  );

const cardOf = (listing: PlayListing) =>
  nested(
    [[16, 2], detailsOf(listing, 'US')],
    [[16, 3, 12, 0, 0], listing.id],
    [[17, 0, 0, 4, 2], `/store/apps/details?id=${listing.id}`],
    [
      [17, 0, 2, 0, 1, 0],
      [listing.usdPrice * 1e6, 'USD'],
    ],
  );

/** The list of similar apps is known to the page by the question that it answers. */
const QUESTIONS = `; var AF_dataServiceRequests = {'ds:7' : {id:'ag2B9c',request:[[1]]}}; var AF_initDataChunkQueue = [];`;

function page(c: Context, blocks: Record<string, unknown>): Response | Promise<Response> {
  const scripts = Object.entries(blocks).map(([key, data], place) => {
    const text = JSON.stringify(data).replaceAll('<', '\\u003c');
    return `<script nonce="n">AF_initDataCallback({key: '${key}', hash: '${place + 1}', data:${text}, sideChannel: {}});</script>`;
  });
  c.header('Set-Cookie', `${VISIT}; path=/; HttpOnly`);
  return c.html(
    `<!doctype html><html><head><script>var a = 1${QUESTIONS}</script></head><body>${scripts.join('')}</body></html>`,
  );
}
