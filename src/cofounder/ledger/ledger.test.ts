import { beforeEach, expect, test } from 'vitest';
import type { Goal } from '#common/api/ledger.ts';
import { isoDaysAgo } from '#common/days.ts';
import { DAY_MS } from '#common/times.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { listOpenSignals } from '../automation/signals.ts';
import {
  createCommitment,
  listCommitments,
  listOpenCommitmentsForContext,
  updateCommitment,
  writeDueCommitments,
} from './commitments.ts';
import {
  createCost,
  getFinance,
  loadOwnerFinance,
  setFinanceSignalFlags,
  updateCost,
  upsertFinance,
} from './finance.ts';
import { computeGoalPace, formatGoalsForContext } from './goal-pace.ts';
import { recordGoalProgress } from './goal-progress.ts';
import { createGoal, listGoals, updateGoal } from './goals.ts';
import { loadPresentEconomics } from './runway.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);
const ownerEmail = 'maya@lanternrow.example';
const userId = '3f1c6a52-8a2e-4d1f-9d55-0a3c5b7e9f10';

const created = Date.parse('2026-01-01T00:00:00Z');
const goal = {
  metric: 'mrr' as const,
  createdAt: new Date(created).toISOString(),
  deadline: '2026-04-11',
  baselineValue: 100,
  targetValue: 300,
};

test.each([
  [
    'half of it at half-time',
    50,
    200,
    { progressFraction: 0.5, projectedValue: 300, onTrack: true, projectedMissDays: 0 },
  ],
  ['a little behind', 50, 185, { onTrack: true, projectedMissDays: 18 }],
  ['far behind', 50, 150, { onTrack: false, projectedValue: 200, projectedMissDays: 100 }],
  ['nothing yet', 50, null, { progressFraction: 0, projectedMissDays: null }],
  ['the first day', 1, 110, { projectedValue: null, projectedMissDays: null, onTrack: true }],
  [
    'reached, long after the deadline',
    400,
    300,
    { timeFraction: 1.5, onTrack: true, daysToDeadline: -300 },
  ],
] as const)('the pace of a goal: %s', (_, days, currentValue, pace) => {
  expect(computeGoalPace({ ...goal, currentValue }, created + days * DAY_MS)).toMatchObject(pace);
});

test('what was there at the beginning is no progress towards a higher level', async () => {
  const begun = { ...goal, baselineValue: null, currentValue: 200 };
  const later = created + 50 * DAY_MS;
  expect(computeGoalPace(begun, later)).toMatchObject({ progressFraction: 0, onTrack: false });
  expect(computeGoalPace({ ...begun, metric: 'downloads' }, later)).toMatchObject({
    onTrack: true,
    projectedValue: 400,
  });
  expect(computeGoalPace({ ...begun, currentValue: 330 }, later)).toMatchObject({
    progressFraction: 1.1,
    onTrack: true,
  });

  const aim = { ownerEmail, targetValue: 1000, deadline: isoDaysAgo(-90) } as const;
  await createGoal({ ...aim, scope: 'app', appId: '1', metric: 'revenue' });
  for (const revenueLast7d of [400, 550]) {
    await recordGoalProgress({ ownerEmail, appId: '1', report: { health: { revenueLast7d } } });
  }
  // Of a week without new figures nobody can tell.
  const newestDays = { 'App Store': isoDaysAgo(8) };
  const stopped = { health: { revenueLast7d: 300, newestDays } };
  await recordGoalProgress({ ownerEmail, appId: '1', report: stopped });
  expect(await listGoals(ownerEmail)).toMatchObject([{ baselineValue: 400, currentValue: 550 }]);
  const lastProgressAt = new Date(created + 10 * DAY_MS).toISOString();
  expect(computeGoalPace({ ...goal, currentValue: 110, lastProgressAt }, later)).toMatchObject({
    ...{ timeFraction: 0.1, onTrack: true },
  });
});

test('a deadline before the beginning has no pace', () => {
  expect(computeGoalPace({ ...goal, currentValue: 1, deadline: '2025-12-31' })).toBeNull();
});

test('one metric has one active goal, and an app’s list has the portfolio’s too', async () => {
  const aim = { ownerEmail, metric: 'mrr', targetValue: 5000, deadline: '2099-01-01' } as const;
  const first = await createGoal({ ...aim, scope: 'app', appId: '1', baselineValue: 1200 });
  expect(first).toMatchObject({ currentValue: 1200, status: 'active', label: null });
  expect(await createGoal({ ...aim, scope: 'app', appId: '1' })).toBeNull();
  await createGoal({ ...aim, scope: 'portfolio', appId: '1' });
  await createGoal({ ...aim, scope: 'app', appId: '2' });
  const listed = await listGoals(ownerEmail, { appId: '1', status: 'active' });
  expect(listed.map(({ appId }) => appId)).toEqual([null, '1']);

  const id = first?.id ?? '';
  await updateGoal(id, ownerEmail, { status: 'archived' });
  await createGoal({ ...aim, scope: 'app', appId: '1' });
  expect(await updateGoal(id, ownerEmail, { status: 'active' })).toBe('taken');
  expect(await updateGoal('no-id', ownerEmail, { label: 'x' })).toBeNull();
  expect(await updateGoal(id, 'other@lanternrow.example', { label: 'x' })).toBeNull();

  const text = formatGoalsForContext(listed, { revenueScope: 'App Store only' });
  expect(text).toContain(
    '- mrr: currently $1,200, target $5,000 by 2099-01-01 (0% reached, on track)',
  );
  expect(text.match(/SCOPE \(HARD\): App Store only/g)).toHaveLength(2);
  expect(formatGoalsForContext([])).toBe('');
});

test('a briefing brings the goals’ values, and tells once of one that falls behind', async () => {
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  const app = { user_id: userId, app_name: 'Tidewatch', product_group_id: crypto.randomUUID() };
  await client.from('user_apps').insert([
    { ...app, app_id: 1, platform: 'ios' },
    { ...app, app_id: 2, platform: 'android', store_app_id: 'a.b' },
  ]);
  await client.from('asc_daily_metrics').insert([
    { user_id: userId, app_apple_id: '1', metric_date: isoDaysAgo(2), downloads: 40 },
    { user_id: userId, app_apple_id: '1', metric_date: isoDaysAgo(1), downloads: 2 },
  ]);
  await client.from('google_play_daily_metrics').insert({
    owner_email: ownerEmail,
    package_name: 'a.b',
    metric_date: isoDaysAgo(1),
    installs: 8,
  });
  const aim = { ownerEmail, targetValue: 1000, deadline: isoDaysAgo(-1) } as const;
  const goals = [
    { scope: 'app', appId: '1', metric: 'downloads' },
    { scope: 'portfolio', metric: 'downloads' },
    { scope: 'app', appId: '1', metric: 'revenue', baselineValue: 0 },
    { scope: 'portfolio', metric: 'revenue' },
  ] as const;
  for (const one of goals) await createGoal({ ...aim, ...one });
  await client
    .from('cofounder_goals')
    .update({ created_at: new Date(Date.now() - 9 * DAY_MS).toISOString() })
    .eq('owner_email', ownerEmail);

  const report = { health: { revenueLast7d: 990 } };
  const values = async () => {
    const listed: Goal[] = await listGoals(ownerEmail);
    return listed.map(({ scope, metric, currentValue, offTrack }) => [
      `${scope} ${metric}`,
      currentValue,
      offTrack,
    ]);
  };
  const expected = [
    ['app downloads', 50, true],
    ['app revenue', 990, false],
    ['portfolio downloads', 50, true],
    ['portfolio revenue', null, false],
  ];
  const drifting = await recordGoalProgress({ ownerEmail, appId: '1', report });
  expect((await values()).toSorted()).toEqual(expected);
  expect(await recordGoalProgress({ ownerEmail, appId: '1', report })).toEqual([]);
  const signals = await listOpenSignals({ ownerEmail });
  expect(signals.map(({ kind, appId }) => [kind, appId])).toEqual([
    ['goal_offtrack', '1'],
    ['goal_offtrack', '1'],
  ]);
  expect(drifting.map(({ summary }) => summary).toSorted()).toEqual(
    signals.map(({ summary }) => summary).toSorted(),
  );
  expect(signals[0]?.summary).toMatch(
    /^The goal "Downloads" is falling behind: 50 of [\d,]+, due /,
  );
});

test('what the owner promised is followed up until it is resolved', async () => {
  const promise = (body: string, appId: string | null, dueAt: string | null) =>
    createCommitment({ ownerEmail, appId, body, source: 'chat', dueAt });
  await promise('Answer reviews', null, null);
  const test2 = await promise('x'.repeat(600), '1', '2026-05-02');
  await promise('Ship the widget', '1', '2026-05-01');
  await promise('Elsewhere', '2', '2026-04-01');
  expect(test2.body).toHaveLength(500);
  const open = await listOpenCommitmentsForContext(ownerEmail, '1');
  expect(open.map(({ dueAt }) => dueAt)).toEqual(['2026-05-01', '2026-05-02', null]);
  await promise('Pay the designer', null, '2026-04-30');
  const remind = (isFirstApp: boolean) =>
    writeDueCommitments(ownerEmail, '1', { today: '2026-05-01', isFirstApp });
  expect(await remind(false)).toBe('\n\n**📌 You said you would**\n• Ship the widget (due today)');
  const inAWeek = { today: isoDaysAgo(-7), isFirstApp: true };
  expect(await writeDueCommitments(ownerEmail, '1', inAWeek)).toMatch(
    /• Answer reviews \(on your list since /,
  );
  // The computer was off on that day.
  const later = { today: isoDaysAgo(-9), isFirstApp: true };
  const onList = async (lastDay: string) =>
    (await writeDueCommitments(ownerEmail, '1', { ...later, lastDay })).includes('on your list');
  expect([await onList(isoDaysAgo(-6)), await onList(isoDaysAgo(-8))]).toEqual([true, false]);
  expect(await remind(true)).toMatch(/\n• Pay the designer \(due since Apr 30\S*\)\n• Ship/);
  expect(await updateCommitment(test2.id, ownerEmail, { status: 'done' })).toMatchObject({
    resolvedAt: expect.any(String),
  });
  expect(await updateCommitment(test2.id, ownerEmail, { status: 'open' })).toMatchObject({
    resolvedAt: null,
  });
  expect(await listCommitments(ownerEmail, { appId: '1' })).toHaveLength(2);
  expect(await updateCommitment('no-id', ownerEmail, { status: 'done' })).toBeNull();
});

test('a briefing reckons with the cash and the active costs', async () => {
  expect(await loadOwnerFinance(ownerEmail)).toMatchObject({ currency: 'USD', hasCash: false });
  await upsertFinance(ownerEmail, { cashOnHand: 0, currency: 'EUR' });
  await setFinanceSignalFlags(ownerEmail, { runwayLowActive: true });
  await upsertFinance(ownerEmail, { currency: null });
  const cost = await createCost({ ownerEmail, label: 'Servers', monthlyAmount: 80.5, appId: '1' });
  const old = await createCost({ ownerEmail, label: 'Old', monthlyAmount: 9 });
  await updateCost(old.id, ownerEmail, { active: false });
  expect(await loadOwnerFinance(ownerEmail)).toEqual({
    cashOnHand: 0,
    currency: 'USD',
    costs: [{ appId: '1', monthlyAmount: 80.5, currency: 'USD' }],
    runwayLowActive: true,
    paybackDegradingActive: false,
    hasCosts: true,
    hasCash: true,
  });
  const earned = {
    monthlyProceedsUsd: 1000,
    monthlyAdSpendUsd: 1200,
    companyAdSpendUsd: 1300,
    runwayMonths: 99,
    inputs: { hasAdSpend: true, hasSubscriptionData: true },
  };
  await client
    .from('cofounder_reports')
    .insert({ owner_email: ownerEmail, app_id: '1', report: { health: { economics: earned } } });
  await upsertFinance(ownerEmail, { cashOnHand: 761 });
  expect(await loadPresentEconomics(ownerEmail)).toMatchObject({
    contributionMarginUsd: -280.5,
    monthlyBurnUsd: 380.5,
    runwayMonths: 2,
    cashOnHandUsd: 761,
  });
  expect(await updateCost(cost.id, 'other@lanternrow.example', { label: 'x' })).toBeNull();
  expect((await getFinance(ownerEmail))?.runwayLowActive).toBe(true);
});
