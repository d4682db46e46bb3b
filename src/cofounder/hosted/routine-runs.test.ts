import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
  process.env.COFOUNDER_CREDENTIALS_SECRET = 'secret';
});

import type { Routine } from '#common/api/routines.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { type JobPayload, setCofounderJobRunner } from '#server/jobs.ts';
import { createCompany } from '../../../demo/company.ts';
import { startExpoPush } from '../../../demo/expo-push.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { startTelegram } from '../../../demo/telegram.ts';
import {
  CUT_OFF,
  createRoutine,
  getRoutineById,
  listRoutineRuns,
  resumeLostRoutineRuns,
} from '../automation/routines.ts';
import { runRoutineJob, startDueRoutines } from './routine-runs.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 1 });
const { ownerEmail } = company;
const [models, telegram, phones] = await Promise.all([
  startModelProviders(),
  startTelegram(company),
  startExpoPush(),
]);
for (const { variables } of [models, telegram, phones]) {
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
}

const started: JobPayload[] = [];
let isReachable = true;
setCofounderJobRunner({
  kind: 'hosted',
  supports: () => true,
  trigger: async (_task, payload) => {
    if (!isReachable) throw new Error('No answer');
    started.push(payload);
    return { id: 'run' };
  },
});
afterAll(async () => {
  setCofounderJobRunner(null);
  await Promise.all([models, telegram, phones].map((service) => service.close()));
});

const userId = '00000000-0000-4000-8000-000000000001';

beforeEach(async () => {
  await clear();
  started.length = 0;
  models.rules.length = 0;
  telegram.messages.length = 0;
  isReachable = true;
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const app = { user_id: userId, is_live: true, cofounder_enabled: true };
  await client.from('user_apps').insert({ ...app, app_id: 7, app_name: 'Tidewatch' });
  await client.from('cofounder_integrations').insert({
    owner_email: ownerEmail,
    provider: 'telegram',
    config: { chatId: String(telegram.chatId) },
    encrypted_credentials: encryptCredentials({ botToken: telegram.botToken }),
  });
});

const timezone = 'UTC';
/** Due an hour before the tests look. */
const now = new Date('2026-06-01T10:00:00Z');
const create = (more: Partial<Parameters<typeof createRoutine>[0]> = {}) =>
  createRoutine(
    {
      ownerEmail,
      appId: null,
      title: 'Prices',
      instruction: 'Compare the prices.',
      schedule: { kind: 'cron', cron: '0 9 * * *', timezone },
      ...more,
    },
    new Date('2026-05-30T12:00:00Z'),
  );
const once = { kind: 'once', runAt: '2026-06-01T09:00:00Z', timezone } as const;
const runsOf = ({ id }: Routine) => listRoutineRuns(ownerEmail, id);
const runStarted = () => Promise.all(started.splice(0).map(runRoutineJob));

test('what is due runs once, also when two processes look at the same moment', async () => {
  const [daily, single] = [await create(), await create({ schedule: once })];
  await Promise.all([startDueRoutines(now), startDueRoutines(now), startDueRoutines(now)]);
  await startDueRoutines(now);
  // Whoever is told twice to run it runs it once.
  const told = started.map(({ runId }) => runId);
  expect(new Set(told).size).toBe(2);
  models.rules[0] = () => ({ text: 'All is well.' });
  await Promise.all(started.splice(0).flatMap((job) => [runRoutineJob(job), runRoutineJob(job)]));
  expect(models.conversations.filter(({ question }) => /Compare/.test(question))).toHaveLength(2);

  expect(await getRoutineById(daily.id)).toMatchObject({
    status: 'active',
    runCount: 1,
    // The days that nobody looked stay missed.
    nextRunAt: expect.stringMatching(/^2026-06-02T09:00/),
  });
  expect(await getRoutineById(single.id)).toMatchObject({ status: 'done', runCount: 1 });
  expect(await runsOf(daily)).toMatchObject([{ status: 'completed', output: 'All is well.' }]);
  // In the chat stands what the owner wrote, without what the model is told besides.
  const { data: turns } = await client.from('cofounder_ask_threads').select('question');
  expect(turns).toEqual(Array(2).fill({ question: 'Compare the prices.' }));
});

test('a run whose process is gone gets one more try', async () => {
  const routine = await create({ schedule: once });
  const loseRun = () =>
    client
      .from('cofounder_routine_runs')
      .update({ status: 'running', started_at: new Date(Date.now() - 3_600_000).toISOString() })
      .eq('routine_id', routine.id);
  await startDueRoutines(now);
  await resumeLostRoutineRuns();
  expect(started).toHaveLength(1);
  await loseRun();
  await resumeLostRoutineRuns();
  await resumeLostRoutineRuns();
  expect(started).toHaveLength(2);
  models.rules[0] = () => ({ text: 'All is well.' });
  await runRoutineJob(started.pop() ?? {});
  expect(await runsOf(routine)).toMatchObject([{ status: 'completed', error: null }]);

  await client.from('cofounder_routine_runs').update({ error: CUT_OFF }).eq('status', 'completed');
  await loseRun();
  await resumeLostRoutineRuns();
  expect(await runsOf(routine)).toMatchObject([{ status: 'failed', error: CUT_OFF }]);
  expect(await getRoutineById(routine.id)).toMatchObject({ lastError: CUT_OFF });
});

test('a run that could not be started is due again', async () => {
  const routine = await create({ schedule: once });
  isReachable = false;
  expect(await startDueRoutines(now)).toEqual({ started: 0 });
  isReachable = true;
  expect(await startDueRoutines(now)).toEqual({ started: 1 });
  expect(await runsOf(routine)).toHaveLength(1);
});

test('the owner hears of every result, or of those that need them', async () => {
  const routine = await create({ notify: 'always' });
  const quiet = await create({ title: 'Quiet' });
  const phone = { owner_email: ownerEmail, expo_push_token: 'ExponentPushToken[1]' };
  await client.from('device_push_tokens').insert(phone);
  models.rules[0] = () => ({ text: 'Nothing new.' });
  await startDueRoutines(now);
  await runStarted();
  expect(telegram.messages.map(({ text }) => text)).toEqual(['Prices\n\nNothing new.']);
  expect(phones.notices).toMatchObject([{ title: 'Prices', body: 'Nothing new.' }]);
  expect(await runsOf(routine)).toMatchObject([{ channels: ['telegram', 'push'], error: null }]);
  expect(await runsOf(quiet)).toMatchObject([{ channels: [], status: 'completed' }]);

  phones.gone.add(phone.expo_push_token);
  telegram.block();
  models.rules[0] = () => ({ text: 'Two prices fell.' });
  await startDueRoutines(new Date('2026-06-02T10:00:00Z'));
  await runStarted();
  const [last] = await runsOf(quiet);
  expect(last).toMatchObject({ output: 'Two prices fell.', channels: [] });
  expect(last?.error).toMatch(/^It didn't arrive by telegram: /);
});

test('nothing runs for a paused co-founder, and what fails says why', async () => {
  const routine = await create();
  const preferences = client.from('cofounder_preferences');
  await preferences.insert({ owner_email: ownerEmail, enabled: false });
  await startDueRoutines(now);
  expect(started).toEqual([]);
  expect(await runsOf(routine)).toMatchObject([
    { status: 'skipped', error: 'Your co-founder is paused.' },
  ]);
  await client.from('cofounder_preferences').update({ enabled: true }).eq('enabled', false);
  await client.from('user_apps').delete().eq('app_id', 7);
  await startDueRoutines(new Date('2026-06-02T10:00:00Z'));
  await expect(runStarted()).rejects.toThrow('There is no live app to look at.');
  expect(await getRoutineById(routine.id)).toMatchObject({ consecutiveFailures: 1, runCount: 1 });
});
