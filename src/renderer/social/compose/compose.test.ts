import { expect, test } from 'vitest';
import type { SocialPost } from '#common/social.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import {
  type ComposeForm,
  EMPTY_FORM,
  formFromPost,
  payloadOf,
  refusalOf,
  scheduleDefaultForDay,
} from './form.ts';
import { getSocialPostLinkedApp } from './linked-app.ts';
import { mediaSupportWarnings, tweetLength } from './media-rules.ts';

const MB = 2 ** 20;
const file = (mimeType: string, sizeBytes = 1) => ({ mimeType, sizeBytes });
const [PNG, GIF, MP4] = [file('image/png'), file('image/gif'), file('video/mp4')];

test.each([
  { media: [PNG, MP4], twitter: 'takes images or one video', linkedin: 'takes images or one' },
  { media: [GIF, PNG], twitter: 'takes a GIF on its own', linkedin: null },
  { media: Array(5).fill(PNG), twitter: 'takes up to 4 images.', linkedin: null },
  { media: [file('image/png', 6 * MB)], twitter: 'up to 5 MB.', linkedin: 'up to 5 MB.' },
  { media: [file('video/quicktime')], twitter: null, linkedin: "doesn't support MOV files." },
  { media: [], twitter: null, linkedin: null },
])('$media.length media are warned of before they are refused', ({ media, ...expected }) => {
  const warnings = mediaSupportWarnings(['linkedin', 'twitter', 'twitter', 'tiktok'], media);
  for (const [platform, part] of Object.entries(expected)) {
    const found = warnings.filter((warning) => warning.platform === platform);
    expect(found).toEqual(part ? [{ platform, message: expect.stringContaining(part) }] : []);
  }
});

test.each([
  ['plain words', 11],
  ['see https://example.com/a/very/long/address/that/goes/on', 27],
  ['日本 👨‍👩‍👧', 7],
])('X counts "%s" as %i', (text, length) => {
  expect(tweetLength(text)).toBe(length);
});

const asset = { id: 'm1', publicUrl: 'https://files.example/m1.png', ...PNG } as never;
const ready: ComposeForm = { ...EMPTY_FORM, content: 'Hello', selectedAccountIds: ['a'] };

test.each([
  { platforms: ['twitter'], form: { content: '  ' }, refused: 'Write post content first.' },
  { platforms: [], form: { selectedAccountIds: [] }, refused: 'Select at least one account.' },
  { platforms: ['twitter'], form: { content: 'x'.repeat(281) }, refused: 'X posts must be 280' },
  { platforms: ['linkedin'], form: { content: 'x'.repeat(281) }, refused: null },
  { platforms: ['tiktok'], form: {}, refused: 'need at least one image or video' },
  { platforms: ['reddit'], form: {}, refused: 'require a subreddit' },
  { platforms: ['pinterest'], form: { mediaAssets: [asset] }, refused: 'require a board' },
  { platforms: ['twitter'], form: { timing: 'schedule' as const }, refused: 'Pick a date' },
])('$platforms refuse: $refused', ({ platforms, form, refused }) => {
  const submit = { form: { ...ready, ...form }, platforms, defaultBoardId: undefined };
  const answer = refusalOf({ ...submit, intent: 'publish' });
  if (refused) expect(answer).toContain(refused);
  else expect(answer).toBeNull();
  const isBlank = form.content === '  ';
  expect(refusalOf({ ...submit, intent: 'draft' })).toBe(isBlank ? refused : null);
});

const post = {
  id: 'p1',
  content: 'Old',
  scheduled_for: 'some day',
  media_ids: ['m0'],
  media_assets: [],
  extra_data: { subreddit: 'apps', board: 'b0', user_app_id: 'u1', slides: [{ heading: 'Hi' }] },
  social_media_platform_posts: [{ account_id: 'a' }, { account_id: '' }],
} as unknown as SocialPost;

test('a post opens as it was saved, and forgets what was taken away', () => {
  expect(formFromPost(post)).toMatchObject({
    selectedAccountIds: ['a'],
    subreddit: 'apps',
    pinterestBoard: 'b0',
    linkedAppId: 'u1',
    timing: 'now',
  });
  const submit = { form: ready, intent: 'draft' as const, defaultBoardId: 'first' };
  expect(payloadOf({ ...submit, platforms: ['twitter'] }, undefined, post)).toMatchObject({
    scheduled_for: null,
    media_ids: [],
    extra: { subreddit: null, user_app_id: null },
  });
  const promoting = { ...submit, form: { ...ready, linkedAppId: 'u1' }, platforms: [] };
  expect(payloadOf(promoting, undefined, post).extra).not.toHaveProperty('user_app_id');
  const form = { ...ready, subreddit: 'R/apps ', redditTitle: ' ' };
  const platforms = ['reddit', 'pinterest'];
  expect(payloadOf({ ...submit, form, platforms }, undefined).extra).toEqual({
    subreddit: 'apps',
    boardId: 'first',
  });
});

test('the pictures of a slideshow are left to its editor, where their texts move with them', () => {
  const form = { ...ready, mediaAssets: [asset] };
  const submit = { form, platforms: [], intent: 'draft' as const, defaultBoardId: undefined };
  const slideshow = { ...post, extra_data: { type: 'tiktok_slideshow' } };
  expect(payloadOf(submit, undefined, slideshow)).not.toHaveProperty('media_ids');
  expect(payloadOf(submit, undefined, post)).toHaveProperty('media_ids', ['m1']);
});

test.each([
  { now: '2026-03-05T08:00', day: '2026-03-05', time: '2026-03-05T09:00' },
  { now: '2026-03-05T14:20', day: '2026-03-05', time: '2026-03-05T15:00' },
  { now: '2026-03-05T23:10', day: '2026-03-04', time: '2026-03-06T00:00' },
])('at $now a post for $day is planned for $time', ({ now, day, time }) => {
  expect(scheduleDefaultForDay(day, new Date(now))).toBe(time);
});

test('the app that a post promotes is found by any of its ids', () => {
  const app = { id: 'u1', app_id: 7, store_app_id: '7', app_name: 'Tidewatch' } as UserApp;
  const linked = (extra_data: object) =>
    getSocialPostLinkedApp({ extra_data } as SocialPost, [app]);
  expect(linked({ app_id: 7 })).toMatchObject({ name: 'Tidewatch', tracked: true });
  expect(linked({ userAppId: 'gone', appName: 'Old' })).toMatchObject({
    name: 'Old',
    tracked: false,
  });
  expect(linked({ app_name: 'Old' })).toBeNull();
});
