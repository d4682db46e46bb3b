import { expect, test } from 'vitest';
import { externalIdHint, toForm, toInput } from './link-form.ts';

const defaults = { iosUrl: 'https://apps.apple.com/app/id1', androidUrl: '' };

test('blank fields are sent as none, others as they were typed', () => {
  const form = { ...toForm(null, defaults), name: ' Spring ', campaign: 'spring', webUrl: '  ' };
  expect(toInput(form)).toEqual({
    ...{ name: ' Spring ', campaign: 'spring', channel: null, externalId: null },
    ...{ iosUrl: defaults.iosUrl, androidUrl: null, deepLink: null, webUrl: null },
  });
  const saved = { ...toInput(form), id: '1', slug: 'a', iosUrl: null };
  // What was taken out of a link doesn't come back by itself.
  expect(toForm(saved, defaults).iosUrl).toBe('');
});

test.each([
  [null, 'Optional. For ad links'],
  ['apple_ads', 'The Apple Ads campaign id.'],
  ['tiktok_ads', 'The campaign id, for ROAS. TikTok Ads adds ttclid to the URL'],
  ['snap_ads', 'The campaign id, for ROAS.'],
  ['reddit', 'The post URL or id.'],
])('the external id of %s', (channel, hint) => {
  expect(externalIdHint(channel)).toContain(hint);
});
