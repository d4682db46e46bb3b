import { expect, test } from 'vitest';
import type { AnalyticsFilter, OrganicPost } from '#common/analytics.ts';
import { organicTotals, viewsByBucket } from '../organic/figures.ts';
import { campaignFor } from '../organic/post-texts.ts';
import { bucketLabel } from './chart-metrics.ts';
import { toggleFilter } from './filters.ts';

const only = (dimension: 'country' | 'source', value: string | null): AnalyticsFilter => ({
  dimension,
  value,
});

test('one filter a dimension, and the same one again takes it away', () => {
  const germany = toggleFilter([only('source', 'organic')], only('country', 'DE'));
  expect(germany).toEqual([only('source', 'organic'), only('country', 'DE')]);
  expect(toggleFilter(germany, only('source', null))).toEqual([
    only('country', 'DE'),
    only('source', null),
  ]);
  expect(toggleFilter(germany, only('country', 'DE'))).toEqual([only('source', 'organic')]);
});

test.each([
  ['hour', false, '12 AM'],
  ['day', false, 'May 2'],
  ['day', true, 'Sat, May 2'],
] as const)('a bucket by %s, long: %s', (bucket, isLong, label) => {
  const timeZone = 'Europe/Copenhagen';
  expect(bucketLabel('2026-05-01T22:00:00Z', { bucket, timeZone }, isLong)).toBe(label);
});

function post(publishedAt: string | null, views: number | null, id: string | null = 'p') {
  const metrics = views === null ? null : { views, likes: 0, comments: 0, shares: 0 };
  return { id, publishedAt, metrics, channel: 'x', url: null, externalId: null } as OrganicPost;
}

test('posts count for the bucket in which they appeared', () => {
  const posts = [
    post('2026-05-01T23:00:00Z', 100),
    post('2026-05-02T05:00:00Z', 7),
    post('2026-05-09T05:00:00Z', 1),
    post('2026-05-03T05:00:00Z', null),
    post(null, 50, null),
  ];
  const series = ['2026-05-02', '2026-05-03'].map((day) => ({ t: `${day}T00:00:00Z` }) as never);
  expect(viewsByBucket({ series }, { posts })).toEqual([7, 1]);
  expect(organicTotals({ posts }, Date.parse('2026-05-02'))).toEqual({ posts: 3, views: 8 });
  expect(organicTotals({ posts, totals: { posts: 9, views: 9 } }, 0)).toEqual({
    posts: 9,
    views: 9,
  });
  expect(organicTotals(undefined, 0)).toBeNull();
});

test('a campaign from a post has only what campaigns may have', () => {
  expect(campaignFor({ ...post(null, 0), text: '☕ Café au lait, à Paris!' })).toBe(
    'x-cafe-au-lait-a',
  );
});
