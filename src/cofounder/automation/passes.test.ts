import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { RowChanges, TableRow } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { type JobPayload, type JobTriggerOptions, setCofounderJobRunner } from '#server/jobs.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { endInterruptedRuns, endLostRuns } from './interrupted-runs.ts';
import { BRIEF_TASK, loadActivePreferences, runSchedules } from './passes.ts';
import { giveRefusedRunsAnotherTry, type RunMarks } from './runs-of-today.ts';
import { recordSignal } from './signals.ts';

const { client, clear } = await testDatabase();
vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'a secret of this test');
const ownerEmail = 'ida@example.com';
const userId = '00000000-0000-4000-8000-000000000001';

let started: { taskId: string; payload: JobPayload; options: JobTriggerOptions }[] = [];
let tasks: string[] = [];
setCofounderJobRunner({
  kind: 'local',
  supports: (taskId) => tasks.includes(taskId),
  trigger: async (taskId, payload, options = {}) => {
    started.push({ taskId, payload, options });
    return { id: String(started.length) };
  },
});
afterAll(() => setCofounderJobRunner(null));

/** A Tuesday in the middle of the day, UTC, so that no test crosses midnight. */
const now = new Date(`${isoDaysAgo(((new Date().getUTCDay() + 5) % 7) + 7)}T12:00:00Z`);
const minutesAgo = (minutes: number) => new Date(now.getTime() - minutes * 60_000).toISOString();

beforeEach(async () => {
  await clear();
  started = [];
  tasks = [BRIEF_TASK];
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  const app = { user_id: userId, platform: 'ios', is_live: true, cofounder_enabled: true };
  await client.from('user_apps').insert([
    { ...app, app_id: 1 },
    { ...app, app_id: 2 },
    { ...app, app_id: 3 },
    { ...app, app_id: 4, is_live: false },
  ]);
  const day = { user_id: userId, metric_date: '2026-01-01' };
  await client.from('asc_daily_metrics').insert([
    { ...day, app_apple_id: '1' },
    { ...day, app_apple_id: '2' },
  ]);
  await prefer({
    schedule_crons: ['0 12 * * *'],
    portfolio_enabled: false,
    llm_api_key_encrypted: encryptApiKey('own-key'),
  });
});

const prefer = (settings: RowChanges<'cofounder_preferences'>) =>
  client
    .from('cofounder_preferences')
    .upsert(
      { owner_email: ownerEmail, timezone: 'UTC', llm_provider: 'openai', ...settings },
      { onConflict: 'owner_email' },
    );
const pass = async (inFlight: string[] = []) =>
  runSchedules(await loadActivePreferences(ownerEmail), {
    now,
    catchUp: { windowHours: 24, minLagMinutes: 1 },
    inFlightApps: () => new Set(inFlight),
  });
const startedApps = async (inFlight?: string[]) =>
  (await pass(inFlight)).map(({ appId, catchUpAttempt = 0 }) => `${appId}#${catchUpAttempt}`);

test('live apps with figures get their briefing, with what has happened to them', async () => {
  const signal = { ownerEmail, kind: 'churn_spike', fingerprint: 'a', summary: 'Churn.' } as const;
  const { id } = await recordSignal({ ...signal, appId: '2', severity: 'high' });
  await recordSignal({ ...signal, appId: '1', severity: 'low' });
  const brief = {
    ownerEmail,
    triggerSource: 'schedule',
    cadence: 'daily',
    suppressEmailPerApp: false,
    suppressTelegramPerApp: false,
    suppressSlackPerApp: false,
    suppressPhonePerApp: false,
  };
  expect(await pass()).toEqual([
    { ...brief, appId: '1' },
    { ...brief, appId: '2', signalIds: [id] },
  ]);
  expect(new Set(started.map(({ options }) => options.idempotencyKey)).size).toBe(2);
  expect(await startedApps(['1'])).toEqual(['2#0']);
});

test('many apps are told of in one message, once all are written', async () => {
  tasks.push('cofounder-email-digest');
  const appIds = ['1', '2', '5', '6', '7', '8'];
  const app = { user_id: userId, platform: 'ios', is_live: true, cofounder_enabled: true };
  await client.from('user_apps').insert(appIds.slice(2).map((id) => ({ ...app, app_id: +id })));
  const day = { user_id: userId, metric_date: '2026-01-01' };
  await client
    .from('asc_daily_metrics')
    .insert(appIds.slice(2).map((id) => ({ ...day, app_apple_id: id })));
  const briefs = await pass();
  expect(briefs.map(({ appId }) => appId)).toEqual(appIds);
  for (const brief of briefs) {
    expect(brief).toMatchObject({ suppressEmailPerApp: true, suppressTelegramPerApp: false });
  }

  const written = { status: 'completed', started_at: minutesAgo(9), completed_at: minutesAgo(5) };
  const metrics = { digests: ['email'] };
  for (const id of appIds.slice(1)) await addRun({ app_id: id, ...written, metrics });
  started = [];
  await pass(['1']);
  expect(started).toEqual([]);
  await addRun({ ...written, metrics });
  await pass();
  expect(started).toMatchObject([
    { taskId: 'cofounder-email-digest', payload: { ownerEmail, runIds: { length: 6 } } },
  ]);
  await client
    .from('cofounder_runs')
    .update({ metrics: { ...metrics, told: ['email'] } })
    .neq('status', '');
  await pass();
  expect(started).toHaveLength(1);
});

test.each<[string, RowChanges<'cofounder_preferences'>, string[]]>([
  ['missed this morning', { schedule_crons: ['30 7 * * *'] }, ['1#1', '2#1']],
  ['later today', { schedule_crons: ['30 15 * * *'] }, []],
  ['no schedule', { schedule_crons: [] }, []],
  ['paused', { enabled: false }, []],
  ['events alone', { proactive_mode: 'event_only' }, []],
  ['no key for the models', { llm_api_key_encrypted: null }, []],
])('%s', async (_, settings, apps) => {
  await prefer(settings);
  expect(await startedApps()).toEqual(apps);
});

test('a briefing that was missed takes up what has happened, too', async () => {
  await prefer({ schedule_crons: ['30 7 * * *'] });
  const signal = { ownerEmail, kind: 'churn_spike', fingerprint: 'a', summary: 'Churn.' } as const;
  const { id } = await recordSignal({ ...signal, appId: '1', severity: 'high' });
  expect((await pass())[0]).toMatchObject({ appId: '1', signalIds: [id], catchUpAttempt: 1 });
});

test('once a week all apps are looked at together, also after a morning that failed', async () => {
  const weekly = { portfolio_enabled: true, schedule_crons: ['0 12 * * *'] };
  await prefer({ ...weekly, portfolio_schedule_crons: ['0 12 * * 2'] });
  expect((await pass()).map(({ cadence }) => cadence)).toEqual([
    'weekly_portfolio',
    'weekly_portfolio',
  ]);
  await prefer({ ...weekly, portfolio_schedule_crons: ['0 8 * * 2'] });
  await addRun({ status: 'failed', completed_at: minutesAgo(200) });
  expect(await pass()).toMatchObject([
    { appId: '1', cadence: 'weekly_portfolio', catchUpAttempt: 1 },
    { appId: '2', cadence: 'weekly_portfolio', catchUpAttempt: 1 },
  ]);
});

const addRun = (run: Partial<TableRow<'cofounder_runs'>> = {}) =>
  client.from('cofounder_runs').insert({
    owner_email: ownerEmail,
    app_id: '1',
    status: 'running',
    trigger_source: 'schedule',
    started_at: minutesAgo(240),
    ...run,
  });

const failed = (minutes: number, metrics: RunMarks = {}) => ({
  status: 'failed',
  completed_at: minutesAgo(minutes),
  metrics,
});
const provider = 'openai';

test.each<[string, Partial<TableRow<'cofounder_runs'>>, string | null]>([
  ['done', { status: 'completed' }, null],
  ['an analysis of the owner’s own', { status: 'completed', trigger_source: 'manual' }, null],
  ['one that nobody sees', { status: 'completed', internal: true }, '1#1'],
  ['yesterday’s', { status: 'completed', started_at: minutesAgo(800) }, '1#1'],
  ['under way', { started_at: minutesAgo(5) }, null],
  ['stuck', { started_at: minutesAgo(40) }, '1#1'],
  ['failed a moment ago', failed(3), null],
  ['failed this morning', failed(200), '1#1'],
  ['a provider’s failure', failed(60, { catchUpAttempt: 1, failure: { provider } }), '1#2'],
  ['a third failure', failed(60, { catchUpAttempt: 3, failure: { provider } }), null],
  ['a third one long ago', failed(90, { catchUpAttempt: 3, failure: { provider } }), '1#4'],
  ['another failure', failed(60, { catchUpAttempt: 1 }), null],
  ['a wrong key', failed(60, { failure: { provider, isOwnKeyRefused: true } }), null],
])('after %s: %o comes %s', async (_, run, next) => {
  await prefer({ schedule_crons: ['0 8 * * *'] });
  await addRun(run);
  expect(await startedApps(['2'])).toEqual(next ? [next] : []);
});

test('with a new key the day’s briefings go on at once', async () => {
  await prefer({ schedule_crons: ['0 8 * * *'] });
  await addRun({
    status: 'failed',
    started_at: new Date().toISOString(),
    completed_at: minutesAgo(1),
    metrics: { catchUpAttempt: 1, failure: { provider, isOwnKeyRefused: true } },
  });
  await giveRefusedRunsAnotherTry(ownerEmail);
  const { data } = await client.from('cofounder_runs').select('completed_at, metrics').single();
  expect(data).toEqual({
    completed_at: null,
    metrics: { catchUpAttempt: 1, failure: { provider } },
  });
  await client
    .from('cofounder_runs')
    .update({ started_at: minutesAgo(2) })
    .eq('app_id', '1');
  expect(await startedApps(['2'])).toEqual(['1#2']);
});

test('a run that its process took along comes again, but not for ever', async () => {
  await prefer({ schedule_crons: ['0 8 * * *'] });
  const signal = await recordSignal({
    ownerEmail,
    appId: '1',
    kind: 'churn_spike',
    severity: 'high',
    fingerprint: 'a',
    summary: 'Churn.',
  });
  const after: string[][] = [];
  for (const attempt of [0, 1, 1]) {
    const run = { metrics: attempt ? { catchUpAttempt: attempt } : {}, started_at: minutesAgo(2) };
    const { data } = await addRun(run).select('id').single();
    const taken = { status: 'triggered', triggered_run_id: data.id };
    await client.from('cofounder_signals').update(taken).eq('id', signal.id);
    await endInterruptedRuns(ownerEmail);
    after.push(await startedApps(['2']));
  }
  expect(after).toEqual([['1#1'], ['1#1'], []]);
  const { data } = await client.from('cofounder_runs').select('status, error');
  expect(data).toEqual(Array(3).fill({ status: 'failed', error: 'Interrupted' }));
});

test('where many processes work, a run is lost that takes longer than any can', async () => {
  await addRun({ started_at: minutesAgo(20) });
  await addRun({ started_at: minutesAgo(40) });
  await endLostRuns(now);
  const { data } = await client.from('cofounder_runs').select('status').order('started_at');
  expect(data).toEqual([{ status: 'failed' }, { status: 'running' }]);
});

test('a briefing that stood already isn’t written twice', async () => {
  await prefer({ schedule_crons: ['0 8 * * *'] });
  await addRun();
  await client
    .from('cofounder_reports')
    .insert({ owner_email: ownerEmail, app_id: '1', report: {}, created_at: minutesAgo(230) });
  await endInterruptedRuns(ownerEmail);
  expect(started.map(({ taskId }) => taskId)).toEqual(['cofounder-finish-delivery']);
  expect(await startedApps(['2'])).toEqual([]);

  // Its process ended once more.
  const [first] = started.splice(0);
  await endInterruptedRuns(ownerEmail);
  expect(started).toEqual([first]);
});
