import { Hono } from 'hono';
import { beforeEach, expect, test, vi } from 'vitest';
import { DatabaseError } from '#common/database.ts';
import { errorHandler } from '#server/api/errors.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { endInterruptedActions } from '#server/stale-action-errors.ts';
import { registerCofounderRoutes } from './routes.ts';

const { db, client, clear } = await testDatabase();
const email = 'maya@lanternrow.example';
let storeAppIds: string[] | null = null;

beforeEach(async () => {
  await clear();
  storeAppIds = null;
  // Approvals without a connected integration are logged.
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  return () => vi.restoreAllMocks();
});

const app = new Hono<ServerEnv>();
app.use(jsonBody(10_000));
registerCofounderRoutes(app, async (c, next) => {
  c.set('orvantaWebUser', { id: 'user', email });
  c.set('workspace', { storeAppIds } as WorkspaceContext);
  await next();
});
app.onError(errorHandler);

async function call(method: string, path: string, body?: object) {
  const headers = { 'Content-Type': 'application/json' };
  const init = { method, headers, ...(body && { body: JSON.stringify(body) }) };
  const reply = await app.request(`/cofounder/actions${path}`, init);
  return { status: reply.status, ...(await reply.json()) };
}

let minute = 0;

async function queue(row: object = {}): Promise<string> {
  minute += 1;
  const { data } = await client
    .from('cofounder_actions')
    .insert({
      owner_email: email,
      app_id: '1',
      fingerprint: crypto.randomUUID(),
      action_type: 'linear_issue',
      payload: { type: 'linear_issue', title: 'Fix the alarm', description: 'It rings twice.' },
      created_at: new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString(),
      ...row,
    })
    .select('id')
    .single();
  return data?.id;
}

const refusal = (status: number, code: string, message: string) => ({
  status,
  error: { code, message },
});

test('lists the newest actions that match, and counts them all', async () => {
  const first = await queue({ last_error: 'Refused', status: 'approved' });
  const second = await queue({ app_id: '2' });
  await queue({ owner_email: 'else@lanternrow.example' });
  const list = async (query: string) => {
    const { data } = await call('GET', query);
    return [data.actions.map(({ id }: { id: string }) => id), data.total];
  };
  expect(await list('')).toEqual([[second, first], 2]);
  expect(await list('?limit=1')).toEqual([[second], 2]);
  expect(await list('?limit=0')).toEqual([[], 2]);
  expect(await list('?appId=1&status=approved')).toEqual([[first], 1]);
  expect(await list(`?id=${second}&appId=1`)).toEqual([[], 0]);
  expect(await list('?reportId=latest')).toEqual([[], 0]);
  expect((await call('GET', `?id=${first}`)).data.actions[0]).toMatchObject({
    lastError: 'Refused',
    payload: { title: 'Fix the alarm' },
  });
  storeAppIds = ['1', '7'];
  expect(await list('')).toEqual([[first], 1]);
  expect(await list('?appId=2')).toEqual([[], 0]);
});

test('the first list after an execution was cut off says so, however soon it comes', async () => {
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  await call('GET', '');
  const cutOff = await queue({ status: 'approved', reviewed_at: minutesAgo(4) });
  const running = await queue({ status: 'approved', reviewed_at: minutesAgo(2) });
  const { data } = await call('GET', '');
  expect(data.actions).toMatchObject([
    { id: running, lastError: null },
    { id: cutOff, lastError: expect.stringMatching(/^It isn't known whether this was done/) },
  ]);

  // Whatever the clock says since.
  await queue({ status: 'approved', reviewed_at: minutesAgo(-60) });
  await endInterruptedActions(email);
  const told = (await call('GET', '')).data.actions.map(
    ({ lastError }: { lastError: string | null }) => lastError !== null,
  );
  expect(told).toEqual([true, true, true]);
});

test('counts what waits, what failed and what is blocked', async () => {
  const stats = async (query = '') => (await call('GET', `/stats${query}`)).data;
  for (const last_error of ['Refused', 'Refused', null]) {
    await queue({ status: 'approved', last_error });
  }
  expect(await stats()).toMatchObject({ proposed: 0, failed: 2, blocked: 0 });
  for (const last_error of ['not connected', null, null]) await queue({ app_id: '2', last_error });
  expect(await stats()).toEqual({
    total: 6,
    byStatus: { approved: 3, proposed: 3 },
    proposed: 3,
    failed: 3,
    blocked: 3,
  });
  expect(await stats('?appId=2')).toMatchObject({ total: 3, failed: 1, blocked: 1 });
  storeAppIds = ['1', '7'];
  expect(await stats()).toMatchObject({ total: 3 });
  expect(await stats('?appId=2')).toMatchObject({ total: 0 });
});

test('approving answers what came of it, and skipping is final', async () => {
  const id = await queue();
  const error = 'Linear: not connected, so nothing was changed.';
  expect(await call('PATCH', `/${id}/review`, { decision: 'approved' })).toMatchObject({
    status: 200,
    data: { id, status: 'approved', last_error: error, executionResult: { error } },
  });
  expect(await call('PATCH', `/${id}/review`, { decision: 'rejected' })).toMatchObject({
    data: { status: 'rejected', executionResult: { status: 'rejected' } },
  });
  expect(await call('PATCH', `/${id}/review`, { decision: 'approved' })).toEqual(
    refusal(409, 'INVALID_STATE', 'Action already rejected'),
  );
  const unknown = `/${crypto.randomUUID()}/review`;
  expect(await call('PATCH', unknown, { decision: 'approved' })).toEqual(
    refusal(404, 'NOT_FOUND', 'Action not found'),
  );
  expect(await call('PATCH', `/${id}/review`, { decision: 'yes' })).toEqual(
    refusal(400, 'INVALID_PARAM', "decision must be 'approved' or 'rejected'"),
  );
});

test('many are reviewed one after another', async () => {
  const review = (actionIds: unknown, decision: unknown = 'approved') =>
    call('POST', '/bulk-review', { actionIds, decision });
  const invalid = (message: string) => refusal(400, 'INVALID_PARAM', message);
  const id = await queue();
  expect(await review([])).toEqual(invalid('actionIds must be a non-empty array'));
  expect(await review([id], 'later')).toEqual(invalid("decision must be 'approved' or 'rejected'"));
  expect(await review(Array(51).fill(id))).toEqual(invalid('Maximum 50 actions per bulk request'));
  const { data } = await review(['latest', id, crypto.randomUUID()]);
  expect(data).toEqual({
    decision: 'approved',
    total: 3,
    succeeded: 1,
    failed: 2,
    results: [
      { actionId: 'latest', ok: false, error: 'Action not found' },
      { actionId: id, ok: true, error: 'Linear: not connected, so nothing was changed.' },
      { actionId: expect.any(String), ok: false, error: 'Action not found' },
    ],
  });
});

test('what was applied stays; only what was rejected comes back', async () => {
  const gone = refusal(404, 'NOT_FOUND', 'Action not found, already applied, or not yours');
  const applied = await queue({ status: 'applied' });
  expect(await call('DELETE', `/${applied}`)).toEqual(gone);
  expect(await call('DELETE', '/latest')).toEqual(gone);

  const id = await queue();
  const invalid = 'Action not found, not yours, or not in a rejected state';
  expect(await call('POST', `/${id}/restore`)).toEqual(refusal(409, 'INVALID_STATE', invalid));
  await call('PATCH', `/${id}/review`, { decision: 'rejected' });
  expect(await call('POST', `/${id}/restore`)).toMatchObject({
    data: { id, status: 'proposed', reviewed_at: null },
  });
  const { data } = await client.from('cofounder_recommendation_feedback').select('status');
  expect(data).toEqual([{ status: 'superseded' }]);

  storeAppIds = ['2'];
  expect(await call('DELETE', `/${id}`)).toEqual(gone);
  storeAppIds = null;
  expect(await call('DELETE', `/${id}`)).toEqual({ status: 200, data: { id, deleted: true } });
});

test.each([
  { table: 'cofounder_actions', method: 'GET', path: '' },
  { table: 'cofounder_integrations', method: 'PATCH', path: '/ID/review' },
])('while $table can’t be read, nothing is taken for none', async ({ table, method, path }) => {
  const id = await queue();
  await db.exec(`alter table ${table} rename to gone`);
  try {
    const body = method === 'GET' ? undefined : { decision: 'approved' };
    expect(await call(method, path.replace('ID', id), body)).toEqual(
      refusal(500, 'DB_ERROR', new DatabaseError({ message: '' }).message),
    );
  } finally {
    await db.exec(`alter table gone rename to ${table}`);
  }
  expect((await call('GET', '')).data.actions).toMatchObject([{ id, status: 'proposed' }]);
});
