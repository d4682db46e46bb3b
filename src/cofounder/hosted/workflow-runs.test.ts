import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { type JobPayload, setCofounderJobRunner } from '#server/jobs.ts';
import { startService } from '../../../demo/service.ts';
import { testApi } from '../api/test-api.ts';
import { recordSignal } from '../automation/signals.ts';
import { endLostWorkflowRuns } from '../automation/workflows.ts';
import { runWorkflowJob, runWorkflowScheduler } from './workflow-runs.ts';

const { client, clear } = await testDatabase('hosted');
const owner = 'maya@lanternrow.example';
const { call, caller } = testApi(owner);
const started: JobPayload[] = [];
const hosted = {
  kind: 'hosted' as const,
  supports: () => true,
  trigger: async (_task: string, payload: JobPayload) => {
    started.push(payload);
    return { id: 'run' };
  },
};

let answer: object = {};
const asked: Record<string, unknown>[] = [];
const web = new Hono<{ Bindings: HttpBindings }>();
web.post('/api/cron/run-workflow', async (c) => {
  if (c.req.header('authorization') !== 'Bearer cron') return c.json({ error: 'No' }, 401);
  asked.push(await c.req.json());
  return c.json(answer);
});
const runner = await startService(web, () => ({ error: 'Too many blocks' }));
vi.spyOn(config, 'cofounder', 'get').mockReturnValue({
  ...config.cofounder,
  triggerSecretKey: 'key',
});
vi.spyOn(config, 'workflowRunner', 'get').mockReturnValue({
  webUrl: runner.address,
  cronSecret: 'cron',
});

beforeEach(async () => {
  await clear();
  started.length = 0;
  asked.length = 0;
  caller.seat = null;
  setCofounderJobRunner(hosted);
});
afterAll(async () => {
  setCofounderJobRunner(null);
  await runner.close();
});

const graph = { nodes: [], edges: [] };
const save = async (more: object = {}) =>
  call('POST', '/workflows', { name: 'Daily', graph, status: 'deployed', appId: '7', ...more });

test('a workflow is saved whole, for its owner alone', async () => {
  expect(await save({ name: ' ' })).toMatchObject({ status: 400, message: 'name is required' });
  expect(await save({ status: 'archived' })).toMatchObject({ message: 'invalid status' });
  expect(await save({ graph: { nodes: [] } })).toMatchObject({ code: 'BAD_REQUEST' });
  const crons = [' 0 8 * * * ', '', 4];
  const { workflow } = await save({ scheduleCrons: crons, graph: { ...graph, extra: 1 } });
  expect(workflow).toMatchObject({
    status: 'deployed',
    graph,
    scheduleCrons: ['0 8 * * *'],
    timezone: 'UTC',
    emitSignalOnComplete: true,
  });
  const changed = await save({ id: workflow.id, name: 'n'.repeat(130), status: 'paused' });
  expect(changed.workflow).toMatchObject({ id: workflow.id, name: 'n'.repeat(120) });
  const path = `/workflows/${workflow.id}/run`;
  expect(await call('POST', path)).toMatchObject({ status: 409, code: 'NOT_DEPLOYED' });

  caller.seat = ['8'];
  expect(await save({ id: workflow.id })).toMatchObject({ code: 'WORKSPACE_APP_FORBIDDEN' });
  expect((await call('GET', '/workflows')).count).toBe(0);
  caller.seat = null;
  caller.email = 'else@lanternrow.example';
  expect(await save({ id: workflow.id })).toMatchObject({ status: 404 });
  expect(await call('POST', path)).toMatchObject({ status: 404 });
  caller.email = owner;
  expect(await call('GET', '/workflows?status=paused')).toMatchObject({ count: 1 });

  const id = crypto.randomUUID();
  for (const name of ['Asked for', 'Asked for again']) {
    expect((await save({ id, name })).workflow).toMatchObject({ id, name });
  }
  expect(await call('GET', '/workflows')).toMatchObject({ count: 2 });

  setCofounderJobRunner({ ...hosted, kind: 'local' });
  expect(await save()).toMatchObject({ status: 503, code: 'UNAVAILABLE' });
});

test('a run tells what came of it and proposes what the owner wants of it', async () => {
  const { workflow } = await save({ proposeMissionOnSuccess: true });
  expect(await call('POST', `/workflows/${workflow.id}/run`)).toMatchObject({
    triggerRunId: 'run',
  });
  answer = { ok: true, logs: [{ title: 'Start' }], output: 'o'.repeat(1500) };
  const run = await runWorkflowJob(started[0] ?? {}, 'run');
  expect(run).toMatchObject({ ok: true, error: null });
  expect(asked).toEqual([
    {
      workflowId: workflow.id,
      runId: run.runId,
      ownerEmail: owner,
      appId: '7',
      graph,
      proposeMissionOnSuccess: true,
      emitSignalOnComplete: true,
      signalIds: [],
      triggerSource: 'manual',
    },
  ]);
  const { data: signals } = await client.from('cofounder_signals').select('kind, summary');
  expect(signals).toEqual([{ kind: 'workflow_update', summary: 'Workflow “Daily” completed' }]);
  const { data: missions } = await client.from('cofounder_missions').select('title, objective');
  expect(missions).toEqual([{ title: 'From workflow: Daily', objective: 'o'.repeat(1000) }]);
});

test.each([
  ['its own words', { ok: false, error: 'No tool' }, {}, 'No tool'],
  ['a refusal', {}, { status: 422 }, 'Too many blocks'],
  ['a proxy’s page', {}, { status: 502, body: '<html>' }, 'HTTP 502'],
])('a run that fails says why: %s', async (_, given, failure, error) => {
  const { workflow } = await save();
  answer = given;
  if ('status' in failure) runner.fail(failure);
  const payload = { workflowId: workflow.id, triggerSource: 'schedule' };
  expect(await runWorkflowJob(payload, 'run')).toMatchObject({ ok: false, error });
  const { data: runs } = await client.from('cofounder_workflow_runs').select('status, error');
  expect(runs).toEqual([{ status: 'failed', error }]);
  const { workflows } = await call('GET', '/workflows');
  expect(workflows).toMatchObject([{ lastError: error, lastRunAt: expect.any(String) }]);
  expect((await client.from('cofounder_signals').select('id')).data).toEqual([]);
});

test('deployed workflows start by the clock of their time zone, and when something is noticed', async () => {
  const daily = { scheduleCrons: ['0 8 * * *'], timezone: 'Europe/Berlin' };
  const { workflow } = await save({ ...daily, triggerSignalKinds: ['anomaly', 'churn_spike'] });
  await save({ ...daily, status: 'paused', triggerSignalKinds: ['anomaly'] });
  expect(await runWorkflowScheduler(new Date('2026-07-01T08:00:00Z'))).toEqual({ triggered: 0 });
  expect(await runWorkflowScheduler(new Date('2026-07-01T06:00:00Z'))).toEqual({ triggered: 1 });
  expect(started.splice(0)).toEqual([{ workflowId: workflow.id, triggerSource: 'schedule' }]);
  // Where it is 08:00 at half past two.
  await save({ ...daily, timezone: 'Asia/Kolkata' });
  expect(await runWorkflowScheduler(new Date('2026-07-01T02:15:00Z'))).toEqual({ triggered: 0 });
  expect(await runWorkflowScheduler(new Date('2026-07-01T02:30:00Z'))).toEqual({ triggered: 1 });
  started.length = 0;

  const signal = { ownerEmail: owner, appId: '7', severity: 'low', summary: '' } as const;
  await recordSignal({ ...signal, kind: 'runway_low', fingerprint: 'a' });
  const { id } = await recordSignal({ ...signal, kind: 'anomaly', fingerprint: 'b' });
  await recordSignal({ ...signal, kind: 'anomaly', fingerprint: 'b' });
  expect(started).toEqual([{ workflowId: workflow.id, triggerSource: 'signal', signalIds: [id] }]);
});

test('what was due while nobody looked runs once it can, unless its schedule is newer', async () => {
  const { workflow } = await save({ scheduleCrons: ['30 5 * * *'] });
  const look = (time: string) => runWorkflowScheduler(new Date(`2099-07-01T${time}:00Z`));
  expect(await look('05:15')).toEqual({ triggered: 0 });
  expect(await look('06:45')).toEqual({ triggered: 1 });
  expect(await look('12:00')).toEqual({ triggered: 0 });
  await client.from('cofounder_workflow_runs').insert({
    workflow_id: workflow.id,
    owner_email: owner,
    started_at: '2099-07-01T06:45:02Z',
  });
  expect(await look('07:00')).toEqual({ triggered: 0 });
  // The clock of this machine is past that hour, at which the workflow wasn't there yet.
  expect(await runWorkflowScheduler(new Date('2020-07-01T06:45:00Z'))).toEqual({ triggered: 0 });
});

test('a run whose process is gone has failed, and says so', async () => {
  const { workflow } = await save();
  const run = { workflow_id: workflow.id, owner_email: owner };
  const begun = [3_600_000, 60_000].map((ago) => new Date(Date.now() - ago).toISOString());
  const rows = begun.map((time) => ({ ...run, started_at: time }));
  await client.from('cofounder_workflow_runs').insert(rows);
  await endLostWorkflowRuns();
  const { data } = await client
    .from('cofounder_workflow_runs')
    .select('status')
    .order('started_at');
  expect(data).toEqual([{ status: 'failed' }, { status: 'running' }]);
  expect((await call('GET', '/workflows')).workflows).toMatchObject([
    { lastError: expect.stringContaining('cut off') },
  ]);
});
