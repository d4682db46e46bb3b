import { expect, test } from 'vitest';
import { setComposeHandoff, takeComposeHandoff } from './handoff.ts';
import { parseSocialMediaPath, socialComposeHref } from './paths.ts';

test.each([
  ['', { section: 'hub' }],
  ['/?tab=posts', { section: 'hub', search: { tab: 'posts' } }],
  ['/posts/p1/edit', { section: 'post-edit', postId: 'p1' }],
  ['/posts/p1', { section: 'hub' }],
  ['/accounts?tab=x', { section: 'hub' }],
  ['/accounts/pinterest/more', { section: 'platform', platform: 'pinterest' }],
  ['/whatever?x=1&x=2&y=a+b', { section: 'hub', search: { x: '2', y: 'a b' } }],
])('the path …/social-media%s has its page', (rest, target) => {
  expect(parseSocialMediaPath(`/dashboard/social-media${rest}`)).toEqual(target);
});

test('other areas have no page here', () => {
  expect(parseSocialMediaPath('/dashboard/growth')).toBeNull();
});

test('the way to the compose page names a time or a day, and comes back as it was', () => {
  const at = new Date(2026, 2, 5, 9, 0);
  expect(socialComposeHref()).toBe('/dashboard/social-media/compose');
  const href = socialComposeHref({ platform: 'twitter', account: 'a 1', at, day: '2026-03-06' });
  expect(parseSocialMediaPath(href)).toEqual({
    section: 'compose',
    search: { platform: 'twitter', account: 'a 1', at: '2026-03-05T09:00' },
  });
  expect(socialComposeHref({ day: at })).toMatch(/day=2026-03-05$/);
});

test('what another area hands over is taken once', () => {
  setComposeHandoff({ media: [], caption: 'first' });
  setComposeHandoff({ media: [], caption: 'second' });
  expect(takeComposeHandoff()).toMatchObject({ caption: 'second' });
  expect(takeComposeHandoff()).toBeNull();
});
