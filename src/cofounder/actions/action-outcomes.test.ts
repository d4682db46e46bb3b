import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { loadDecisionLog } from '../ledger/decision-log.ts';
import { insertEpisode } from '../memory/facts-and-episodes/episodes.ts';
import { buildScorecard } from './action-history.ts';
import {
  formatActionOutcomesForContext,
  getOutcomesForActions,
  getRecentActionOutcomes,
} from './action-outcomes.ts';
import { measureDueExperiments } from './experiment-measurement.ts';
import {
  recordExperimentFromAppliedAction,
  recordExperimentFromLocalizationMission,
} from './experiments.ts';

const { client, clear } = await testDatabase();
const company = createCompany({ days: 1 });
const { ownerEmail } = company;
const appId = company.apps[0]?.appleId ?? '';
const userId = '00000000-0000-4000-8000-000000000001';
const packageName = 'com.lanternrow.tides';

let store: Awaited<ReturnType<typeof startAppStoreLookup>>;
beforeAll(async () => {
  store = await startAppStoreLookup(company);
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await store.close();
});
beforeEach(async () => {
  await clear();
  cache.clear();
  const product = { user_id: userId, product_group_id: userId };
  await client.from('user_apps').insert([
    { ...product, app_id: Number(appId), platform: 'ios' },
    { ...product, app_id: 4711, store_app_id: packageName, platform: 'android' },
  ]);
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: appId });
});

/** What the app sold, by the age of the day; no day without a sale has a row. */
async function sell(downloads: (age: number) => number, { from = 40, to = 1, app = appId } = {}) {
  const days = daysBetween(isoDaysAgo(from), isoDaysAgo(to));
  await client.from('asc_daily_metrics').insert(
    days.flatMap((day, place) => {
      const sold = downloads(from - place);
      const row = { user_id: userId, app_apple_id: app, metric_date: day };
      return sold > 0 ? { ...row, downloads: sold, revenue: sold / 10 } : [];
    }),
  );
}

const promotion: ExternalAction = {
  type: 'asc_metadata_update',
  field: 'promotional_text',
  locale: 'de-DE',
  proposedValue: 'Neu: Gezeiten am Handgelenk',
  rationale: 'Nobody reads the old one.',
};

async function applied(action: ExternalAction, daysAgo: number): Promise<string> {
  const at = new Date(Date.now() - daysAgo * 86_400_000).toISOString();
  const { data } = await client
    .from('cofounder_actions')
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      fingerprint: crypto.randomUUID(),
      action_type: action.type,
      payload: action,
      status: 'applied',
      created_at: at,
      applied_at: at,
    })
    .select('id')
    .single();
  const of = { ownerEmail, appId, actionId: data.id };
  await insertEpisode({
    ...of,
    summary: 'Applied',
    metricBefore: { asoScore: 60, downloads7d: 1 },
  });
  await recordExperimentFromAppliedAction({ ...of, action, changedAt: at });
  return data.id;
}

const outcomeOf = async (id: string) => (await getOutcomesForActions(ownerEmail, [id])).get(id);

test.each([
  ['nothing', () => 100, 'neutral', 0],
  // The day of the change itself counts for neither side.
  ['only the day of the change', (age: number) => (age === 20 ? 900 : 100), 'neutral', 0],
  ['much', (age: number) => (age > 20 ? 100 : 130), 'won', 30],
  ['much to the worse', (age: number) => (age > 20 ? 100 : 50), 'lost', -50],
  [
    'what chance does anyhow',
    (age: number) => (age % 7 ? 1 : 30 + (age < 20 ? 9 : 0)),
    'neutral',
    25,
  ],
])('a change after which %s moved', async (_, downloads, outcome, deltaPct) => {
  await sell(downloads);
  const id = await applied(promotion, 20);
  await Promise.all([measureDueExperiments(ownerEmail), measureDueExperiments(ownerEmail, appId)]);
  expect(await outcomeOf(id)).toMatchObject({
    outcome,
    deltaPct,
    decided: true,
    metric: 'downloads',
  });
  const { data } = await client.from('cofounder_experiment_observations').select('id');
  expect(data).toHaveLength(1);
});

test('the log, the scorecard and the prompt tell what was measured', async () => {
  await sell((age) => (age > 20 ? 100 : 130));
  const id = await applied(promotion, 20);
  const message = await applied(
    { type: 'slack_summary', headline: 'Paywall', bodyMarkdown: '' },
    20,
  );
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(message)).toBeUndefined();

  const summary = 'Downloads a day: 100 → 130 (+30%), over 14 days before and 14 after.';
  const measured = 'downloads +30.0%';
  const log = await loadDecisionLog(ownerEmail, appId);
  expect(log.find(({ actionId }) => actionId === id)).toMatchObject({
    title: 'Update promotional text (de-DE)',
    outcomeSummary: summary,
    measuredOutcome: `${measured} | revenue +$21.00`,
  });
  expect(await loadDecisionLog(ownerEmail, appId, { limit: 1, offset: 1 })).toEqual([log[1]]);
  expect(await buildScorecard({ ownerEmail, windowDays: 3 })).toMatchObject({ windowDays: 7 });
  const { totals, byType } = await buildScorecard({ ownerEmail, appIds: [appId] });
  expect(totals).toMatchObject({ applied: 2, measured: 1, positive: 1, negative: 0 });
  expect(byType).toHaveLength(2);
  expect(formatActionOutcomesForContext(await getRecentActionOutcomes(ownerEmail, appId))).toMatch(
    `- ✅ **Update promotional text (de-DE)** — worked: ${summary}`,
  );
});

test('without the last day’s figures it is too early, until nobody can wait any longer', async () => {
  await sell(() => 100, { to: 13 });
  const id = await applied(promotion, 20);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome: 'too_early', decided: false });
  // Another app's sales show that the reports reach further, and that this one sold nothing.
  await sell(() => 1, { to: 1, app: '1' });
  await client
    .from('cofounder_experiments')
    .update({ next_check_at: isoDaysAgo(1) })
    .eq('source_id', id);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome: 'lost', deltaPct: -50 });

  const unsynced = await applied(promotion, 45);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(unsynced)).toMatchObject({ outcome: 'inconclusive', deltaPct: null });
});

test.each<[string, number[], number[], string, number | null, object?]>([
  ['a wasteful campaign that was paused', [20, 0], [0, 0], 'won', -100],
  [
    'a budget that was raised for nothing',
    [20, 0],
    [10, 0],
    'inconclusive',
    null,
    { operation: 'set_budget', presentBudget: '$20', dailyBudgetAmount: '75', currency: 'USD' },
  ],
  ['a campaign whose installs got cheaper', [20, 10], [30, 30], 'won', -50],
  ['a raised budget that bought dearer installs', [20, 20], [60, 30], 'lost', 100],
  ['a bid after which the ads bring nothing', [20, 20], [20, 0], 'lost', 0],
  ['a campaign of which nothing was known', [0, 0], [20, 20], 'inconclusive', null],
])('%s is judged by its cost, not by downloads', async (...given) => {
  const [, before, after, outcome, deltaPct, change] = given;
  await sell((age) => (age > 20 ? 100 : 85));
  await client.from('apple_ads_campaign_daily_metrics').insert(
    daysBetween(isoDaysAgo(40), isoDaysAgo(1)).map((metric_date) => {
      const [spend = 0, installs = 0] = metric_date < isoDaysAgo(20) ? before : after;
      return { owner_email: ownerEmail, metric_date, campaign_id: '7', spend, installs };
    }),
  );
  const action: ExternalAction = {
    type: 'asa_campaign_update',
    campaignId: '7',
    campaignName: 'Waste',
    operation: 'pause',
    rationale: '',
    ...change,
  };
  const id = await applied(action, 20);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome, deltaPct, metric: 'cost' });
});

test('a text that was soon changed again teaches nothing', async () => {
  await sell((age) => (age > 20 ? 100 : 130));
  const first = await applied({ ...promotion, proposedValue: 'Neu' }, 21);
  const other = await applied({ ...promotion, locale: 'en-US' }, 21);
  const last = await applied(promotion, 20);
  await measureDueExperiments(ownerEmail);
  const outcomes = await getOutcomesForActions(ownerEmail, [first, other, last]);
  expect([first, other, last].map((id) => outcomes.get(id)?.outcome)).toEqual([
    'inconclusive',
    'won',
    'won',
  ]);
});

test('what was measured before the first sync is looked at again after it', async () => {
  const id = await applied(promotion, 45);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome: 'inconclusive' });
  await sell((age) => (age > 45 ? 100 : 130), { from: 60 });
  const { data: waiting } = await client
    .from('cofounder_experiments')
    .update({ next_check_at: isoDaysAgo(1) })
    .eq('status', 'measuring')
    .select('id');
  expect(waiting).toHaveLength(1);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome: 'won', deltaPct: 30 });
});

test('a text that comes with a release is measured from there on', async () => {
  await sell((age) => (age > 16 ? 100 : 150));
  const listing = store.listings.find((one) => one.id === appId);
  const newest = listing?.versions[0];
  if (!newest) throw new Error('no version');
  newest.day = isoDaysAgo(60);
  const id = await applied({ ...promotion, field: 'subtitle' }, 24);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({
    outcome: 'too_early',
    summary: "It isn't in the store yet: it comes with the app's next release.",
  });
  newest.day = isoDaysAgo(16);
  cache.clear();
  await client
    .from('cofounder_experiments')
    .update({ next_check_at: isoDaysAgo(1) })
    .eq('source_id', id);
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome: 'won', deltaPct: 50 });
});

test("a mission's languages are measured from the release on that brings them", async () => {
  await sell((age) => (age > 16 ? 100 : 150));
  const newest = store.listings.find((one) => one.id === appId)?.versions[0];
  if (!newest) throw new Error('no version');
  newest.day = isoDaysAgo(16);
  const changedAt = isoDaysAgo(24);
  await recordExperimentFromLocalizationMission({
    ownerEmail,
    appId,
    missionId: 'mission',
    title: 'Localize',
    locales: ['fr-FR'],
    countries: ['us'],
    changedAt,
    changeSummary: 'French',
  });
  await measureDueExperiments(ownerEmail);
  const { data } = await client.from('cofounder_experiments').select('status, changed_at').single();
  expect(data).toMatchObject({ status: 'won' });
  expect(data.changed_at?.slice(0, 10)).toBe(isoDaysAgo(16));
});

test('a text on Google Play is judged there, whatever build it was proposed for', async () => {
  await sell(() => 100);
  const days = daysBetween(isoDaysAgo(40), isoDaysAgo(1));
  await client.from('google_play_daily_metrics').insert(
    days.map((metric_date) => {
      const installs = metric_date > isoDaysAgo(20) ? 20 : 40;
      return { owner_email: ownerEmail, package_name: packageName, metric_date, installs };
    }),
  );
  const id = await applied(
    {
      type: 'google_play_metadata_update',
      field: 'title',
      language: 'en-US',
      proposedValue: 'Tides',
    },
    20,
  );
  await measureDueExperiments(ownerEmail);
  expect(await outcomeOf(id)).toMatchObject({ outcome: 'lost', deltaPct: -50 });
});
