import { beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { timeDaysAgo } from '#common/times.ts';
import { testDatabase } from '#server/database/test-database.ts';

// The configuration reads the platform keys when it loads.
vi.hoisted(() => {
  process.env.DEEPSEEK_API_KEY = 'lanternrow-model-key';
});

import { startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { ModelFailure } from '../../../demo/models/conversation.ts';
import { runWhyAgent } from './why-agent.ts';
import { listChangesInWindow, loadMetricHistory } from './why-tools.ts';

const { client, clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);

const ownerEmail = 'maya@lanternrow.example';
const appId = '1600204000';
const userId = '4b0b5b7e-4f43-4c5e-8f0e-0c9b1e0d7a11';
const timeRange = { from: '2026-06-01T00:00:00Z', to: '2026-06-30T00:00:00Z' };
const input = { ownerEmail, appId, metricPath: 'asc.downloads', timeRange };
const context = { ...input, userId, openedHypothesisId: null };

beforeEach(async () => {
  await clear();
  models.rules.length = 0;
  models.conversations.length = 0;
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
});

const written = {
  schemaVersion: 1,
  metricPath: 'made.up',
  observation: 'Downloads fell by 20%.',
  candidateCauses: [
    { summary: 'New subtitle', evidenceFor: ['Changed 3 June'], likelihood: 'likely' },
  ],
  topPick: {
    summary: 'New subtitle',
    confidence: 0.6,
    nextStep: 'Watch the next week.',
    openHypothesisId: 'made-up',
  },
};

/** Opens two hypotheses where it may, and at first writes a report that is too long. */
function analyst() {
  let reports = 0;
  models.rules.push(({ schema, tools, results, toolChoice }) => {
    if (schema || tools.length === 0) {
      reports += 1;
      const observation = reports === 1 ? 'long '.repeat(100) : written.observation;
      return { text: JSON.stringify({ ...written, observation }) };
    }
    if (toolChoice === 'none' || results.length > 0) return { text: 'The subtitle changed.' };
    const claim = {
      statement: 'It was the subtitle',
      originSummary: 'A drop',
      testStrategy: 'Wait',
    };
    const call = { name: 'open_hypothesis', input: claim };
    return { calls: [call, call] };
  });
}

test('a report names the one hypothesis that was opened, and answers the same question again', async () => {
  analyst();
  const first = await runWhyAgent(input);
  const { data: hypotheses } = await client.from('cofounder_hypotheses').select('id');
  expect(hypotheses).toHaveLength(1);
  expect(first).toMatchObject({
    fromCache: false,
    report: {
      metricPath: 'asc.downloads',
      observation: written.observation,
      topPick: { openHypothesisId: hypotheses[0]?.id },
    },
  });
  expect(first.costUsd).toBeGreaterThan(0);

  const calls = models.conversations.length;
  const later = { from: '2026-06-01T00:05:00Z', to: '2026-06-30T00:05:00Z' };
  for (const asked of [timeRange, later]) {
    const again = await runWhyAgent({ ...input, timeRange: asked });
    expect(again).toMatchObject({ reportId: first.reportId, fromCache: true, costUsd: 0 });
  }
  expect(models.conversations).toHaveLength(calls);
  expect((await runWhyAgent({ ...input, userQuestion: 'In Japan?' })).fromCache).toBe(false);
});

test('a refused key ends the analysis at its first call', async () => {
  models.rules.push(() => {
    throw new ModelFailure(401, 'Incorrect API key');
  });
  await expect(runWhyAgent(input)).rejects.toThrow(/key/i);
  expect(models.conversations.length).toBeLessThanOrEqual(1);
});

test('a history says which days are unknown, and of the snapshots only changes are listed', async () => {
  const day = { user_id: userId, app_apple_id: appId };
  await client.from('asc_subscription_metrics_daily').insert([
    { ...day, metric_date: isoDaysAgo(3), churn_rate: 0.0534 },
    { ...day, metric_date: isoDaysAgo(2), churn_rate: null },
  ]);
  expect(await loadMetricHistory({ ...context, metricPath: 'asc.churn' }, 30)).toEqual({
    metricPath: 'asc.churn',
    from: isoDaysAgo(3),
    to: isoDaysAgo(2),
    points: [
      { date: isoDaysAgo(3), value: 5.3 },
      { date: isoDaysAgo(2), value: null },
    ],
  });
  expect(await loadMetricHistory({ ...context, metricPath: 'mau' }, 30)).toEqual({
    error: 'Unsupported metricPath: mau',
  });

  const snapshot = { owner_email: ownerEmail, app_id: appId, country: 'us', title: 'Tidewatch' };
  await client.from('cofounder_metadata_snapshots').insert([
    { ...snapshot, snapshot_date: '2026-05-31', subtitle: 'Tides' },
    { ...snapshot, snapshot_date: '2026-06-02', subtitle: 'Tides' },
    { ...snapshot, snapshot_date: '2026-06-03', subtitle: 'Tide times' },
    { ...snapshot, snapshot_date: '2026-06-04', subtitle: 'Tide times' },
  ]);
  expect(await listChangesInWindow(context, timeRange.from, timeRange.to)).toEqual({
    count: 1,
    items: [{ at: '2026-06-03', type: 'metadata_snapshot', summary: 'subtitle changed (us)' }],
  });
});

test('what was applied is told with its values, and what came to nothing is not', async () => {
  const payload = {
    campaignId: '1',
    campaignName: 'Tidewatch · Brand',
    operation: 'set_budget',
    presentBudget: '$160',
    dailyBudgetAmount: '90',
    currency: 'USD',
  };
  const action = (fingerprint: string, created_at: string) => ({
    owner_email: ownerEmail,
    app_id: appId,
    action_type: 'asa_campaign_update',
    payload,
    fingerprint,
    created_at,
  });
  await client.from('cofounder_actions').insert([
    // Decided on some days after it was proposed.
    {
      ...action('a', '2026-05-28T08:00:00Z'),
      status: 'applied',
      applied_at: '2026-06-02T08:00:00Z',
    },
    { ...action('b', '2026-06-03T08:00:00Z'), status: 'superseded', applied_at: null },
  ]);
  const { items } = await listChangesInWindow(context, timeRange.from, timeRange.to);
  expect(items.map(({ summary }) => summary)).toEqual([
    'Apple Ads budget → $90/day: Tidewatch · Brand: $160 a day → $90 a day',
  ]);
});

test('bad reviews of a window are found however many came after it', async () => {
  const ofApp = { owner_email: ownerEmail, package_name: 'com.a' };
  const build = { platform: 'android', store_app_id: 'com.a', app_name: 'Tides' };
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '1', metric_date: '2026-06-01' });
  await client.from('user_apps').insert({ user_id: userId, app_id: 7, ...build });
  await client.from('google_play_daily_metrics').insert({ ...ofApp, metric_date: '2026-06-01' });
  const written = (day: string, star_rating: number, count: number) =>
    Array.from({ length: count }, (_, place) => ({
      ...ofApp,
      review_id: `${day} ${place}`,
      star_rating,
      review_text: 'Charged twice',
      review_last_modified_at: `${day}T08:00:00Z`,
    }));
  await client
    .from('google_play_reviews')
    .insert([...written('2026-06-02', 1, 20), ...written('2026-07-20', 5, 300)]);
  const { from, to } = timeRange;
  const { items } = await listChangesInWindow({ ...context, appId: '7' }, from, to);
  expect(items).toHaveLength(16);
  expect(items.at(-1)?.summary).toContain('5 further reviews with 1 or 2 stars');
});

test('a release counts among what touched the app', async () => {
  const store = await startAppStoreLookup(createCompany({ days: 20, hasBadWeek: true }));
  for (const [name, address] of Object.entries(store.variables)) vi.stubEnv(name, address);
  const changes = await listChangesInWindow(context, timeDaysAgo(10), timeDaysAgo(0));
  await store.close();
  const summary = expect.stringMatching(/^Version [\d.]+ came out$/);
  expect(changes.items).toEqual([
    { at: expect.stringContaining(isoDaysAgo(7)), type: 'release', summary },
  ]);
});
