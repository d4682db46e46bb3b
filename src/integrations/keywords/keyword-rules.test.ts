import { expect, test } from 'vitest';
import { buildGoogleKeywordMovers, buildGoogleVisibility } from './google-play-keywords.ts';
import { listingTerms, withoutOthersBrands } from './keyword-candidates.ts';
import {
  classifyKeyword,
  composeKeywordField,
  diffKeywordFields,
  extractBrandName,
  localeToCountry,
  parseKeywordField,
} from './keyword-field.ts';
import { computeOpportunityScore, estimateMetrics } from './keyword-metrics.ts';
import { rankChange } from './rank-change.ts';

test('a keyword field is compared by its terms, not by their writing', () => {
  expect(parseKeywordField(' Tide , surf,,TIDE,c++,🌊')).toEqual(['Tide', 'surf', 'c++', '🌊']);
  expect(diffKeywordFields('Tide,surf', 'wind, tide')).toEqual({ add: ['wind'], remove: ['surf'] });
  const { value, skipped } = composeKeywordField(
    'tide,Surf,moon',
    [' wind ', 'TIDE', 'harbor times', 'sea'],
    ['surf'],
    18,
  );
  expect(value).toBe('tide,moon,wind,sea');
  expect(skipped).toEqual(['harbor times']);
});

const judged = {
  keyword: 'tide times',
  titleText: 'Tidewatch: Swell & Wind',
  competitorBrands: ['Harbor Tides', 'Go'],
  ownBrand: 'Tidewatch',
  volumeScore: null,
  rank: null,
  tracked: false,
};

test.each([
  [{ keyword: ' … ' }, null],
  [{ keyword: 'harbor tides app' }, 'competitor_brand'],
  // Two letters are in too many words.
  [{ keyword: 'good tides' }, null],
  [{ keyword: 'Harbor Tides', ownBrand: 'harbor tides' }, null],
  [{ keyword: 'Swell' }, 'duplicate_in_title'],
  [{ volumeScore: 5 }, 'not_searched'],
  [{ rank: 51 }, 'low_visibility'],
  [{ tracked: true }, 'low_visibility'],
  [{ rank: 10, volumeScore: 6 }, 'ranking_well'],
  [{ volumeScore: 40 }, 'high_volume'],
  [{ rank: 50 }, 'ranking_well'],
])('%o is judged %s', (given, reason) => {
  expect(classifyKeyword({ ...judged, ...given })?.reason ?? null).toBe(reason);
});

test.each([
  ['de-DE', 'DE'],
  ['pt-BR', 'BR'],
  ['zh-Hant', 'TW'],
  ['es-419', 'MX'],
  ['ja', 'JP'],
  ['en', 'US'],
])('texts in %s are for %s', (locale, country) => {
  expect(localeToCountry(locale)).toBe(country);
});

test('a listing gives its word pairs and words, without names of others', () => {
  const terms = listingTerms('Tidewatch: Tides', 'Swell and wind map for you');
  expect(terms).toEqual(['wind map', 'tidewatch', 'tides', 'swell', 'wind', 'map']);
  expect(extractBrandName('Harbor Tides: Charts')).toBe('Harbor Tides');
  const others = ['Harbor Tides: Charts', 'Wind'];
  expect(withoutOthersBrands(['harbor tides free', 'wind map'], others, 'Wind map')).toEqual([
    'wind map',
  ]);
});

const readings = (...found: [rank: number | null, daysAgo: number][]) =>
  found.map(([rank, days]) => ({
    rank,
    scrapedAt: new Date(Date.now() - days * 86_400_000).toISOString(),
  }));

test.each([
  { of: readings([20, 12], [14, 8], [9, 0]), change: 5, isNew: false },
  { of: readings([20, 3], [9, 0]), change: 11, isNew: false },
  { of: readings([null, 9], [9, 0]), change: null, isNew: true },
  { of: readings([9, 9], [null, 0]), change: null, isNew: false },
  { of: readings([9, 0], [4, 0]), change: null, isNew: false },
  { of: [], change: null, isNew: false },
])('$of.length readings show a change of $change', ({ of, ...expected }) => {
  expect(rankChange(of)).toEqual(expected);
});

test('only notable moves on Google Play count, and visibility goes by the last ranks', () => {
  const rank = (keyword: string, ...ranks: number[]) =>
    ranks.map((one) => ({ keyword, rank: one }));
  const rows = [...rank('tide', 9, 20, 3), ...rank('wind', 8, 12), ...rank('surf', 4, 40)];
  expect(buildGoogleKeywordMovers(rows, '7d')).toMatchObject({
    summary: { gainers: 1, losers: 1 },
    topGainers: [{ keyword: 'tide', rankBefore: 9, rankAfter: 3, delta: 6 }],
    topLosers: [{ keyword: 'surf', delta: -36 }],
  });
  expect(buildGoogleVisibility(rows)).toMatchObject({
    score: 20,
    topContributors: [{ keyword: 'tide' }, { keyword: 'wind' }, { keyword: 'surf' }],
    breakdown: { top3: 1, top10: 1, top30: 2, top100: 3 },
  });
  expect(buildGoogleKeywordMovers([], '7d')).toBeNull();
});

test('many results of known apps mean volume, and their titles difficulty', () => {
  const search = (
    resultCount: number,
    reviews: number | null,
    title: string,
    suggested?: number | null,
  ) => {
    const app = { title, reviews, rating: 4.5, developer: null, iconUrl: null };
    const apps = Array.from({ length: 10 }, (_, place) => ({ ...app, appId: String(place) }));
    return estimateMetrics('tide', { resultCount, apps }, suggested);
  };
  const [known, unknown] = [search(200, 50_000, 'Tide'), search(20, 40, 'Moon')];
  expect(known.volumeScore).toBeGreaterThan(60);
  expect(unknown.volumeScore).toBeLessThan(15);
  expect(known.difficulty).toBeGreaterThan(unknown.difficulty + 30);
  // Google Play tells no reviews, but what it suggests.
  const [suggested, never] = [search(200, null, 'Tide', 1), search(200, null, 'Tide')];
  expect(suggested.volumeScore).toBeGreaterThan(never.volumeScore + 50);
  // The same apps answer what hardly anybody searches for.
  const [wanted, rare] = [search(200, 9000, 'Tide', 2), search(200, 9000, 'Tide', null)];
  expect(wanted.volumeScore).toBeGreaterThan(rare.volumeScore + 30);
  expect(wanted.difficulty).toBe(rare.difficulty);
  expect([2, 8, 30, 80, null].map((rank) => computeOpportunityScore(80, 50, rank))).toEqual([
    8, 24, 40, 28, 20,
  ]);
});
