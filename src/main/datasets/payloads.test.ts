import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'payloads-')));
let analytics: typeof import('./store-analytics.ts');
let play: typeof import('./google-play/analytics.ts');
let appStore: typeof import('./app-store-connect/rows.ts');

const window = { from: '2026-01-01', to: '2026-01-31' };

beforeAll(async () => {
  const { appStoreDb } = await import('./app-store-connect/tables.ts');
  const { googlePlayDb } = await import('./google-play/tables.ts');
  analytics = await import('./store-analytics.ts');
  play = await import('./google-play/analytics.ts');
  appStore = await import('./app-store-connect/rows.ts');
  expect(analytics.getStoreAnalyticsPayload({ appId: '1', ...window }).cacheAvailable).toBe(false);
  expect(play.listGooglePlayPackages()).toEqual([]);

  appStoreDb().exec(`
    INSERT INTO asc_daily_metrics (app_apple_id, metric_date, downloads, revenue, iap_count, subscriptions)
      VALUES ('1', '2026-01-02', 30, 12.5, 3, 8), ('1', '2026-01-01', 20, 7.5, 1, 9),
        ('1', '2025-12-31', 99, 99, 9, 9), ('2', '2026-01-01', 5, 5, 5, 5);
    INSERT INTO asc_analytics_daily_metrics (app_apple_id, metric_date, impressions_unique)
      VALUES ('1', '2026-01-01', 12345);
    INSERT INTO asc_analytics_source_metrics
      (app_apple_id, metric_date, source, impressions_unique, page_views_unique)
      VALUES ('1', '2026-01-01', 'App Store search', 100, 25),
        ('1', '2026-01-01', 'Web referrer', 10, 40), ('1', '2026-01-01', '', 1, 0);
    INSERT INTO asc_country_metrics VALUES ('1', '2026-01-01', 'DE', 4, 1), ('1', '2026-01-02', 'US', 9, 2);`);
  googlePlayDb().exec(`
    INSERT INTO google_play_daily_metrics (package_name, metric_date, installs, mau, crash_rate)
      VALUES ('com.a', '2026-01-01', 7, 70, 0.5), ('com.a', '2026-01-02', 0, NULL, 0.5);
    INSERT INTO google_play_store_performance_daily VALUES ('com.a', '2026-01-02', 4, 20, 0.2);
    INSERT INTO google_play_vitals_daily (package_name, metric_date, crash_rate, distinct_users)
      VALUES ('com.a', '2026-01-01', 0.01, 100), ('com.a', '2026-01-03', 0.03, 201),
        ('com.b', '2026-01-03', 0.03, 1);
    INSERT INTO google_play_store_performance_breakdowns
      (package_name, metric_date, breakdown, search_term, store_listing_acquisitions, store_listing_visitors)
      VALUES ('com.a', '2026-01-02', 'search_term', 'tide', 9, 6);`);
});

test('an App Store app: search and browse count as impressions, every source is listed', () => {
  const payload = analytics.getStoreAnalyticsPayload({ appId: '1', ...window });
  expect(payload.totals).toMatchObject({
    downloads: 50,
    proceeds: 20,
    impressions: 100,
    page_views: 25,
    subscriptions: 8,
    // Both from everywhere, on the one day of which the visits are known.
    conversion_rate: 20 / 65,
    proceeds_per_impression: 7.5 / 111,
  });
  expect(payload.series.map((point) => point.metric_date)).toEqual(['2026-01-01', '2026-01-02']);
  expect(payload.countries.map((row) => row.country)).toEqual(['US', 'DE']);
  expect(payload.sources).toEqual([
    { source: 'App Store search', impressions: 100, page_views: 25, conversion_rate: 0.25 },
    { source: 'Web referrer', impressions: 10, page_views: 40, conversion_rate: 1 },
    { source: 'Unavailable', impressions: 1, page_views: 0, conversion_rate: 0 },
  ]);
});

test('days that a sync could not read are unknown, until one reads them', () => {
  const missing = ['2026-01-02', '2026-01-05'].map((day) => ({ appId: '', day }));
  appStore.noteMissingAscDays('asc_daily_metrics', '2026-01-01', missing);
  const read = () => analytics.getStoreAnalyticsPayload({ appId: '1', ...window });
  expect(read().missing).toEqual([{ table: 'asc_daily_metrics', days: ['2026-01-05'] }]);
  expect(read().series.at(-1)).toMatchObject({ downloads: null, impressions: 0 });
  appStore.noteMissingAscDays('asc_daily_metrics', '2026-01-05', []);
  expect(read().missing).toEqual([]);
});

test('an app without days in the window has no figures, and Google Play is not asked', () => {
  const payload = analytics.getStoreAnalyticsPayload({ appId: '1', from: '2020', to: '2021' });
  expect(payload).toMatchObject({ cacheAvailable: false, series: [] });
});

test('a Play package: listing acquisitions stand for missing installs, vitals for rates', () => {
  expect(analytics.getStoreAnalyticsPayload({ appId: 'com.a', ...window }).totals).toMatchObject({
    downloads: 11,
    impressions: 20,
  });
  const payload = play.getGooglePlayAnalyticsPayload({ packageName: 'com.a', ...window });
  expect(payload.totals).toMatchObject({
    installs: 11,
    mau: 70,
    avg_daily_users: 151,
    conversion_rate: 0.2,
  });
  expect(payload.series.map((point) => point.crash_rate)).toEqual([0.01, 0.5, 0.03]);
  expect(payload.searchTerms).toEqual([
    { label: 'tide', visitors: 6, acquisitions: 9, conversion_rate: 1 },
  ]);
  expect(play.listGooglePlayPackages()).toEqual([
    { packageName: 'com.a', rows: 5, totalInstalls: 7, latestDate: '2026-01-03' },
    { packageName: 'com.b', rows: 1, totalInstalls: 0, latestDate: '2026-01-03' },
  ]);
});

test.each([
  [{ from: '2026-01-01', to: '2026-01-05' }, 'custom range'],
  [{ from: '2026-01-01' }, 'last 30 days'],
  [{ allTime: true }, 'all cached data'],
  [{ days: 7.9 }, 'last 7 days'],
  [{ days: Number.NaN }, 'last 30 days'],
])('the window of %j is the %s', (query, label) => {
  expect(analytics.resolveStoreAnalyticsWindow('1', query).label).toBe(label);
});
