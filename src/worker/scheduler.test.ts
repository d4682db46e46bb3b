import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CofounderSchedulerStatus } from '#common/cofounder-messages.ts';
import { addDays } from '#common/days.ts';
import { localDay } from '#common/time-zones.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { createLocalScheduler, type LocalScheduler } from './scheduler.ts';

const { db, client, clear } = await testDatabase();
const ownerEmail = 'ida@example.com';
let scheduler: LocalScheduler;
let reports: CofounderSchedulerStatus[] = [];

beforeEach(async () => {
  await clear();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  reports = [];
  scheduler = createLocalScheduler({
    ownerEmail,
    jobs: { activeApps: () => new Set() },
    onStatus: (status) => reports.push(status),
  });
  scheduler.start();
});
afterEach(() => {
  scheduler.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the owner sees when the next briefing comes, on their own clocks', async () => {
  const timezone = 'Pacific/Auckland';
  const userId = '00000000-0000-4000-8000-000000000001';
  expect(reports).toEqual([{ lastTickAt: null, nextBrief: null }]);
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(reports).toHaveLength(2));
  expect(reports[1]).toEqual({ lastTickAt: expect.any(String), nextBrief: null });

  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  const app = { user_id: userId, app_id: 1, is_live: true, cofounder_enabled: true };
  await client.from('user_apps').insert(app);
  await client
    .from('asc_daily_metrics')
    .insert({ user_id: userId, app_apple_id: '1', metric_date: '2026-01-01' });
  await client.from('cofounder_preferences').insert({ owner_email: ownerEmail, timezone });
  await client.from('cofounder_runs').insert({
    owner_email: ownerEmail,
    app_id: '1',
    status: 'completed',
    trigger_source: 'manual',
  });
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(reports).toHaveLength(3));
  const tomorrow = addDays(localDay(new Date(), timezone), 1);
  expect(reports[2]?.nextBrief).toEqual({ at: `${tomorrow}T08:00`, timezone });
});

test('competitors are looked at once a day, with and without briefings', async () => {
  const looks: unknown[] = [];
  const runner = { kind: 'local' as const, supports: () => true };
  setCofounderJobRunner({
    ...runner,
    trigger: async (_, { userAppCompetitorId }) => {
      looks.push(userAppCompetitorId);
      return { id: 'job' };
    },
  });
  const user_id = '00000000-0000-4000-8000-000000000001';
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: '1' });
  await client
    .from('asc_daily_metrics')
    .insert({ user_id, app_apple_id: '1', metric_date: '2026-01-01' });
  const app = { user_id, app_id: 1 };
  const { data } = await client.from('user_apps').insert(app).select('id').single();
  const rival = { user_id, user_app_id: data.id, competitor_app_id: 2, competitor_platform: 'ios' };
  await client.from('user_app_competitors').insert(rival);

  const tick = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  await tick(20_000);
  await vi.waitFor(() => expect(reports).toHaveLength(2));
  expect(looks).toEqual([]);
  const tomorrow = Date.now() + 86_400_000;
  vi.spyOn(Date, 'now').mockReturnValue(tomorrow);
  await tick(60_000);
  await vi.waitFor(() => expect(looks).toHaveLength(1));
  await tick(60_000);
  await vi.waitFor(() => expect(reports).toHaveLength(4));
  expect(looks).toHaveLength(1);
});

test('a pass that fails keeps what was known, and the next one comes', async () => {
  await db.exec('alter table cofounder_preferences rename to gone');
  try {
    await vi.advanceTimersByTimeAsync(20_000);
    await vi.waitFor(() => expect(process.stderr.write).toHaveBeenCalled());
  } finally {
    await db.exec('alter table gone rename to cofounder_preferences');
  }
  expect(reports).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(reports).toHaveLength(2));
});
