import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'google-play-rows-')));
let rows: typeof import('./rows.ts');
let store: typeof import('#main/databases/connector-store.ts');
beforeAll(async () => {
  rows = await import('./rows.ts');
  store = await import('#main/databases/connector-store.ts');
});

const day = { package_name: 'com.a', metric_date: '2026-01-05' };
const stored = (table: string) =>
  store.getDb('google_play').prepare(`SELECT * FROM ${table}`).all();

test('reports of several kinds meet in one row, and none clears what another knew', () => {
  rows.upsertGooglePlayDailyMetrics([{ ...day, installs: 10, app_name: 'A' }]);
  rows.upsertGooglePlayDailyMetrics([{ ...day, average_rating: 4.5 }]);
  rows.upsertGooglePlayDailyMetrics([{ ...day, installs: 12, average_rating: null }]);
  expect(stored('google_play_daily_metrics')).toMatchObject([
    { installs: 12, average_rating: 4.5, app_name: 'A', mau: null },
  ]);
});

test('listing figures join the installs of their country', () => {
  rows.upsertGooglePlayCountryMetrics([
    { ...day, country: 'DE', installs: 3, source_object: 'installs.csv' },
  ]);
  const breakdown = {
    ...day,
    breakdown: 'country',
    country: 'DE',
    traffic_source: '',
    search_term: '',
    utm_source: '',
    utm_campaign: '',
    store_listing_acquisitions: 5,
    store_listing_visitors: 20,
    store_listing_conversion_rate: 0.25,
  };
  const copied = rows.mergeStorePerformanceCountryMetrics([
    breakdown,
    { ...breakdown, country: '' },
    { ...breakdown, breakdown: 'search_term', search_term: 'tide' },
  ]);
  expect(copied).toBe(1);
  expect(stored('google_play_country_metrics')).toMatchObject([
    { installs: 3, store_listing_visitors: 20, source_object: 'installs.csv' },
  ]);
});

test('a corrected file takes the place of what it told, and of nothing else', () => {
  const totals = () =>
    stored('google_play_country_metrics').filter((row) => row.package_name === 'com.c');
  const ofDay = (date: string, country: string, figures: object) => ({
    ...{ package_name: 'com.c', metric_date: date, country },
    ...figures,
  });
  rows.upsertGooglePlayCountryMetrics([
    ofDay('2026-01-05', 'DE', { installs: 9 }),
    ofDay('2026-01-05', 'FR', { installs: 4 }),
    ofDay('2026-02-05', 'DE', { installs: 7 }),
  ]);
  rows.upsertGooglePlayCountryMetrics([ofDay('2026-01-05', 'FR', { average_rating: 4.5 })]);
  rows.upsertGooglePlayCountryMetrics([ofDay('2026-01-05', 'AT', { installs: 13 })]);
  expect(totals().map((row) => [row.metric_date, row.country, row.installs])).toEqual([
    ['2026-01-05', 'AT', 13],
    ['2026-01-05', 'FR', null],
    ['2026-02-05', 'DE', 7],
  ]);
});

test('of an edited review the newest text stays, whichever file comes last', () => {
  const review = { package_name: 'com.b', review_id: 'edited' };
  const texts = [
    { review_text: 'after', review_last_modified_at: '2026-03-01T10:00:00.000Z' },
    { review_text: 'before', review_last_modified_at: '2026-01-01T10:00:00.000Z' },
  ];
  for (const text of texts) rows.upsertGooglePlayReviews([{ ...review, ...text }]);
  expect(stored('google_play_reviews')).toMatchObject([{ review_text: 'after' }]);
  store.getDb('google_play').exec('DELETE FROM google_play_reviews');
});

test('a review is replaced whole, and a bad record writes nothing of its call', () => {
  const review = { package_name: 'com.a', review_id: 'r1', star_rating: 5 };
  rows.upsertGooglePlayReviews([{ ...review, developer_reply_text: 'Thanks' }]);
  rows.upsertGooglePlayReviews([review]);
  const broken = { package_name: 'com.a' } as typeof review;
  expect(() => rows.upsertGooglePlayReviews([{ ...review, review_id: 'r2' }, broken])).toThrow();
  expect(stored('google_play_reviews')).toMatchObject([
    { review_id: 'r1', developer_reply_text: null },
  ]);
});

test('only an imported file of the same generation counts as imported', () => {
  const file = {
    bucket: 'b',
    object_name: 'o',
    report_type: 'installs',
    daily_rows: 0,
    country_rows: 0,
    breakdown_rows: 0,
  };
  rows.recordGooglePlayReportImport({ ...file, object_generation: '1', status: 'failed' });
  expect(rows.isGooglePlayReportImported('b', 'o', '1')).toBe(false);
  rows.recordGooglePlayReportImport({ ...file, object_generation: '1', status: 'imported' });
  expect(rows.isGooglePlayReportImported('b', 'o', '1')).toBe(true);
  expect(rows.isGooglePlayReportImported('b', 'o', '2')).toBe(false);
});
