import { expect, test } from 'vitest';
import type { ChannelRoasSection, RoasReport } from '#common/analytics.ts';
import {
  appleNotice,
  channelNotice,
  isShownChannel,
  spendFormat,
  unlinkedText,
} from './roas-notices.ts';

const section = {
  connected: true,
  currency: 'USD',
  currencyMismatch: false,
  rows: [],
  unlinked: { campaigns: 0, spend: 0 },
  linksWithoutCampaignId: 0,
} as unknown as ChannelRoasSection;

test.each([
  [{}, undefined],
  [{ connected: false, error: 'expired' }, 'Connect Meta Ads in Integrations'],
  [{ error: 'no answer', currencyMismatch: true }, 'spend from Meta Ads: no answer'],
  [{ currency: 'EUR', currencyMismatch: true }, 'spend is in EUR'],
  [{ currency: 'XXX', currencyMismatch: true }, 'spend is in an unknown currency'],
])('a channel with %j', (told, text) => {
  const notice = channelNotice({ ...section, ...told }, 'Meta Ads');
  expect(notice?.text).toEqual(text && expect.stringContaining(text));
});

test('Apple Ads that isn’t connected is no warning', () => {
  const report = { appleAds: { connected: false }, currencyMismatch: true } as RoasReport;
  expect(appleNotice(report)?.isWarning).toBe(false);
});

test.each([
  [1, 1, '1 campaign with $5.00 spend has no smart link for this app. 1 Meta Ads link has no'],
  [2, 3, '2 campaigns with $5.00 spend have no smart link for this app. 3 Meta Ads links have no'],
  [0, 0, ''],
])('%i campaigns without a link, %i links without a campaign', (campaigns, links, text) => {
  const told = { unlinked: { campaigns, spend: 5 }, linksWithoutCampaignId: links };
  expect(unlinkedText({ ...section, ...told }, 'Meta Ads').startsWith(text)).toBe(true);
  expect(isShownChannel({ ...section, connected: false, ...told })).toBe(links > 0);
});

test('an unknown currency leaves a plain number', () => {
  expect(spendFormat('XXX')(12.345)).toBe('12.35');
  expect(spendFormat('EUR')(12.345)).toBe('€12.35');
});
