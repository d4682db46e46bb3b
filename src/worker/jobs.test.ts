import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectorSyncResponse } from '#common/cofounder-messages.ts';
import { createConnectorRefresher } from './connector-refresher.ts';
import { createLocalJobRunner, type LocalJob } from './job-runner.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const ownerEmail = 'ida@example.com';

/** A runner with one task, whose jobs end when the test says so. */
function startRunner() {
  const reports: string[] = [];
  const ends = new Map<unknown, PromiseWithResolvers<void>>();
  const endOf = (name: unknown) => {
    const end = ends.get(name) ?? Promise.withResolvers<void>();
    ends.set(name, end);
    return end;
  };
  const runner = createLocalJobRunner(
    ({ appId, status, error }: LocalJob) =>
      reports.push([appId, status, ...(error ? [error] : [])].join(' ')),
    {
      brief:
        async () =>
        async ({ appId }) =>
          endOf(appId).promise,
    },
  );
  const start = (appId: string, options = {}) =>
    runner.trigger('brief', { appId, ownerEmail }, options);
  return { runner, reports, endOf, start };
}

test('jobs run one after another, also after one that failed', async () => {
  const { runner, reports, endOf, start } = startRunner();
  await Promise.all([start('a'), start('b'), start('c')]);
  await vi.waitFor(() => expect(reports).toContain('a running'));
  expect(runner.activeApps('brief', ownerEmail)).toEqual(new Set(['a', 'b', 'c']));
  expect(runner.activeApps('brief', 'max@example.com')).toEqual(new Set());
  endOf('b').resolve();
  endOf('a').reject(new Error('no model'));
  endOf('c').resolve();
  await runner.idle();
  expect(reports).toEqual([
    'a queued',
    'b queued',
    'c queued',
    'a running',
    'a failed no model',
    'b running',
    'b completed',
    'c running',
    'c completed',
  ]);
  expect(runner.activeApps('brief', ownerEmail)).toEqual(new Set());
  expect(runner.list()[0]).toMatchObject({ finishedAt: expect.any(String), error: 'no model' });
});

test('a briefing waits for no audit', async () => {
  const ended: string[] = [];
  const audit = Promise.withResolvers<void>();
  const runner = createLocalJobRunner(
    ({ taskId, status }) => status === 'completed' && ended.push(taskId),
    {
      brief: async () => async () => undefined,
      'onboarding-audit': async () => () => audit.promise,
    },
  );
  await runner.trigger('onboarding-audit', {});
  await runner.trigger('brief', {});
  await vi.waitFor(() => expect(ended).toEqual(['brief']));
  audit.resolve();
  await runner.idle();
  expect(ended).toEqual(['brief', 'onboarding-audit']);
});

test('what the owner asks for doesn’t wait for the briefings of the morning', async () => {
  const ended: unknown[] = [];
  const morning = Promise.withResolvers<void>();
  const runner = createLocalJobRunner(
    ({ appId, status }) => status === 'completed' && ended.push(appId),
    {
      brief:
        async () =>
        async ({ triggerSource }) => {
          if (triggerSource === 'schedule') await morning.promise;
        },
    },
  );
  await runner.trigger('brief', { appId: 'a', triggerSource: 'schedule' });
  await runner.trigger('brief', { appId: 'b', triggerSource: 'manual' });
  await vi.waitFor(() => expect(ended).toEqual(['b']));
  morning.resolve();
  await runner.idle();
  expect(ended).toEqual(['b', 'a']);
});

test('a key starts one job for good, and a task that is not here none', async () => {
  const { runner, endOf, start } = startRunner();
  const first = await start('a', { idempotencyKey: 'today' });
  endOf('a').reject(new Error('no model'));
  await runner.idle();
  expect(await start('a', { idempotencyKey: 'today' })).toEqual(first);
  expect(runner.list()).toHaveLength(1);
  await expect(runner.trigger('digest', {})).rejects.toMatchObject({
    code: 'UNSUPPORTED',
    message: 'digest is not available in local mode yet.',
  });
});

test('a delayed job waits for its time, and after the end none starts', async () => {
  const { runner, reports, endOf, start } = startRunner();
  for (const name of ['late', 'later', 'now']) endOf(name).resolve();
  await start('late', { delay: '5m' });
  await start('later', { delay: '20m' });
  await start('now');
  await runner.idle();
  expect(reports.slice(2)).toEqual(['now queued', 'now running', 'now completed']);
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  await runner.idle();
  expect(reports.at(-1)).toBe('late completed');
  runner.close();
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  await runner.idle();
  expect(reports.at(-1)).toBe('late completed');
  expect(runner.list()[1]?.status).toBe('queued');
});

const ads = { provider: 'apple_search_ads', capability: 'ads', lastSyncedAt: '2026-01-02T00:00Z' };
const sales = {
  provider: 'app_store_connect',
  capability: 'analytics',
  lastSyncedAt: '2026-01-01T00:00Z',
};
const bothFresh = { outcome: 'fresh', lastSyncedAt: sales.lastSyncedAt };

test.each<[string, ConnectorSyncResponse['results'] | Error | null, object]>([
  ['nothing connected', [], { outcome: 'not_connected', lastSyncedAt: null }],
  [
    'all fresh',
    [
      { ...ads, status: 'fresh' },
      { ...sales, status: 'fresh' },
    ],
    bothFresh,
  ],
  [
    'one synced',
    [
      { ...ads, status: 'fresh' },
      { ...sales, status: 'synced' },
    ],
    { ...bothFresh, outcome: 'synced', detail: 'synced App Store Connect (analytics)' },
  ],
  [
    'one failed',
    [
      { ...ads, status: 'failed', message: 'no access' },
      { ...sales, status: 'synced' },
    ],
    {
      outcome: 'failed',
      detail:
        'synced App Store Connect (analytics); Apple Search Ads (ads) failed: no access. The brief uses the data imported so far.',
    },
  ],
  [
    'a sync that outlasts its time',
    null,
    {
      outcome: 'timed_out',
      lastSyncedAt: null,
      detail: 'connector sync still running after 120s; the brief uses the data imported so far',
    },
  ],
  [
    'a refusal',
    new Error('not ready'),
    { outcome: 'failed', detail: 'connector sync failed: not ready' },
  ],
])('before a brief: %s', async (_, answer, expected) => {
  const importConnector = vi.fn(async () => undefined);
  const refresh = createConnectorRefresher({
    syncConnectors: () => {
      if (answer instanceof Error) return Promise.reject(answer);
      return answer ? Promise.resolve({ results: answer }) : new Promise(() => undefined);
    },
    importConnector,
    recordSyncs: async () => undefined,
    countApps: async () => 3,
  });
  const result = refresh('apple');
  await vi.advanceTimersByTimeAsync(answer ? 0 : 120_000);
  expect(await result).toMatchObject({ platform: 'apple', lastAttemptAt: null, ...expected });
  expect(importConnector).toHaveBeenCalledOnce();
});

test('the sync of many apps is waited for longer, but once for all briefs', async () => {
  const refresh = createConnectorRefresher({
    syncConnectors: () => new Promise(() => undefined),
    importConnector: async () => undefined,
    recordSyncs: async () => undefined,
    countApps: async () => 60,
  });
  const first = refresh('apple');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await first).toMatchObject({ outcome: 'timed_out', durationMs: 600_000 });
  const second = refresh('apple');
  await vi.advanceTimersByTimeAsync(0);
  expect(await second).toMatchObject({ outcome: 'timed_out', durationMs: 0 });
});
