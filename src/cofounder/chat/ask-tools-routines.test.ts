import type { ToolSet } from 'ai';
import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { listRoutines } from '../automation/routines.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import type { AutonomousMarker } from './ask/types.ts';
import { buildRoutineTools } from './ask-tools-routines.ts';

const { clear } = await testDatabase();
const ownerEmail = 'ida@example.com';
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-06-01T12:00:00Z') });
beforeEach(clear);

const prefs = mapPreferences({ owner_email: ownerEmail, timezone: 'Europe/Berlin' });

async function call(name: string, input: object, autonomous?: AutonomousMarker) {
  vi.setSystemTime(Date.now() + 1000);
  const tools: ToolSet = buildRoutineTools({
    ownerEmail,
    appId: '7',
    country: 'us',
    prefs,
    autonomous,
  });
  const answer = await tools[name]?.execute?.(input, { toolCallId: '', messages: [], context: {} });
  return answer as { ok: boolean; error?: string; routineId: string };
}

const task = { title: 'Prices', instruction: 'Compare the prices.' };
const refused = (error: string) => ({ ok: false, error });

test('the owner has something done every week, or looked at again', async () => {
  const weekly = await call('schedule_routine', { ...task, cron: '0 9 * * 1', scope: 'portfolio' });
  expect(weekly).toEqual({
    ok: true,
    routineId: expect.any(String),
    title: 'Prices',
    status: 'active',
    scope: 'portfolio',
    schedule: 'Mondays at 09:00 (Europe/Berlin)',
    nextRun: '2026-06-08 09:00 (Europe/Berlin)',
    lastRun: null,
  });
  const later = await call('schedule_routine', { ...task, runAt: '2026-07-01T23:00' });
  expect(later).toMatchObject({ scope: 'app', schedule: 'once, 2026-07-01 21:00 UTC' });
  expect(await listRoutines(ownerEmail)).toMatchObject([
    { notify: 'always', createdBy: 'owner' },
    { notify: 'notable', createdBy: 'owner' },
  ]);

  const { routineId } = later;
  const change = (more: object) => call('update_routine', { routineId, ...more });
  const edited = { action: 'edit', cron: '30 8 * * 1-5' };
  expect(await change(edited)).toMatchObject({ schedule: 'Weekdays at 08:30 (Europe/Berlin)' });
  expect(await change({ action: 'pause' })).toMatchObject({ status: 'paused' });
  expect(await change({ action: 'delete' })).toMatchObject({ ok: true });
  expect(await call('list_routines', {})).toMatchObject({ routines: [{ scope: 'portfolio' }] });
  const unknown = { routineId: crypto.randomUUID(), action: 'pause' };
  expect(await call('update_routine', unknown)).toEqual(refused('No routine with that id.'));
});

test.each([
  [{}, /^Give exactly one of cron/],
  [{ cron: '0 9 * * 1', runAt: '2026-07-01T09:00' }, /^Give exactly one/],
  [{ runAt: '2026-06-01T13:00' }, /^"2026-06-01T13:00" is not a future .*, Europe\/Berlin\)\.$/],
  [{ cron: '*/30 * * * *' }, /^Routines can run at most once an hour/],
])('with %j it is refused', async (more, error) => {
  const answer = await call('schedule_routine', { ...task, ...more });
  expect(answer).toEqual({ ok: false, error: expect.stringMatching(error) });
});

test('on its own the agent looks again by day, and doesn’t go on for ever', async () => {
  const followUp = (marker: AutonomousMarker, more: object = { runAt: '2026-06-02T23:10' }) =>
    call('schedule_routine', { ...task, ...more }, marker);
  const alert = { kind: 'alert', refId: 'a' } as const;
  expect(await followUp(alert, { cron: '0 9 * * 1' })).toMatchObject({ ok: false });
  const first = await followUp(alert);
  expect(first).toMatchObject({ nextRun: '2026-06-03 08:00 (Europe/Berlin)' });
  const second = await followUp({ kind: 'routine', refId: first.routineId });
  const third = await followUp({ kind: 'routine', refId: second.routineId });
  expect(third.error).toMatch(/^This already is a follow-up of a follow-up/);
  expect(await listRoutines(ownerEmail)).toMatchObject([
    { createdBy: 'cofounder', notify: 'notable', metadata: { chainDepth: 2 } },
    { metadata: { source: 'alert', sourceId: 'a', chainDepth: 1 } },
  ]);
  for (let place = 0; place < 3; place += 1) await followUp(alert);
  expect((await followUp(alert)).error).toMatch(/^You already have 5 follow-ups pending/);
});
