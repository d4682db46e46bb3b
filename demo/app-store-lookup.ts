/** The App Store's public side: lookup, search, reviews and charts of the made-up company's apps. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import { type Company, type CompanyApp, reviewsOf } from './company.ts';
import { noise } from './noise.ts';
import { type DemoService, startService } from './service.ts';

export type AppStoreLookupService = DemoService & { variables: Record<string, string> };

const REVIEWS_A_PAGE = 50;
const CHART_LENGTH = 100;

export async function startAppStoreLookup(company: Company): Promise<AppStoreLookupService> {
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/lookup', (c) => {
    const ids = (c.req.query('id') ?? '').split(',');
    const found = company.apps.filter((one) => ids.includes(one.appleId));
    return c.json({
      resultCount: found.length,
      results: found.map((one) => recordOf(company, one)),
    });
  });
  app.get('/search', (c) => {
    const words = (c.req.query('term') ?? '').toLowerCase().split(/\s+/);
    const found = company.apps.filter((one) =>
      words.every((word) => `${one.name} ${one.subtitle}`.toLowerCase().includes(word)),
    );
    return c.json({
      resultCount: found.length,
      results: found.map((one) => recordOf(company, one)),
    });
  });
  app.get('/:country/rss/customerreviews/:id/:page/:sort/json', (c) => {
    const value = (name: string) => c.req.param(name)?.split('=')[1] ?? '';
    const listed = company.apps.find((one) => one.appleId === value('id'));
    const country = (c.req.param('country') ?? '').toUpperCase();
    const reviews = listed
      ? reviewsOf(company, listed, 'apple').filter((review) => review.country.code === country)
      : [];
    const from = (Number(value('page')) - 1) * REVIEWS_A_PAGE;
    const entry = reviews.slice(from, from + REVIEWS_A_PAGE).map((review) => ({
      id: { label: review.id },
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
    const results = Array.from({ length: CHART_LENGTH }, (_, place) => ({
      id: String(990_000_000 + place),
      name: `Chart app ${place + 1}`,
    }));
    for (const one of company.apps) {
      const place = Math.floor(
        noise(`chart|${country}|${chart}|${one.index}`) * CHART_LENGTH * 1.6,
      );
      if (place < CHART_LENGTH) results[place] = { id: one.appleId, name: one.name };
    }
    return c.json({ feed: { country, results } });
  });
  const service = await startService(app, (status) => ({ errorMessage: `Status ${status}` }));
  return {
    ...service,
    variables: addressVariables({
      'app-store-lookup': service.address,
      'app-store-charts': `${service.address}/charts`,
    }),
  };
}

function recordOf(company: Company, app: CompanyApp): Record<string, unknown> {
  return {
    kind: 'software',
    wrapperType: 'software',
    trackId: Number(app.appleId),
    trackName: app.name,
    bundleId: app.bundleId,
    artistName: company.name,
    sellerName: company.name,
    artworkUrl100: app.iconUrl,
    artworkUrl512: app.iconUrl,
    averageUserRating: app.averageRating,
    userRatingCount: app.ratingsCount,
    primaryGenreName: app.category,
    genres: [app.category],
    description: `${app.name}: ${app.subtitle}.`,
    version: app.version,
    currentVersionReleaseDate: `${company.lastDay}T08:00:00Z`,
    releaseDate: `${company.firstDay}T08:00:00Z`,
    price: 0,
    formattedPrice: 'Free',
    currency: 'USD',
    languageCodesISO2A: ['EN', 'DE', 'FR'],
    screenshotUrls: [],
  };
}
