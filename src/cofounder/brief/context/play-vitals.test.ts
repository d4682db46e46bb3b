import { beforeEach, expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { collectPlayVitalsSummary, formatPlayVitals, summarizePlayVitals } from './play-vitals.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

/** Rates of some days, the last one that of yesterday. */
const daysOf = (column: string, rates: (number | null)[]) =>
  rates.map((rate, index) => ({
    metric_date: isoDaysAgo(rates.length - index),
    crash_rate: null,
    user_perceived_crash_rate: null,
    anr_rate: null,
    user_perceived_anr_rate: null,
    [column]: rate,
  }));

test.each([
  [
    'user_perceived_crash_rate',
    [...Array(7).fill(0.01), ...Array(7).fill(0.0109)],
    "- User-perceived crash rate: latest 1.09% | 7d avg 1.09% vs prior 7d 1.00% (+9%) | below Google's 1.09% bad-behavior threshold",
  ],
  [
    'user_perceived_anr_rate',
    [0, 0.004, 0.006, null],
    "- User-perceived ANR rate: latest 0.60% | 7d avg 0.33% | below Google's 0.47% bad-behavior threshold",
  ],
  [
    'crash_rate',
    [...Array(7).fill(0), ...Array(7).fill(0.02)],
    '- Crash rate: latest 2.00% | 7d avg 2.00% vs prior 7d 0.00%',
  ],
])('%s', (column, rates, line) => {
  const summary = summarizePlayVitals('com.a', daysOf(column, rates));
  expect(summary && formatPlayVitals(summary).split('\n')).toEqual([
    `## Google Play vitals — this app (com.a, through ${isoDaysAgo(1)}; AUTHORITATIVE)`,
    line,
  ]);
});

test("an App Store app is told of its Android build's", async () => {
  const ownerEmail = 'ida@example.com';
  const userId = '00000000-0000-4000-8000-000000000001';
  const app = { platform: 'apple', storeAppId: '1', ownerEmail, appId: '1' } as const;
  expect(await collectPlayVitalsSummary(app)).toBeNull();

  const product = { user_id: userId, product_group_id: crypto.randomUUID() };
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '1', metric_date: isoDaysAgo(1) });
  await client.from('user_apps').insert([
    { ...product, app_id: 1, platform: 'ios' },
    { ...product, app_id: 2, platform: 'Android', store_app_id: 'com.a' },
  ]);
  const rows = daysOf('user_perceived_crash_rate', [0.02]);
  await client
    .from('google_play_vitals_daily')
    .insert(rows.map((row) => ({ ...row, owner_email: ownerEmail, package_name: 'com.a' })));
  const summary = await collectPlayVitalsSummary(app);
  expect(summary && formatPlayVitals(summary)).toMatch(
    /the Android sibling \(com\.a.*\n.*ABOVE Google's 1\.09% bad-behavior threshold — Play may/,
  );
});
