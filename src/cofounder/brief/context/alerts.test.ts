import { expect, test } from 'vitest';
import { spanInWords } from '#common/day-span.ts';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { alertsOf, formatAlerts, headlineWith } from './alerts.ts';
import type { AscMetricsSummary } from './collected-records.ts';
import type { ReviewCrisis } from './review-crisis.ts';

const example = {
  rating: 1,
  title: 'Crashes on start',
  body: 'It closes at once.',
  territory: 'DE',
  appVersion: '2.1.0',
  reviewCreatedAt: '2026-12-30T08:00:00Z',
};
const crisis: ReviewCrisis = {
  reviewCount24h: 13,
  oneStarCount24h: 12,
  oneStarShare24h: 0.92,
  baselineOneStarShare: 0.1,
  baselineSampleSize: 60,
  isCrisis: true,
  affectedVersions: ['2.1.0'],
  examples: [example],
};
const storeOf = (
  downloads7d: number,
  deltaDownloadsPct: number | null,
  { age = 1, unread = [] }: { age?: number; unread?: number[] } = {},
) => {
  const week = { from: isoDaysAgo(age + 6), to: isoDaysAgo(age), days: 7, asked: 7 };
  const series = daysBetween(week.from, week.to).map((date, day) => ({
    date,
    value: unread.includes(day) ? null : downloads7d / 7,
  }));
  const metrics = {
    downloads7d,
    deltaDownloadsPct,
    downloadsWeek: week,
    downloadsMonth: { series },
  };
  return { platform: 'apple' as const, metrics: metrics as AscMetricsSummary, analytics: null };
};
const calm = {
  crisis: null,
  retention: null,
  stores: [storeOf(1200, -12), storeOf(20, -40)],
  staleFigures: [],
};

const lastWeek = spanInWords({ from: isoDaysAgo(7), to: isoDaysAgo(1) });

test('the worst comes first, with its figures and one quotation', () => {
  const alerts = alertsOf({
    crisis,
    retention: { churnCrisisSeverity: 'critical', churnCrisisSummary: 'Five times the usual.' },
    economics: {
      ...{ runwayMonths: 1.8, cashOnHandUsd: 300_000, monthlyBurnUsd: 164_999.05 },
      ...{ paybackMonths: 20, cacUsd: 40 },
    },
    warnings: new Set(['runway_low']),
    stores: [storeOf(13_752, -54.7)],
    staleFigures: [{ title: 'The Google Play figures end on March 6', detail: 'The sync fails.' }],
  });
  expect(alerts.map(({ title, detail }) => `${title} | ${detail}`)).toEqual([
    '12 of 13 reviews in 24 hours gave one star | Version 2.1.0. “Crashes on start: It closes at once.”',
    'Subscribers are leaving much faster than usual | Five times the usual.',
    "The company's money lasts 1.8 months | Runway: $300,000 of cash, and a burn of $164,999 a month.",
    `App Store downloads are down 55% | 13,752 in 7 days, ${lastWeek}.`,
    'The Google Play figures end on March 6 | The sync fails.',
  ]);
  expect(formatAlerts(alerts)).toContain(
    `\n- App Store downloads are down 55%: 13,752 in 7 days, ${lastWeek}.`,
  );
});

test.each([
  ['an ordinary week, and a small one', calm.stores, []],
  ['a fall of long ago', [storeOf(9000, -55, { age: 9 })], []],
  [
    'days that could not be read',
    [storeOf(9000, null, { unread: [2, 3] })],
    [
      `App Store downloads of ${spanInWords({ from: isoDaysAgo(5), to: isoDaysAgo(4) })} could not be read`,
    ],
  ],
])('%s', (_, stores, titles) => {
  const alerts = alertsOf({ ...calm, crisis: { ...crisis, isCrisis: false }, stores });
  expect(alerts.map(({ title }) => title)).toEqual(titles);
});

test.each([
  [
    'the second week after a fall',
    [700, 700, 700, 350, 310],
    ['App Store downloads are still down 56%'],
  ],
  ['a fall of this week', [700, 700, 700, 700, 310], ['App Store downloads are down 56%']],
  ['the week after a rush', [700, 700, 700, 1400, 720], []],
  ['a month later', [700, 310, 310, 310, 310], []],
])('%s is told by what was usual: %o', (_, weeks, titles) => {
  const days = weeks.flatMap((value) => Array<number>(7).fill(value / 7)).slice(-30);
  const series = days.map((value, at) => ({ date: isoDaysAgo(days.length - at), value }));
  const [before = 0, now = 0] = weeks.slice(-2);
  const store = storeOf(now, (now / before - 1) * 100);
  Object.assign(store.metrics, { downloadsMonth: { series } });
  expect(alertsOf({ ...calm, stores: [store] }).map(({ title }) => title)).toEqual(titles);
  // Whoever has said why hears only of what is new.
  const settled = new Set(['asc.downloads']);
  expect(alertsOf({ ...calm, stores: [store], settled })).toHaveLength(
    titles.filter((title) => !title.includes('still')).length,
  );
});

test('proceeds that fall alone are told, too', () => {
  const store = storeOf(1200, 2);
  const { downloadsWeek: revenueWeek } = store.metrics;
  Object.assign(store.metrics, { revenue7d: 4000, deltaRevenuePct: -50.5, revenueWeek });
  expect(alertsOf({ ...calm, stores: [store] })).toMatchObject([
    { title: 'App Store proceeds are down 51%', detail: `$4,000.00 in 7 days, ${lastWeek}.` },
  ]);
});

test('on a day without new figures what is urgent stays first, as something that lasts', () => {
  const slump = [storeOf(13_752, -54.7)];
  const alerts = alertsOf({ ...calm, stores: slump, unchangedSince: 'yesterday' });
  expect(alerts.map(({ title, isUrgent = false }) => [title, isUrgent])).toEqual([
    ['App Store downloads are still down 55%', true],
    ['No new figures since yesterday', false],
  ]);
  const headlines = ['App Store downloads are down 55%', 'No new figures since yesterday'];
  expect(headlines.map((written) => headlineWith(alerts, written))).toEqual(
    headlines.map(() => 'App Store downloads are still down 55%'),
  );
  const german = 'Das Update stürzt ab, und die Downloads haben sich halbiert';
  expect(headlineWith(alerts, german, 'de')).toBe(german);
  const ordinary = alertsOf({ ...calm, unchangedSince: 'yesterday' });
  expect(headlineWith(ordinary, 'App Store downloads are down 12%')).toBe(
    'No new figures since yesterday',
  );
});

test.each([
  ['Your subtitle has room', false],
  ['Reply to your newest reviews', false],
  ['Twelve one-star reviews since the update', true],
  ['The last update crashes on start: downloads are down 55%', true],
  ['Tidewatch 2.1 crashes on start, 12 people say so', true],
  ['Great week: your 5-star reviews beat the bad ones', false],
  ['The newest figures speak for a new subtitle', false],
])('in a bad week the headline "%s" stays: %s', (written, stays) => {
  const staleFigures = [{ title: 'The Google Play figures end on March 6', detail: '' }];
  const alerts = alertsOf({ ...calm, crisis, stores: [storeOf(13_752, -54.7)], staleFigures });
  expect(headlineWith(alerts, written) === written).toBe(stays);
  expect(headlineWith([], written)).toBe(written);
});
