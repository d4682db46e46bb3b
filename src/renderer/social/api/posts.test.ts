import { expect, test } from 'vitest';
import type { SocialPost } from '#common/social.ts';
import { lookAgainIn } from './posts.ts';

const now = Date.parse('2026-03-05T09:00:00Z');

test.each([
  { posts: [['published', '08:00']], wait: false },
  { posts: [['pending', '09:20']], wait: 20 * 60_000 },
  { posts: [['pending', '08:59']], wait: 2000 },
  { posts: [['pending', '23:00']], wait: 60 * 60_000 },
  {
    posts: [
      ['pending', '09:20'],
      ['publishing', '08:59'],
    ],
    wait: 2000,
  },
])('a list with $posts is read again after $wait ms', ({ posts, wait }) => {
  const list = posts.map(([status, time]) => ({
    status,
    scheduled_for: `2026-03-05T${time}:00Z`,
  })) as SocialPost[];
  expect(lookAgainIn(list, now)).toBe(wait);
});
