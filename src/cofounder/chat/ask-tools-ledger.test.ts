import { setTimeout as wait } from 'node:timers/promises';
import type { ToolSet } from 'ai';
import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { buildCommitmentTools, buildFinanceTools } from './ask-tools-ledger.ts';
import { buildPatchProposalTool } from './patch-tool.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const context = { ownerEmail: 'maya@lanternrow.example', appId: '1' };
const tools: ToolSet = {
  ...buildCommitmentTools(context),
  ...buildFinanceTools(context),
  ...buildPatchProposalTool({ ...context, origin: 'chat' }),
};
const call = (name: string, input: object) =>
  tools[name]?.execute?.(input, { toolCallId: 'call', messages: [], context: {} });

test('the chat writes down what the owner promises, and closes it', async () => {
  const general = { body: 'I will answer the reviews', general: true };
  const { id } = (await call('record_commitment', general)) as { id: string };
  const due = { body: 'I will ship the widget', dueAt: '2026-05-01', general: false };
  expect(await call('record_commitment', due)).toMatchObject({ saved: true, dueAt: '2026-05-01' });
  expect(await call('record_commitment', { ...due, dueAt: 'Friday' })).toMatchObject({
    saved: false,
  });
  expect(await call('list_commitments', {})).toMatchObject({
    commitments: [{ appScoped: true }, { id, appScoped: false }],
  });
  expect(await call('resolve_commitment', { id, status: 'done' })).toMatchObject({ updated: true });
  expect(await call('resolve_commitment', { id: 'x', status: 'done' })).toEqual({
    updated: false,
    error: 'Commitment not found',
  });
});

test('the chat keeps cash, costs and the limits of warnings', async () => {
  expect(await call('list_finance', {})).toEqual({
    cashOnHand: null,
    currency: 'USD',
    runway: null,
    monthlyCostsTotals: [],
    costs: [],
  });
  await call('set_cash_on_hand', { cashOnHand: 3_000_000, currency: 'jpy' });
  // The newest stands first, and the database's clock knows milliseconds.
  await call('add_monthly_cost', { label: 'Servers', monthlyAmount: 80.5, appScoped: true });
  await wait(2);
  await call('add_monthly_cost', { label: 'Design', monthlyAmount: 20 });
  await wait(2);
  await call('add_monthly_cost', { label: 'Office', monthlyAmount: 90_000, currency: 'JPY' });
  expect(await call('list_finance', {})).toMatchObject({ currency: 'JPY' });
  await call('set_cash_on_hand', { cashOnHand: -20 });
  expect(await call('list_finance', {})).toMatchObject({
    cashOnHand: -20,
    currency: 'USD',
    monthlyCostsTotals: [
      { amount: 90_000, currency: 'JPY' },
      { amount: 100.5, currency: 'USD' },
    ],
    costs: [{ appScoped: false }, { appScoped: false }, { appScoped: true }],
  });
  expect(await call('set_finance_thresholds', {})).toMatchObject({ updated: false });
  await call('set_finance_thresholds', { runwayFloorMonths: 0 });
  const { data } = await client
    .from('cofounder_preferences')
    .select('runway_floor_months, payback_ceiling_months');
  expect(data).toEqual([{ runway_floor_months: 0, payback_ceiling_months: null }]);
});

test('the chat suggests corrections, each once', async () => {
  const mission = {
    target: 'company_profile',
    field: 'mission',
    rationale: 'The listing says so.',
  };
  expect(await call('propose_context_patch', mission)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^proposed_value and rationale are both required/),
  });
  const proposal = { ...mission, proposed_value: 'Calm water' };
  const first = await call('propose_context_patch', proposal);
  expect(first).toMatchObject({ ok: true, note: expect.stringMatching(/^Queued/) });
  expect(await call('propose_context_patch', proposal)).toMatchObject({
    patchId: (first as { patchId: string }).patchId,
    note: expect.stringMatching(/^You have already proposed/),
  });
  expect(await call('propose_context_patch', { ...proposal, target: 'document' })).toMatchObject({
    error: "'' is not a valid document path.",
  });
});
