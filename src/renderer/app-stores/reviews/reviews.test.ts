import { expect, test } from 'vitest';
import type { OwnedReview } from '#bridge/reviews.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { joinedPages, mergeAppReviews, olderReviews, type ReviewsResult } from './owned-reviews.ts';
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

const pageOf = (id: string, next: string | null, ...reviews: OwnedReview[]): ReviewsResult => ({
  reviews: reviews.map((review) => ({ ...review, app: { id } as UserApp })),
  nextPages: next ? { [id]: next } : {},
  source: 'local',
  liveCount: 1,
  bulkCount: 7,
  liveError: null,
  failedAppLoads: 0,
});

test('the list ends where a busy app goes on, and its next page takes it further', () => {
  const busy = pageOf('busy', '50', reviewOf('b1', '2026-02-03'), reviewOf('b2', '2026-02-02'));
  const quiet = pageOf('quiet', null, reviewOf('q1', '2026-02-02'), reviewOf('q2', '2026-01-01'));
  const first = mergeAppReviews([busy, quiet].map((value) => ({ status: 'fulfilled', value })));
  const idsOf = (...pages: ReviewsResult[]) => joinedPages({ pages }).reviews.map(({ id }) => id);
  expect(idsOf(first)).toEqual(['b1', 'b2', 'q1']);
  const second = pageOf('busy', null, reviewOf('b3', '2026-01-15'));
  expect(idsOf(first, second)).toEqual(['b1', 'b2', 'q1', 'b3', 'q2']);
});

test('older reviews are asked for of the apps that hold the list back, and the others keep their place', () => {
  const january = (id: string, last: number, first: number) => {
    const days = Array.from({ length: last - first + 1 }, (_, place) => last - place);
    return days.map((day) => reviewOf(`${id}${day}`, `2026-01-${String(day).padStart(2, '0')}`));
  };
  const apps = [
    pageOf('busy', 'b', ...january('busy', 31, 30)),
    pageOf('quiet', 'q', ...['a', 'b', 'c', 'd'].flatMap((name) => january(name, 31, 1))),
    pageOf('done', null, ...january('done', 31, 5)),
  ];
  const first = mergeAppReviews(apps.map((value) => ({ status: 'fulfilled', value })));
  const nextPages = { busy: 'b', quiet: 'q' };
  expect(olderReviews([first])).toEqual({ nextPages, due: ['busy'] });
  expect(olderReviews([pageOf('busy', 'b', ...january('busy', 31, 30))])?.due).toEqual(['busy']);
  expect(olderReviews([pageOf('done', null, reviewOf('d1', '2026-01-01'))])).toBeNull();
});

test('the newest of every app stand together, and one app that fails leaves the others', () => {
  const read = (...reviews: OwnedReview[]): PromiseSettledResult<ReviewsResult> => ({
    status: 'fulfilled',
    value: pageOf('tides', null, ...reviews),
  });
  const refused = { status: 'rejected', reason: new Error('Refused.') } as const;
  const merged = mergeAppReviews([
    read(reviewOf('undated', null), reviewOf('old', '2026-01-01T00:00:00Z')),
    refused,
    read(reviewOf('new', '2026-02-01T00:00:00Z')),
  ]);
  expect(merged.reviews.map(({ id }) => id)).toEqual(['new', 'old', 'undated']);
  expect(merged).toMatchObject({
    nextPages: {},
    liveCount: 2,
    bulkCount: 14,
    liveError: 'Refused.',
    failedAppLoads: 1,
  });
  expect(() => mergeAppReviews([refused, refused])).toThrow('Refused.');
  expect(mergeAppReviews([refused], true)).toMatchObject({ reviews: [], failedAppLoads: 1 });
});
