import { expect, test } from 'vitest';
import type { SocialPost } from '#common/social.ts';
import { buildSocialCalendarFeatures, groupAgenda, layoutDayEvents } from './features.ts';

const planned = (id: string, time: string, more: Partial<SocialPost> = {}) =>
  ({
    id,
    content: id,
    status: 'pending',
    scheduled_for: new Date(time).toISOString(),
    created_at: '2026-01-01T00:00:00Z',
    media_assets: [],
    social_media_platform_posts: [],
    ...more,
  }) as SocialPost;

test('a post stands in the calendar once for each of its accounts', () => {
  const to = (...platforms: string[]) => ({
    social_media_platform_posts: platforms.map((platform, at) => ({
      platform,
      status: at === 0 ? 'published' : 'failed',
    })),
  });
  const features = buildSocialCalendarFeatures([
    planned('late', '2026-03-05T12:00', to('tiktok', 'pinterest') as never),
    planned('early', '2026-03-05T09:00'),
    planned('off', '2026-03-05T09:00', { status: 'cancelled' }),
  ]);
  expect(features.map(({ id, platform, isFailed }) => [id, platform, isFailed])).toEqual([
    ['early', null, false],
    ['late:tiktok:0', 'tiktok', false],
    ['late:pinterest:1', 'pinterest', true],
  ]);
});

test('the agenda has today, what comes later, and drafts without a time', () => {
  const features = buildSocialCalendarFeatures([
    planned('yesterday', '2026-03-04T23:59'),
    planned('this morning', '2026-03-05T00:00'),
    planned('tomorrow', '2026-03-06T00:00'),
    planned('idea', '2026-03-05T10:00', { status: 'draft', scheduled_for: null }),
  ]);
  const { today, later, noDate } = groupAgenda(features, new Date('2026-03-05T14:00'));
  expect([today, later, noDate].map((group) => group.map(({ id }) => id))).toEqual([
    ['this morning'],
    ['tomorrow'],
    ['idea'],
  ]);
});

// A post without a picture takes three quarters of an hour.
test.each([
  { times: ['09:00', '09:45'], lanes: ['1/1', '1/1'] },
  { times: ['09:00', '09:30', '09:45'], lanes: ['1/2', '2/2', '1/2'] },
  { times: ['09:00', '09:00', '09:00'], lanes: ['1/3', '2/3', '3/3'] },
  { times: ['09:00', '09:30', '10:15'], lanes: ['1/2', '2/2', '1/1'] },
])('posts at $times stand in the lanes $lanes', ({ times, lanes }) => {
  const posts = times.map((time, index) => planned(String(index), `2026-03-05T${time}`));
  const events = layoutDayEvents(buildSocialCalendarFeatures(posts));
  expect(events.map(({ col, cols }) => `${col + 1}/${cols}`)).toEqual(lanes);
});
