import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';

// The store's folder is settled when its module loads.
vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'playbook-')));
const RATINGS: Record<string, number | undefined> = { US: 4.3, BR: 4.4, DE: 0 };
vi.mock('#integrations/store-data/app-store-lookup.ts', () => ({
  lookupApp: async (_: string, country: string) =>
    country in RATINGS ? { averageUserRating: RATINGS[country], userRatingCount: 9 } : null,
}));
const { rememberAppBundles, rememberProjectBundles } = await import(
  '#main/datasets/revenuecat/attribution.ts'
);
const { revenueCatDb } = await import('#main/datasets/revenuecat/tables.ts');
const { appleAdsDb } = await import('./tables.ts');
const { getRoasWorkflowPayload } = await import('./playbook.ts');

const window = { from: '2026-01-01', to: '2026-01-31' };
const read = (connected: readonly string[], query = {}) =>
  getRoasWorkflowPayload(
    { hasConnectedCredential: (provider) => connected.includes(provider) },
    { ...window, ...query },
  );
const statuses = async (...connected: string[]) =>
  (await read(connected)).playbook.steps.map(({ status }) => status).join(' ');

test('without any figures the playbook says what to set up, and what waits for it', async () => {
  const { playbook, recommendations, reviewGate, attribution } = await read([], { appId: '1' });
  expect(playbook).toMatchObject({ ready: false, profitabilityAvailable: false });
  expect(recommendations.map(({ type, priority }) => `${type} ${priority}`)).toEqual(
    Array(5).fill('setup high'),
  );
  expect([reviewGate, attribution]).toEqual([null, null]);
  expect(await statuses('revenuecat')).toBe('complete warning incomplete incomplete incomplete');
  expect(await statuses('revenuecat', 'apple_search_ads')).toBe(
    'complete warning complete warning warning',
  );
});

test('once ads and revenue are known it says what pays, what does not, and where the app is disliked', async () => {
  revenueCatDb();
  appleAdsDb().exec(`
    INSERT INTO apple_ads_campaign_daily_metrics (metric_date, campaign_id, campaign_name,
        app_adam_id, status, display_status, countries_or_regions, spend, currency)
      VALUES ('2026-01-02', 'c1', 'Tides', '1', 'ENABLED', 'RUNNING', 'US,BR', 900, 'EUR'),
        ('2026-01-01', 'c2', 'Old file', '1', 'ENABLED', 'RUNNING', '["JP","DE"]', 0, 'EUR'),
        ('2026-01-01', 'c3', 'Held', '1', 'ENABLED', 'PAUSED', 'FR', 0, 'EUR'),
        ('2026-01-01', 'c4', 'Waves', '2', 'ENABLED', 'RUNNING', 'IT', 300, 'EUR');
    INSERT INTO apple_ads_country_daily_metrics
        (metric_date, campaign_id, campaign_name, country_or_region, installs, spend, currency)
      VALUES ('2026-01-02', 'c1', 'Tides', 'US', 10, 100, 'EUR'),
        ('2026-01-02', 'c1', 'Tides', 'BR', 10, 800, 'EUR');
    INSERT INTO apple_ads_keyword_daily_metrics
        (metric_date, campaign_id, campaign_name, keyword_id, keyword, installs, spend, currency)
      VALUES ('2026-01-02', 'c1', 'Tides', 'k1', 'surf', 10, 120.6, 'EUR'),
        ('2026-01-02', 'c1', 'Tides', 'k2', 'moon', 10, 80, 'EUR'),
        ('2026-01-02', 'c4', 'Waves', 'k3', 'surf', 10, 300, 'EUR'),
        ('2026-01-02', 'c3', 'Held', 'k4', 'tide', 0, 500, 'EUR');
    INSERT INTO revenuecat_revenue_daily
        (metric_date, segment_id, segment_name, revenue, project_id, currency)
      VALUES ('2026-01-02', 'keyword:surf:p1', 'surf', 283, 'p1', 'EUR'),
        ('2026-01-02', 'keyword:surf:p2', 'surf', 5000, 'p2', 'EUR'),
        ('2026-01-02', 'campaign:tides:p1', 'Tides', 283, 'p1', 'EUR'),
        ('2026-01-02', 'total:revenue:p1', 'revenue', 1000, 'p1', 'EUR'),
        ('2026-01-02', 'total:proceeds:p1', 'proceeds', 850, 'p1', 'EUR'),
        ('2025-12-24', 'keyword:surf:p1', 'surf', 700, 'p1', 'EUR')`);
  rememberAppBundles(new Map([['1', 'tides']]));
  rememberProjectBundles(new Map([['p1', ['tides']]]));

  const { playbook, recommendations, reviewGate, attribution } = await read(
    ['revenuecat', 'apple_search_ads'],
    { appId: ' 1 ' },
  );
  expect(playbook.ready).toBe(true);
  expect(attribution?.rows).toEqual([
    expect.objectContaining({ keyword: 'surf', totalRevenue: 283 }),
  ]);
  expect(recommendations.map(({ title, detail }) => `${title} | ${detail}`)).toEqual([
    'Scale: surf | ROAS 2.35x with €121 spend.',
    'Pause or bid down: moon | Spent €80 with weak ROAS (0.00x).',
    "BR: rating 4.4 | Rating 4.4 is below 4.5, and ads don't pay there. Consider pausing or removing this country from campaigns.",
    expect.stringMatching(/^JP: rating unknown \| Could not read/),
    expect.stringMatching(/^DE: rating unknown \| Could not read/),
  ]);
  expect(reviewGate?.rows.map((row) => row.country)).toEqual(['JP', 'DE', 'US', 'BR']);

  // Nothing is known of what the other app earns, so its keywords are none to stop.
  const all = await read(['revenuecat', 'apple_search_ads']);
  expect(all.recommendations.map(({ campaign }) => campaign)).toEqual(['Tides', 'Tides']);
});
