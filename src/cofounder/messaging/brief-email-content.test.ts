import { expect, test } from 'vitest';
import { briefHeroLabels } from './brief-dates.ts';
import { buildDataSourceLines } from './brief-email-content.ts';
import { kpisFromReport } from './brief-figures.ts';

test.each([
  { report: { retention: { payingSubscribers: 12 } }, kpis: [] },
  {
    report: {
      health: { downloadsLast7d: 0, downloadsLast7dDeltaPct: 0, revenueLast7d: 99.5 },
      retention: { payingSubscribers: 412, monthlyChurnPct: 2.4 },
      highlights: [{ title: 'Churn', detail: 'Spike to 2.4% on Monday; refunds too' }],
    },
    kpis: [
      ['Downloads (7d)', '0', '+0% vs the 7 days before', 'positive'],
      ['Store revenue (7d)', '$99.50', null, 'neutral'],
      ['Paying subs', '412', null, 'neutral'],
      ['Churn (a month)', '2.4%', 'Spike to 2.4% on Monday', 'negative'],
    ],
  },
  {
    report: {
      health: { revenueLabel: 'Revenue', revenueLast7d: 1234.4, revenueLast7dDeltaPct: -3 },
      highlights: [{ title: 'Money', detail: 'ASC MRR up · $4,100 a month' }],
    },
    kpis: [
      ['Revenue (7d)', '$1,234', '-3% vs the 7 days before', 'negative'],
      ['Subscriptions', '—', '$4,100 a month', 'neutral'],
    ],
  },
])('the key figures of report %#', ({ report, kpis }) => {
  const shown = kpisFromReport(report).map((kpi) => [kpi.label, kpi.value, kpi.delta, kpi.tone]);
  expect(shown).toEqual(kpis);
});

test.each([
  ['2026-03-05T00:07:00Z', 'UTC', ['Thursday', '5 Mar 2026', '12:00 AM', '2026-03-05']],
  ['2026-03-05T23:30:00Z', 'Asia/Tokyo', ['Friday', '6 Mar 2026', '08:30 AM', '2026-03-06']],
  ['2026-12-31T13:59:00Z', 'Nowhere/Else', ['Thursday', '31 Dec 2026', '01:45 PM', '2026-12-31']],
])('%s in %s', (now, timezone, labels) => {
  const { weekday, dateLabel, timeLabel, dateKey } = briefHeroLabels(new Date(now), timezone);
  expect([weekday, dateLabel, timeLabel, dateKey]).toEqual(labels);
});

test('each connected source has one line, of its worst stream', () => {
  const row = { last_error: null, first_failed_at: null, last_success_at: '2026-03-05T10:00:00Z' };
  const lines = buildDataSourceLines(
    [
      {
        ...row,
        provider: 'revenuecat',
        status: 'blocked',
        last_error: 'Session expired',
        first_failed_at: '2026-03-04T23:00:00Z',
      },
      { ...row, provider: 'asc', status: 'ok' },
      {
        ...row,
        provider: 'asc',
        status: 'failing',
        last_error: 'The key does not allow this request',
        last_success_at: null,
      },
      { ...row, provider: 'asc', status: 'failing' },
      { ...row, provider: 'google_play', status: 'degraded' },
      { ...row, provider: 'apple_ads', status: 'blocked' },
    ],
    'Asia/Tokyo',
  );
  expect(lines.map(({ name, state, text }) => [name, state, text])).toEqual([
    ['App Store Connect', 'stale', "not synced yet, the API key's role can't read this data"],
    ['Google Play', 'ok', 'partly syncing'],
    ['RevenueCat', 'off', 'disconnected since Mar 5'],
  ]);
});
