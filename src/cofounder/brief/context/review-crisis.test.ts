import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { listOpenSignals } from '../../automation/signals.ts';
import {
  detectReviewCrisis,
  evaluateReviewCrisis,
  formatCrisisSignal,
  recordReviewCrisis,
} from './review-crisis.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const now = Date.now();
const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000).toISOString();
const review = (rating: number, hours = 1, appVersion: string | null = null) => ({
  rating,
  title: null,
  body: 'It crashes.',
  territory: null,
  appVersion,
  reviewCreatedAt: hoursAgo(hours),
});
/** So many good reviews of the days before, and bad ones. */
const before = (good: number, bad: number) => [
  ...Array(good).fill(review(5, 100)),
  ...Array(bad).fill(review(1, 100)),
];

test.each<[string, ReturnType<typeof review>[], boolean | null]>([
  ['three in a day where one was usual', [...Array(3).fill(review(1)), ...before(40, 1)], true],
  [
    'two of ten',
    [...Array(2).fill(review(1)), ...Array(8).fill(review(5)), ...before(80, 8)],
    false,
  ],
  [
    'twelve of an app that had five good ones',
    [...Array(12).fill(review(1)), ...before(5, 0)],
    true,
  ],
  ['the first reviews of an app', Array(12).fill(review(1)), true],
  ['twelve where half of a few were bad', [...Array(12).fill(review(1)), ...before(6, 6)], true],
  [
    'a busy day',
    [...Array(5).fill(review(1)), ...Array(95).fill(review(5)), ...before(57, 3)],
    null,
  ],
  [
    'the ninth day of a wave',
    [
      ...Array(12).fill(review(1)),
      ...Array(84).fill(review(1, 100)),
      ...Array(12).fill(review(1, 180)),
      ...Array(40).fill(review(5, 400)),
    ],
    true,
  ],
  ['a single one', [review(1), review(5), ...before(40, 0)], null],
  ['as bad as always', [...Array(3).fill(review(1)), ...before(10, 30)], null],
  ['a day ago', [review(1, 24), review(1, 24), review(1, 24), ...before(40, 0)], null],
  ['too few to compare with', Array(4).fill(review(1)), null],
])('%s: %o', (_, reviews, isCrisis) => {
  expect(evaluateReviewCrisis(reviews, now)?.isCrisis ?? null).toBe(isCrisis);
});

test('the owner’s reviews of the store tell, and a signal keeps it', async () => {
  const [ownerEmail, userId] = ['ida@example.com', '00000000-0000-4000-8000-000000000001'];
  const app = { platform: 'google', storeAppId: 'com.a', ownerEmail, userId } as const;
  const row = (id: string, star_rating: number, hours: number, text = 'Crashes') => ({
    owner_email: ownerEmail,
    package_name: 'com.a',
    review_id: id,
    star_rating,
    review_text: text,
    reviewer_language: 'de',
    app_version_name: '2.1',
    review_last_modified_at: hoursAgo(hours),
  });
  await client
    .from('google_play_reviews')
    .insert([
      row('a', 1, 2),
      row('b', 1, 3),
      row('c', 1, 4),
      row('none', 0, 1),
      ...Array.from({ length: 12 }, (_, n) => row(`old${n}`, 5, 200)),
    ]);
  const crisis = await detectReviewCrisis(app);
  if (!crisis) throw new Error('Nobody noticed.');
  expect(formatCrisisSignal(crisis).split('\n').slice(0, 7)).toEqual([
    '## 🚨 CRITICAL CRISIS — Review sentiment shift',
    'Last 24h: 3 reviews | 3 one-star (100.0% share)',
    'Baseline (30d, n=12): 0.0% one-star',
    'Affected versions: 2.1',
    '',
    'Negative review excerpts:',
    '  [1★ | de, v2.1] "": Crashes',
  ]);
  await recordReviewCrisis(ownerEmail, '7', crisis);
  await recordReviewCrisis(ownerEmail, '7', crisis);
  expect(await listOpenSignals({ ownerEmail })).toMatchObject([
    { kind: 'review_crisis', severity: 'critical' },
  ]);
  expect(await detectReviewCrisis({ ...app, platform: 'apple', storeAppId: '1' })).toBeNull();
});
