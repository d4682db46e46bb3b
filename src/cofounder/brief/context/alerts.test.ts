import { expect, test } from 'vitest';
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
const storeOf = (downloads7d: number, deltaDownloadsPct: number) => ({
  platform: 'apple' as const,
  metrics: { downloads7d, deltaDownloadsPct } as AscMetricsSummary,
  analytics: null,
});
const calm = {
  crisis: null,
  retention: null,
  stores: [storeOf(1200, -12), storeOf(20, -40)],
  staleFigures: [],
};

test('the worst comes first, with its figures and one quotation', () => {
  const alerts = alertsOf({
    crisis,
    retention: { churnCrisisSeverity: 'critical', churnCrisisSummary: 'Five times the usual.' },
    stores: [storeOf(13_752, -54.7)],
    staleFigures: [{ title: 'The Google Play figures end on March 6', detail: 'The sync fails.' }],
  });
  expect(alerts.map(({ title, detail }) => `${title} | ${detail}`)).toEqual([
    '12 of 13 reviews in 24 hours gave one star | Version 2.1.0. “Crashes on start: It closes at once.”',
    'Subscribers are leaving much faster than usual | Five times the usual.',
    'App Store downloads are down 55% | 13,752 in 7 days.',
    'The Google Play figures end on March 6 | The sync fails.',
  ]);
  expect(formatAlerts(alerts)).toContain('\n- App Store downloads are down 55%: 13,752 in 7 days.');
});

test('an ordinary week, or a small one, raises none', () => {
  expect(alertsOf({ ...calm, crisis: { ...crisis, isCrisis: false } })).toEqual([]);
});

test.each([
  ['Your subtitle has room', false],
  ['Reply to your newest reviews', false],
  ['Twelve one-star reviews since the update', true],
])('beside a wave of bad reviews the headline "%s" stays: %s', (written, stays) => {
  const alerts = alertsOf({ ...calm, crisis });
  expect(headlineWith(alerts, written) === written).toBe(stays);
  expect(headlineWith([], written)).toBe(written);
});
