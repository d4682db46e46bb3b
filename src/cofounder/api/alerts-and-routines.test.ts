import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ShownRoutine } from '#common/api/routines.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { JobRunnerError, setCofounderJobRunner } from '#server/jobs.ts';
import { claimRoutineRun, finishRoutineRun, getRoutineById } from '../automation/routines.ts';
import { testApi } from './test-api.ts';

const { db, client, clear } = await testDatabase();
const ownerEmail = 'ida@example.com';
const { call, caller } = testApi(ownerEmail);

const runner = {
  kind: 'hosted' as 'hosted' | 'local',
  supports: () => true,
  trigger: async () => ({ id: 'run_1' }),
};

beforeEach(async () => {
  await clear();
  setCofounderJobRunner(runner);
  caller.seat = null;
  const userId = '00000000-0000-4000-8000-000000000001';
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  await client.from('user_apps').insert({ user_id: userId, app_id: 7, app_name: 'Tidewatch' });
  await client
    .from('cofounder_preferences')
    .insert({ owner_email: ownerEmail, timezone: 'Europe/Berlin' });
});
afterEach(() => setCofounderJobRunner(null));

const task = { title: 'Prices', instruction: 'Compare the prices.', cron: '0 9 * * 1' };
const create = async (more = {}): Promise<ShownRoutine> =>
  (await call('POST', '/routines', { ...task, ...more })).routine;
const refused = (message: string) => ({ status: 400, code: 'INVALID_PARAM', message });

test('a routine is made, changed and deleted by its owner', async () => {
  expect(await create({ appId: '7', title: `${'t'.repeat(118)} and more` })).toMatchObject({
    appId: '7',
    title: `${'t'.repeat(118)}…`,
    createdVia: 'dashboard',
    scheduleLabel: 'Mondays at 09:00 (Europe/Berlin)',
    nextRunLocal: expect.stringMatching(/ 09:00$/),
  });
  const fromTemplate = { templateKey: 'weekly_numbers', appId: 'portfolio' };
  const { routine } = await call('POST', '/routines', fromTemplate);
  expect(routine).toMatchObject({ appId: null, notify: 'always', createdVia: 'template' });

  const change = (body: object) => call('PATCH', `/routines/${routine.id}`, body);
  expect(await change({ status: 'paused', cron: '30 8 * * *' })).toMatchObject({
    routine: { status: 'paused', nextRunAt: routine.nextRunAt, scheduleCron: '30 8 * * *' },
  });
  const resumed = await change({ status: 'active' });
  expect(resumed.routine.nextRunLocal).toMatch(/ 08:30$/);
  expect(await change({ title: ' ' })).toMatchObject(refused('A routine needs a title.'));

  caller.email = 'else@example.com';
  expect(await change({ title: 'Mine' })).toMatchObject({ status: 404 });
  caller.email = ownerEmail;
  caller.seat = ['7'];
  expect(await change({ title: 'Mine' })).toMatchObject({ status: 404 });
  expect((await call('GET', '/routines')).routines).toEqual([]);
  caller.seat = null;
  expect(await call('DELETE', `/routines/${routine.id}`)).toEqual({
    id: routine.id,
    status: 'archived',
  });
  expect(await change({ status: 'active' })).toMatchObject({ status: 404 });
  expect((await call('GET', '/routines?appId=')).routines).toHaveLength(1);
  expect(await call('DELETE', '/routines/7')).toMatchObject({ status: 404 });
  expect(await call('GET', '/routines/7/runs')).toEqual({ runs: [] });
});

test.each([
  [{ runAt: '2030-01-01T09:00' }, 'Give either cron or runAt, not both.'],
  [
    { cron: '', runAt: '2020-01-01T09:00' },
    '"2020-01-01T09:00" is not a future local date-time (YYYY-MM-DDTHH:mm).',
  ],
  [{ cron: ' ' }, 'A routine needs a schedule (cron or runAt).'],
  [{ title: '' }, 'A routine needs a title and an instruction.'],
  [{ appId: '8' }, "That app isn't in your apps."],
  [{ templateKey: 'x' }, 'Unknown routine template.'],
  [{ cron: '*/5 * * * *' }, 'Routines can run at most once an hour.'],
])('with %j it is refused', async (more, message) => {
  expect(await call('POST', '/routines', { ...task, ...more })).toMatchObject(refused(message));
});

test('an owner has twenty active ones at most', async () => {
  const routines = [];
  for (let place = 0; place < 20; place += 1) routines.push(await create());
  const full = refused('You already have 20 active routines. Pause or delete one first.');
  expect(await call('POST', '/routines', task)).toMatchObject(full);
  const path = `/routines/${routines[0]?.id}`;
  await call('PATCH', path, { status: 'paused' });
  await create();
  expect(await call('PATCH', path, { status: 'active' })).toMatchObject(full);
});

test('one that runs already is not started again, and one that keeps failing is paused', async () => {
  const { id } = await create();
  const start = () => call('POST', `/routines/${id}/run`);
  const both = await Promise.all([start(), start()]);
  const statuses = both.map(({ status }) => status);
  expect(statuses.sort()).toEqual([409, 'queued']);

  const fail = async (countFailure: boolean) => {
    const routine = await getRoutineById(id);
    const run =
      routine &&
      (await claimRoutineRun({ routine, scheduledFor: new Date(), triggerSource: 'manual' }));
    if (run) await finishRoutineRun({ run, routine, status: 'failed', countFailure });
    return getRoutineById(id);
  };
  await fail(true);
  await fail(false);
  expect(await fail(true)).toMatchObject({ status: 'active', consecutiveFailures: 2, runCount: 3 });
  expect(await fail(true)).toMatchObject({ status: 'paused', lastError: 'Failed' });
  const { runs } = await call('GET', `/routines/${id}/runs?limit=500`);
  expect(runs.map((run: { status: string }) => run.status)).toEqual([
    ...Array(4).fill('failed'),
    'queued',
  ]);
});

test('where nothing would start it, no routine is saved or run', async () => {
  const { id } = await create();
  const unserved = () => Promise.reject(new JobRunnerError('NOT_CONFIGURED', 'x'));
  setCofounderJobRunner({ ...runner, trigger: unserved });
  const message = "Routines can't run on this runtime.";
  expect(await call('POST', `/routines/${id}/run`)).toMatchObject({ status: 503, message });
  expect(await getRoutineById(id)).toMatchObject({ lastError: 'Could not start the run.' });

  setCofounderJobRunner({ ...runner, kind: 'local' });
  const here = { status: 503, message: expect.stringContaining("schedules don't run on this") };
  expect(await call('POST', '/routines', task)).toMatchObject(here);
  expect(await call('PATCH', `/routines/${id}`, { cron: '0 8 * * *' })).toMatchObject(here);
  expect(await call('POST', `/routines/${id}/run`)).toMatchObject({ status: 503, message });
});

test('alerts are listed newest first, within the seat', async () => {
  const row = { owner_email: ownerEmail, severity: 'high', cost_usd: 0.25 };
  await client.from('cofounder_alerts').insert([
    { ...row, app_id: '7', title: 'Old', created_at: '2026-06-01T00:00:00Z' },
    { ...row, app_id: '8', title: 'New', created_at: '2026-06-02T00:00:00Z' },
    { ...row, owner_email: 'else@example.com', created_at: '2026-06-03T00:00:00Z' },
  ]);
  const titles = async (query = '') =>
    (await call('GET', `/alerts${query}`)).alerts.map(({ title }: { title: string }) => title);
  expect(await titles('?limit=x')).toEqual(['New', 'Old']);
  expect(await titles('?limit=-4')).toEqual(['New']);
  caller.seat = ['7'];
  expect(await titles()).toEqual(['Old']);
});
