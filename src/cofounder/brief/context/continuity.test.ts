import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import {
  formatContinuityForContext,
  formatResistanceForContext,
  getInterimActivity,
  getPreviousBriefing,
  getRecurringResistance,
  unchangedSince,
} from './continuity.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const [owner_email, app_id] = ['ida@example.com', '7'];
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
const action = (title: string, more: object) => ({
  owner_email,
  app_id,
  fingerprint: crypto.randomUUID(),
  action_type: 'linear_issue',
  payload: { type: 'linear_issue', title },
  reviewed_at: daysAgo(1),
  ...more,
});

test('a briefing picks up where the last one stopped', async () => {
  await client.from('cofounder_reports').insert([
    { owner_email, app_id, report: { headline: 'Old' }, created_at: daysAgo(3) },
    {
      owner_email,
      app_id,
      report: {
        headline: 'Downloads are up',
        prioritizedActions: [{ action: 'Answer the reviews' }, { action: '' }],
      },
      created_at: daysAgo(1.5),
    },
  ]);
  await client
    .from('cofounder_actions')
    .insert([
      action('Fix it', { status: 'applied', applied_at: daysAgo(1), external_id: 'ENG-3' }),
      action('Long ago', { status: 'applied', applied_at: daysAgo(20), reviewed_at: daysAgo(20) }),
      action('No thanks', { status: 'rejected' }),
      action('Not connected', { status: 'rejected', last_error: 'Linear is not connected.' }),
      action('Untouched', { status: 'proposed', reviewed_at: null }),
    ]);
  const previous = await getPreviousBriefing(owner_email, app_id);
  const interim = await getInterimActivity(owner_email, app_id, previous?.createdAt ?? null);
  const text = formatContinuityForContext(previous, interim);
  expect(text.split('\n').filter((line) => !/^(?:Close|These|$)/.test(line))).toEqual([
    '## 🔗 Since your last briefing (1d ago)',
    'Last headline: "Downloads are up"',
    'Your advice last time (free-text suggestions, NOT tracked tasks):',
    '  - Answer the reviews',
    'Since then, the owner:',
    expect.stringMatching(/^ {2}- Applied \/ done: .*Fix it/),
    expect.stringMatching(/^ {2}- Rejected: .*No thanks$/),
    '## 🎫 Already filed for the owner (last 30d)',
    expect.stringMatching(/^- .*Fix it — Linear issue #ENG-3$/),
    expect.stringMatching(/^- .*Long ago — Linear issue$/),
  ]);

  const first = await getInterimActivity(owner_email, app_id, null);
  expect(formatContinuityForContext(null, first)).toMatch(/^\n\n## 🎫 /);
});

test.each([
  ['2026-12-30', 1, 'yesterday'],
  ['2026-12-30', 3, 'the last briefing'],
  ['2026-12-30', 0.1, null],
  ['2026-12-29', 1, null],
  [undefined, 1, null],
])('after figures up to %s, told %f days ago, nothing is new since: %s', (day, age, since) => {
  const previous = {
    createdAt: daysAgo(age),
    newestDays: { 'App Store': day, 'Google Play': '2026-12-28' },
  };
  const newestDays = { 'App Store': '2026-12-30', 'Google Play': '2026-12-28' };
  expect(unchangedSince(previous, { newestDays })).toBe(since);
  expect(unchangedSince(null, { newestDays })).toBeNull();
  expect(unchangedSince(previous, { newestDays: {} })).toBeNull();
});

test('what the owner keeps refusing is told once', async () => {
  const feedback = {
    owner_email,
    app_id,
    action_type: 'linear_issue',
    ignore_count: 0,
    reject_count: 0,
    approve_count: 0,
    applied_count: 0,
    status: 'active',
  };
  await client.from('cofounder_recommendation_feedback').insert([
    { ...feedback, recommendation_key: 'a', title: 'Raise the price', reject_count: 3 },
    { ...feedback, recommendation_key: 'b', title: 'Once', reject_count: 1 },
    { ...feedback, recommendation_key: 'c', title: 'Ads', ignore_count: 1 },
    { ...feedback, recommendation_key: 'd', title: 'Back', reject_count: 4, status: 'superseded' },
  ]);
  const items = await getRecurringResistance(owner_email, app_id);
  expect(formatResistanceForContext(items).split('\n').slice(4)).toEqual([
    '  - "Raise the price" — rejected 3× already.',
    '  - "Ads" — dismissed for good.',
  ]);
  expect(formatResistanceForContext([])).toBe('');
});
