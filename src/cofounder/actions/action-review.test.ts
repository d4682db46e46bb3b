import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TableName } from '#common/database.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { confirmAction, reviewAction } from './action-review.ts';
import type { ActionProvider } from './executor-interface.ts';
import { PROVIDER_MAP } from './providers.ts';

const { db, client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const execute = vi.fn<ActionProvider['execute']>();
let log: ReturnType<typeof vi.spyOn>;

beforeEach(async () => {
  await clear();
  execute.mockReset().mockResolvedValue({ success: true, externalId: 'LAN-7' });
  log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
});
afterEach(() => {
  PROVIDER_MAP.delete('linear');
  log.mockRestore();
  vi.unstubAllEnvs();
});

const issue = { type: 'linear_issue', title: 'Fix the alarm', description: 'It rings twice.' };

async function propose(row: object = {}): Promise<string> {
  const { data } = await client
    .from('cofounder_actions')
    .insert({
      owner_email: ownerEmail,
      app_id: '1',
      fingerprint: crypto.randomUUID(),
      action_type: issue.type,
      payload: issue,
      ...row,
    })
    .select('id')
    .single();
  return data.id;
}

async function connect(row: object = {}) {
  PROVIDER_MAP.set('linear', { execute });
  await client.from('cofounder_integrations').upsert(
    {
      owner_email: ownerEmail,
      provider: 'linear',
      encrypted_credentials: encryptCredentials({ token: 'lin_1' }),
      config: { teamId: 'LAN' },
      ...row,
    },
    { onConflict: 'owner_email,provider' },
  );
}

const decide = (actionId: string, decision: 'approved' | 'rejected' = 'approved') =>
  reviewAction({ ownerEmail, actionId, decision });
const rowOf = async (table: TableName) =>
  (await db.query<Record<string, unknown>>(`select * from ${table}`)).rows[0];

test('without the integration an approval is recorded with what came of it, until it is there', async () => {
  const id = await propose();
  const error = 'Linear: not connected, so nothing was changed.';
  expect(await decide(id)).toEqual({ ok: true, result: { status: 'approved', error } });
  expect(await rowOf('cofounder_actions')).toMatchObject({
    status: 'approved',
    last_error: error,
    last_error_at: expect.any(String),
    reviewed_at: expect.any(String),
  });
  expect(await rowOf('cofounder_recommendation_feedback')).toMatchObject({ approve_count: 1 });

  await connect({ enabled: false });
  expect(await decide(id)).toMatchObject({ result: { error } });
  expect(await rowOf('cofounder_integrations')).toMatchObject({ last_error: null });

  await connect({ enabled: true, last_error: 'revoked' });
  expect(await decide(id)).toEqual({
    ok: true,
    result: { status: 'applied', externalId: 'LAN-7' },
  });
  expect(execute.mock.calls).toEqual([
    [issue, { token: 'lin_1', ownerEmail }, { teamId: 'LAN', appId: '1', actionId: id }],
  ]);
  expect(await rowOf('cofounder_actions')).toMatchObject({
    status: 'applied',
    external_id: 'LAN-7',
    last_error: null,
    last_error_at: null,
    run_status: null,
  });
  expect(await rowOf('cofounder_integrations')).toMatchObject({ last_error: null });
  expect(await rowOf('cofounder_recommendation_feedback')).toMatchObject({
    approve_count: 1,
    applied_count: 1,
  });
});

test('an applied action is remembered with the figures of its briefing', async () => {
  await connect();
  const health = { asoScore: 61, downloadsLast7d: 900, revenueLast7d: null };
  const { data } = await client
    .from('cofounder_reports')
    .insert({ owner_email: ownerEmail, app_id: '1', report: { health } })
    .select('id')
    .single();
  const id = await propose({ report_id: data?.id });
  await decide(id);
  expect(await rowOf('cofounder_memory_episodes')).toMatchObject({
    action_id: id,
    summary: 'Applied: Fix the alarm',
    metric_before: { asoScore: 61, downloads7d: 900, revenue7d: null },
  });
});

test('what was only kept as a draft has no effect to measure', async () => {
  await connect();
  const detail = 'Saved as a draft: no editable version.';
  execute.mockResolvedValue({ success: true, externalId: 'draft:de-DE:subtitle', detail });
  expect(await decide(await propose())).toMatchObject({ result: { status: 'applied', detail } });
  expect(await rowOf('cofounder_memory_episodes')).toBeUndefined();
  expect(await rowOf('cofounder_recommendation_feedback')).toMatchObject({ applied_count: 0 });
});

test.each([
  ['Linear session is gone: 401', /^Linear: authentication failed/, true],
  ['The title is too long', /^Linear: The title is too long$/, false],
])('after the failure "%s" the owner can try again', async (raw, message, isOfIntegration) => {
  await connect();
  execute.mockRejectedValueOnce(new Error(raw));
  const id = await propose();
  expect(await decide(id)).toMatchObject({ result: { status: 'approved' } });
  expect((await rowOf('cofounder_actions'))?.last_error).toMatch(message);
  expect(Boolean((await rowOf('cofounder_integrations'))?.last_error)).toBe(isOfIntegration);
  expect(await decide(id)).toMatchObject({ result: { status: 'applied' } });
});

test('of several approvals at once one is carried out', async () => {
  await connect();
  const id = await propose();
  let finish: () => void = () => undefined;
  execute.mockImplementation(async () => {
    await new Promise<void>((resolve) => {
      finish = resolve;
    });
    return { success: true };
  });
  const both = [decide(id), decide(id)];
  await vi.waitFor(() => expect(execute).toHaveBeenCalled());
  expect(await decide(id)).toMatchObject({ ok: false, status: 409 });
  expect(await decide(id, 'rejected')).toMatchObject({ ok: false, status: 409 });
  finish();
  expect((await Promise.all(both)).map(({ ok }) => ok).sort()).toEqual([false, true]);
  expect(execute).toHaveBeenCalledTimes(1);

  // Of one that was cut off nobody knows whether it was done, so the owner is asked once more.
  const long = new Date(Date.now() - 600_000).toISOString();
  const cutOff = await propose({ status: 'approved', reviewed_at: long });
  execute.mockImplementation(async () => {
    await client.from('cofounder_actions').update({ last_error: 'cut off' }).eq('id', cutOff);
    return { success: true };
  });
  expect(await decide(cutOff)).toMatchObject({ result: { status: 'approved' } });
  expect(execute).toHaveBeenCalledTimes(1);
  const found = { ownerEmail, actionId: await propose({ status: 'approved', reviewed_at: long }) };
  expect(await confirmAction(found)).toMatchObject({ status: 409 });
  await decide(found.actionId);
  expect(await confirmAction(found)).toMatchObject({ result: { status: 'applied' } });
  expect(execute).toHaveBeenCalledTimes(1);

  expect(await decide(cutOff)).toMatchObject({ result: { status: 'applied' } });
  const { data } = await client.from('cofounder_actions').select('last_error').eq('id', cutOff);
  expect(data).toEqual([{ last_error: null }]);
});

test('a newer text takes the place of one that failed, which could undo it', async () => {
  const text = (field: string, proposedValue: string) => ({
    action_type: 'asc_metadata_update',
    payload: { type: 'asc_metadata_update', field, locale: 'ja', proposedValue, rationale: '' },
  });
  const old = await propose(text('keywords', 'old'));
  const other = await propose(text('subtitle', 'other'));
  for (const id of [old, other]) await decide(id);
  setStoreAccountSource({
    storeAccounts: async () => [],
    storeConnections: async () => [{ provider: 'app_store_connect', savedAt: null }],
  });
  PROVIDER_MAP.set('asc_write', { execute });
  await decide(await propose(text('keywords', 'new')));
  expect(await decide(old)).toMatchObject({ ok: false, error: 'Action already superseded' });
  expect(await decide(other)).toMatchObject({ result: { status: 'applied' } });
});

test('skipping is final', async () => {
  await connect();
  const id = await propose({ last_error: 'revoked' });
  expect(await decide(id, 'rejected')).toEqual({ ok: true, result: { status: 'rejected' } });
  expect(await rowOf('cofounder_recommendation_feedback')).toMatchObject({ reject_count: 1 });
  const late = { ok: false, status: 409, error: 'Action already rejected' };
  expect(await decide(id)).toEqual(late);
  expect(execute).not.toHaveBeenCalled();
});

test.each([
  ['an unknown id', crypto.randomUUID(), {}],
  ['no id at all', 'latest', {}],
  ['an action of someone else', '', { owner_email: 'else@lanternrow.example' }],
  ['an action outside of the seat', '', { app_id: '2' }],
])('%s is not found', async (_, id, row) => {
  const actionId = id || (await propose(row));
  const outcome = await reviewAction({ ownerEmail, actionId, decision: 'approved', appIds: ['1'] });
  expect(outcome).toEqual({ ok: false, status: 404, error: 'Action not found' });
});

test.each([
  ['openclaw', 'running'],
  ['cursor', 'queued'],
] as const)('a delegation to %s starts %s', async (provider, state) => {
  await connect({ provider });
  PROVIDER_MAP.set(provider, { execute });
  const payload = { type: 'engineering_delegate', provider, title: 'Widget', brief: 'Build it.' };
  await decide(await propose({ action_type: payload.type, payload }));
  PROVIDER_MAP.delete(provider);
  expect(await rowOf('cofounder_actions')).toMatchObject({ status: 'applied', run_status: state });
});
