import { expect, test, vi } from 'vitest';
import type { LtvRow, SmartLinkStats } from '#common/analytics.ts';
import {
  buildRoasSeries,
  joinChannelRoas,
  joinRoas,
  type SpendRow,
  spendDays,
} from './roas-join.ts';

const spent = (id: string, spend: number, more: Partial<SpendRow> = {}): SpendRow => ({
  ...{ id, name: `Campaign ${id}`, spend, currency: 'usd', installs: 10 },
  ...more,
});
const seen = (key: string | null, installs: number, revenueUsd: number): LtvRow => ({
  ...{ key, installs, revenueUsd, payers: 1, windows: [] },
});

test('spend meets what the SDK saw, and neither loses what the other lacks', () => {
  const { rows, totals } = joinRoas(
    [spent('a', 100), spent('b', 0), spent('other app', 9, { appAdamId: '2' })],
    [seen('a', 8, 123.4), seen('b', 4, 5), seen('unpaid', 2, 7), seen(null, 50, 999)],
    { appAdamId: '1' },
  );
  expect(rows.map(({ id, cpi, roas }) => [id, cpi, roas])).toEqual([
    ['a', 12.5, 1.234],
    ['unpaid', null, null],
    ['b', 0, null],
  ]);
  expect(totals).toEqual({
    ...{ spend: 100, revenueUsd: 135.4, adInstalls: 20, sdkInstalls: 14, roas: 1.354 },
  });
});

test.each([
  ['without spend', [], null, false],
  ['in dollars', [spent('a', 1)], 'USD', false],
  ['in euros', [spent('a', 10, { currency: 'EUR' })], 'EUR', true],
  ['in several', [spent('a', 10), spent('b', 1, { currency: 'EUR' })], 'MIXED', true],
])('currencies: %s', (_, spend, currency, currencyMismatch) => {
  const joined = joinRoas(spend, [seen('a', 5, 20)]);
  expect(joined).toMatchObject({ currency, currencyMismatch });
  expect(joined.totals.roas === null).toBe(currency !== 'USD');
  if (currency === 'EUR') expect(joined.rows[0]).toMatchObject({ cpi: 2, roas: null });
});

const link = (name: string, channel: string, externalId: string | null): SmartLinkStats => ({
  link: {
    ...{ id: name, slug: name, name, campaign: name, channel, externalId },
    ...{ iosUrl: null, androidUrl: null, deepLink: null, webUrl: null },
  },
  clicks: { total: 0, ios: 0, android: 0 },
  installs: 3,
  revenueUsd: 10,
});

test('the campaigns of other networks are known by their links', () => {
  const joined = joinChannelRoas(
    'tiktok_ads',
    [spent('1', 20), spent('2', 30), spent('3', 0)],
    [
      link('Spring', 'tiktok_ads', ' 1 '),
      link('Autumn', 'tiktok_ads', '9'),
      link('Late autumn', 'tiktok_ads', '9'),
      link('Bare', 'tiktok_ads', ' '),
      link('Elsewhere', 'meta_ads', '2'),
    ],
  );
  expect(joined.rows.map(({ name, spend, sdkInstalls }) => [name, spend, sdkInstalls])).toEqual([
    ['Campaign 1', 20, 3],
    ['Autumn, Late autumn', 0, 6],
  ]);
  expect(joined).toMatchObject({
    unlinked: { campaigns: 1, spend: 30 },
    linksWithoutCampaignId: 1,
  });
});

test('the days of the SDK are those of the app', () => {
  const point = { t: '2026-05-01T22:30:00Z', installs: 4, revenueUsd: 5 };
  const days = (timeZone: string) =>
    buildRoasSeries(
      { from: '2026-05-01', to: '2026-05-02' },
      { '2026-05-01': { spend: 7.005, installs: 2.6 } },
      { series: [point], timeZone, since: '2026-04-30T22:00:00Z', until: '2026-05-02T12:00:00Z' },
    ).map(({ day, spend, installs, adInstalls }) => [day, spend, installs, adInstalls]);
  expect(days('Europe/Copenhagen')).toEqual([
    ['2026-05-01', 7.01, 0, 3],
    ['2026-05-02', 0, 4, 0],
  ]);
  expect(days('Nowhere/At all')[0]).toEqual(['2026-05-01', 7.01, 4, 3]);
});

test.each([
  ['today', 'America/Los_Angeles', '2026-05-01', '2026-05-01'],
  ['today', 'Australia/Sydney', '2026-05-02', '2026-05-02'],
  ['7d', 'UTC', '2026-04-25', '2026-05-01'],
  // Where the evening isn't over yet, its day isn't complete.
  ['7d', 'America/Los_Angeles', '2026-04-24', '2026-04-30'],
] as const)('%s in %s is the spend from %s to %s', (range, timeZone, from, to) => {
  vi.useFakeTimers({ now: Date.parse('2026-05-02T04:00:00Z') });
  expect(spendDays(range, timeZone)).toEqual({ from, to });
  vi.useRealTimers();
});
