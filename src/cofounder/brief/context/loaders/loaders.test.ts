import { beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import type { KeywordMover } from '#common/keyword-movers.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { formatMissions, formatProductView, formatTrackedKeywords } from '../blocks.ts';
import { productWeek } from '../product-week.ts';
import { staleDataGapReason, staleFiguresNote } from './figure-notes.ts';
import { excludeOwnApps, reconcileKeywordMovers } from './own-and-tracked.ts';
import { loadRecentMissions } from './recent-missions.ts';
import { loadSiblingPlatformSnapshot } from './sibling-platform.ts';
import { loadStaleActions } from './stale-actions.ts';
import { gapCause } from './sync-trouble.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const ownerEmail = 'ida@example.com';
const userId = '00000000-0000-4000-8000-000000000001';

test('the other store is told of, and what nobody could read isn’t nothing', async () => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const product = { user_id: userId, product_group_id: crypto.randomUUID() };
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '1', metric_date: isoDaysAgo(1), downloads: 30 });
  await client.from('user_apps').insert([
    { ...product, app_id: 1, platform: 'ios', app_name: 'Tides' },
    { ...product, app_id: 2, platform: 'android', store_app_id: 'com.a', app_name: 'Tides' },
  ]);
  await client.from('google_play_daily_metrics').insert({
    owner_email: ownerEmail,
    package_name: 'com.a',
    metric_date: isoDaysAgo(1),
    installs: 40,
  });
  const since = new Date(Date.now() - 86_400_000);
  const context = { ownerEmail, appId: '1', platform: 'apple', country: 'us', userId } as const;
  const sibling = await loadSiblingPlatformSnapshot(context, since);
  expect(sibling).toMatchObject({
    platform: 'google',
    storeAppId: 'com.a',
    metrics: { downloads7d: 40, revenueTracked: false },
    recentReviews: [],
    keywordMovers: null,
  });
  const back = { ...context, appId: '2', platform: 'google' } as const;
  const apple = await loadSiblingPlatformSnapshot(back, since);
  expect(apple).toMatchObject({ metrics: { downloads7d: 30 }, recentReviews: null });

  if (!sibling || !apple) throw new Error('The stores don’t know each other.');
  const week = productWeek([apple, sibling], null);
  expect(formatProductView(apple, sibling, null, week).split('\n').slice(3, 7)).toEqual([
    '| App Store (1) | 30 | $0.00 | not read |',
    '| Google Play (com.a) | 40 | not tracked (No Play sales report of this period has been imported. Play revenue is unknown, not $0.) | 0 |',
    `Downloads of the product (AUTHORITATIVE; never add up the table's): 70 in 1 of 7 days, ${isoDaysAgo(1)} to ${isoDaysAgo(1)}, which all its stores know.`,
    'Lead store this period: Google Play.',
  ]);
  const paid = (store: typeof apple, revenue7d: number) =>
    ({ ...store, metrics: { ...store.metrics, revenueTracked: true, revenue7d } }) as typeof apple;
  const view = formatProductView(paid(apple, 15_877), paid(sibling, 18_004), 0.85, week);
  expect(view).toContain('| $15303.40 (estimated from its revenue) |');
  expect(view).toContain('Lead store this period: App Store.');
  expect(await loadSiblingPlatformSnapshot({ ...context, appId: '9' }, since)).toBeNull();
});

test('open missions are told of, and those of the last week', async () => {
  const ended = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const row = { owner_email: ownerEmail, app_id: '1', kind: 'asc_localization' };
  await client.from('cofounder_missions').insert(
    [
      { title: 'Old', status: 'completed', completed_at: ended(8) },
      { title: 'Off', status: 'cancelled', completed_at: ended(1) },
      { title: 'Done', status: 'completed', completed_at: ended(6), result_summary: 'Two live.' },
      {
        title: 'Now',
        status: 'running',
        params: { targetLocales: ['de-DE', 'fr-FR'] },
        steps: [{ label: 'Analyse' }, { label: 'Localize' }],
        current_step_index: 5,
      },
    ].map((one) => ({ ...row, ...one, fingerprint: one.title })),
  );
  const text = formatMissions(await loadRecentMissions(ownerEmail, '1'));
  expect(text?.split('\n').slice(3).toSorted()).toEqual([
    '  Outcome: Two live.',
    '- [COMPLETED] Done (asc_localization, aso agent)',
    '- [RUNNING] Now (asc_localization, aso agent) — target locales: de-DE, fr-FR (step 2/2: Localize)',
  ]);
});

test('proposals count as left lying after two days', async () => {
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
  const row = { owner_email: ownerEmail, app_id: '1', action_type: 'linear_issue' };
  await client.from('cofounder_actions').insert(
    [
      { ...row, fingerprint: 'a', payload: { title: 'Fix it' }, created_at: hoursAgo(49) },
      { ...row, fingerprint: 'b', payload: {}, created_at: hoursAgo(47) },
    ].map((one) => ({ ...one, status: 'proposed' })),
  );
  expect(await loadStaleActions(ownerEmail, '1')).toMatchObject([
    { action: 'Fix it', priority: 'medium', staleDays: 2 },
  ]);
});

const mover = (keyword: string): KeywordMover => ({
  keyword,
  rankBefore: 9,
  rankAfter: 2,
  delta: 7,
  volume: null,
});

test('a keyword is told in one place', () => {
  const movers = {
    period: '7d',
    summary: { gainers: 2, losers: 0, newEntries: 2, droppedOut: 0 },
    topGainers: [mover('Tides'), mover('surf')],
    topLosers: [],
    newEntries: [mover('surf '), mover('wind')],
    droppedOut: [],
  };
  const tracked = [
    { keyword: 'tides', country: 'us' },
    { keyword: 'wind', country: 'gb' },
  ];
  const left = reconcileKeywordMovers(movers, tracked, 'us');
  expect([...left.topGainers, ...left.newEntries].map(({ keyword }) => keyword)).toEqual([
    'surf',
    'wind',
  ]);
  const ranks = [20, 12].map((rank, day) => ({ date: isoDaysAgo(5 - day), rank }));
  const keyword = { keyword: 'tides', country: 'us', volumeScore: 40, difficultyScore: null };
  const ranked = { ...keyword, currentRank: 12, rankHistory: ranks };
  const unranked = { ...keyword, currentRank: null, rankHistory: [] };
  expect(formatTrackedKeywords([ranked], 'us')).toBe(
    '## User-Tracked Keywords\n"tides" #12 ↑8 | vol:40',
  );
  expect(formatTrackedKeywords([ranked, { ...unranked, country: 'gb' }], 'us')).toBe(
    '## User-Tracked Keywords (storefronts: US, GB)\n[US] "tides" #12 ↑8 | vol:40\n[GB] "tides" unranked | vol:40',
  );
});

test('own apps compete with nobody', () => {
  const competitors = [{ appId: 'com.a' }, { appId: '5' }];
  expect(excludeOwnApps(competitors, [{ appId: '2', storeAppId: 'com.a' }])).toEqual([
    { appId: '5' },
  ]);
  expect(excludeOwnApps(competitors, [])).toEqual(competitors);
});

test.each([
  ['2026-03-07', null],
  ['2026-03-06T00:00:00Z', 'STALE — newest data is 2026-03-06 (4 days old); the sync fails.'],
  ['soon', null],
  [null, null],
])('figures up to %s', (day, start) => {
  const now = new Date('2026-03-10T23:00:00Z');
  const reason = staleDataGapReason(day, now, 'the sync fails');
  expect(reason?.slice(0, start?.length) ?? null).toBe(start);
  const note = staleFiguresNote('App Store', day, now);
  const detail = 'The sync has not added newer days.';
  expect(note).toEqual(start && { title: 'The App Store figures end on March 6', detail });
});

test('a sync that fails is told as soon as a day may be missing', () => {
  const now = new Date('2026-03-10T08:00:00Z');
  const told = (day: string, cause: string | undefined) =>
    staleFiguresNote('App Store', day, now, cause)?.detail;
  expect(told('2026-03-08', gapCause('Apple refuses the key.', null))).toBe(
    'The sync fails: Apple refuses the key.',
  );
  expect(told('2026-03-08', gapCause(null, new Date().toISOString()))).toBeUndefined();
  expect(told('2026-03-09', gapCause('Apple refuses the key.', null))).toBeUndefined();
});
