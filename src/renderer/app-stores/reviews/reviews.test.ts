import { expect, test } from 'vitest';
import type { OwnedReview } from '#bridge/reviews.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { mergeAppReviews, type ReviewsResult } from './owned-reviews.ts';
import {
  buildReviewsSourceDetail,
  fullStars,
  shouldOpenPlayConsole,
  territoryFlagCode,
  territoryName,
} from './review-rules.ts';

test.each([
  ['google', 12, 0, '12 from live API (last 7 days)'],
  ['google', 3, 40, '3 recent from API · 40 from local cache'],
  ['google', 0, 1040, '1,040 from local cache'],
  ['google', 0, 0, null],
  ['apple', 12, 40, null],
] as const)('%s reviews, %i live and %i of reports: %s', (platform, liveCount, bulkCount, line) => {
  expect(buildReviewsSourceDetail(platform, { liveCount, bulkCount })).toBe(line);
});

test.each([
  [4.5, 5],
  [4.4, 4],
  [0, 0],
  [7, 5],
])('%d stars are %i full ones', (rating, full) => {
  expect(fullStars(rating)).toBe(full);
});

test.each([
  ['apple', 'AUT', 'AT', 'Austria'],
  ['google', 'de', 'DE', 'German'],
  ['google', 'pt_BR', 'BR', 'Brazilian Portuguese'],
  ['google', 'xx', null, 'xx'],
] as const)(
  '%s reviews from %s show the flag of %s and say %s',
  (platform, territory, code, name) => {
    expect(territoryFlagCode(platform, territory)).toBe(code);
    expect(territoryName(platform, territory)).toBe(name);
  },
);

const reviewOf = (id: string, createdAt: string | null): OwnedReview => ({
  id,
  platform: 'google',
  rating: 5,
  title: null,
  body: '',
  author: 'Kaya',
  createdAt,
  hasReply: false,
  replyText: null,
  replyAt: null,
  appVersion: null,
  territory: null,
  replyable: false,
});

test('only what is too old for an answer leads to the console', () => {
  const today = new Date().toISOString();
  const offers = [today, '2026-01-01T00:00:00Z', null].map((time) =>
    shouldOpenPlayConsole(reviewOf('1', time)),
  );
  expect(offers).toEqual([false, true, true]);
});

test('the newest of every app stand together, and one app that fails leaves the others', () => {
  const app = {} as UserApp;
  const read = (...reviews: OwnedReview[]): PromiseSettledResult<ReviewsResult> => ({
    status: 'fulfilled',
    value: {
      reviews: reviews.map((review) => ({ ...review, app })),
      nextPageToken: '50',
      source: 'local',
      liveCount: 1,
      bulkCount: 7,
      liveError: null,
      failedAppLoads: 0,
    },
  });
  const refused = { status: 'rejected', reason: new Error('Refused.') } as const;
  const merged = mergeAppReviews([
    read(reviewOf('undated', null), reviewOf('old', '2026-01-01T00:00:00Z')),
    refused,
    read(reviewOf('new', '2026-02-01T00:00:00Z')),
  ]);
  expect(merged.reviews.map(({ id }) => id)).toEqual(['new', 'old', 'undated']);
  expect(merged).toMatchObject({
    nextPageToken: null,
    liveCount: 2,
    bulkCount: 14,
    liveError: 'Refused.',
    failedAppLoads: 1,
  });
  expect(() => mergeAppReviews([refused, refused])).toThrow('Refused.');
});
