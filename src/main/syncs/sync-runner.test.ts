import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { ConnectorStatus } from '#bridge/connector.ts';
import type { SyncEvent, SyncFailure, SyncSummary } from '#bridge/sync.ts';
import { type DesktopDatabase, openDesktopDatabase } from '#main/databases/desktop-database.ts';
import { createLocalSyncs } from './local-syncs.ts';
import { createSyncRunner, failed, type SyncExecutor } from './sync-runner.ts';

const open: DesktopDatabase[] = [];
const newFile = () => path.join(mkdtempSync(path.join(tmpdir(), 'orvanta-sync-')), 'orvanta.db');

function database(file = newFile()): DesktopDatabase {
  const opened = openDesktopDatabase(file);
  open.push(opened);
  return opened;
}

afterEach(() => {
  for (const opened of open.splice(0)) opened.close();
});

const synced: SyncSummary = {
  status: 'success',
  rowsImported: 7,
  message: 'Done',
  failures: [],
};
const revenue = { provider: 'revenuecat', capability: 'revenue' };
const dataforseo = { provider: 'dataforseo', capability: 'seo' };

function syncs(db: DesktopDatabase, execute: SyncExecutor) {
  const events: string[] = [];
  const note = (name: string) => (event: SyncEvent) => {
    events.push(`${name} ${event.run.capability} ${event.run.status}`);
  };
  const all = createLocalSyncs({
    database: db,
    overview: () => db.getOverview({ state: 'stopped' } as ConnectorStatus),
    execute,
    onStarted: note('started'),
    onProgress: ({ capability, message }) => events.push(`${capability}: ${message}`),
    onFinished: note('finished'),
    onRecordChanged: () => undefined,
  });
  return { ...all, events };
}

function connect(db: DesktopDatabase, provider: string) {
  db.markSecretSaved({ provider, secretKind: 'key' }, 'service', 'account');
}

test('two starts of one sync share a run, and the next one after it is new', async () => {
  const db = database();
  const events: string[] = [];
  const { startLocalSync, events: pushed } = syncs(db, async (input) => {
    events.push(`execute ${input.capability}`);
    return synced;
  });
  connect(db, 'revenuecat');
  const first = startLocalSync(revenue);
  expect(events).toEqual([]);
  expect(startLocalSync({ ...revenue, ownerEmail: 'a@b.c' }).run.id).toBe(first.run.id);
  startLocalSync(dataforseo);
  expect(await first.done).toMatchObject({ id: first.run.id, ...synced });
  expect(events).toEqual(['execute revenue', 'execute seo']);
  expect(pushed).toEqual([
    'started revenue running',
    'started seo running',
    'finished revenue success',
    'finished seo success',
  ]);
  expect(startLocalSync(revenue).run.id).not.toBe(first.run.id);
});

test.each([
  ['meta_ads', 'Connect this provider via Settings → Ads integrations before running sync.'],
  ['google_play', "Save this provider's local credentials before running sync."],
])('without an account %s is refused', async (provider, message) => {
  const db = database();
  const { startLocalSync, events } = syncs(db, async () => synced);
  const { run, done } = startLocalSync({ provider, capability: 'reports' });
  expect(await done).toMatchObject({ id: run.id, status: 'error', message });
  expect(events).toEqual([]);
  expect(db.getRoutingPreference(provider, 'reports')?.mode).toBe('local');
});

test.each([
  [90_000, 'Sync timed out after 2 min; previous data was kept.'],
  [20_000, 'Sync timed out after 1 min; previous data was kept.'],
])('a sync that hangs for %i ms is ended', async (watchdogMs, message) => {
  vi.useFakeTimers();
  try {
    const runner = createSyncRunner({
      store: database(),
      // A worker answers at once when it is told to stop; that answer comes too late.
      execute: (_, signal) =>
        new Promise((resolve) => {
          signal.addEventListener('abort', () => resolve(synced));
        }),
      watchdogMs,
      log: () => undefined,
      onStarted: () => {
        throw new Error('no window');
      },
      onProgress: () => undefined,
      onFinished: () => undefined,
    });
    const { done } = runner.start(revenue);
    await vi.advanceTimersByTimeAsync(watchdogMs);
    expect(await done).toMatchObject({ status: 'error', rowsImported: 0, message });
  } finally {
    vi.useRealTimers();
  }
});

test('a sync tells how far it is, and can be ended', async () => {
  const db = database();
  const { startLocalSync, cancelLocalSync, events } = syncs(db, (_, signal, onProgress) => {
    onProgress('3 of 90 days');
    return new Promise((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(new Error('Stopped')));
    });
  });
  const { run, done } = startLocalSync(dataforseo);
  await new Promise(setImmediate);
  cancelLocalSync('another');
  cancelLocalSync(run.id);
  expect(await done).toMatchObject({ id: run.id, status: 'error', message: 'Stopped' });
  expect(events).toEqual(['started seo running', 'seo: 3 of 90 days', 'finished seo error']);
});

test('a quit cuts syncs off, and the next launch says so', async () => {
  const file = newFile();
  const before = openDesktopDatabase(file);
  const { startLocalSync, stop } = syncs(before, (_, signal) => {
    return new Promise((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
    });
  });
  const { run } = startLocalSync(dataforseo);
  await new Promise(setImmediate);
  await stop();
  before.close();

  const after = database(file);
  syncs(after, async () => synced).recoverInterrupted();
  expect(after.listSyncRuns().find(({ id }) => id === run.id)).toMatchObject({
    status: 'error',
    message: 'Sync interrupted: the app quit or restarted before it finished.',
  });
});

test('only stale data are synced for the co-founder', async () => {
  const db = database();
  const executed: string[] = [];
  const { syncConnectorsForCofounder } = syncs(db, async ({ provider }) => {
    executed.push(provider);
    return provider === 'revenuecat' ? { ...synced, status: 'error', message: 'Refused' } : synced;
  });
  const succeeded = (provider: string, capability: string, hoursAgo: number) => {
    const finishedAt = new Date(Date.now() - hoursAgo * 3_600_000).toISOString();
    const startedAt = finishedAt;
    db.recordSyncRun({ provider, capability, ...synced, startedAt, finishedAt });
    return finishedAt;
  };
  for (const provider of ['app_store_connect', 'apple_search_ads', 'revenuecat']) {
    connect(db, provider);
  }
  const adsAt = succeeded('apple_search_ads', 'profitability', 1);
  // The first is of a clock that ran two days ahead.
  succeeded('app_store_connect', 'analytics', -48);
  const salesAt = succeeded('app_store_connect', 'analytics', 9);
  const request = { platform: 'ios', staleAfterMs: 6 * 3_600_000 };
  expect((await syncConnectorsForCofounder(request)).results).toMatchObject([
    { provider: 'app_store_connect', status: 'synced', lastSyncedAt: salesAt },
    { provider: 'apple_search_ads', status: 'fresh', lastSyncedAt: adsAt },
    { provider: 'revenuecat', status: 'failed', lastSyncedAt: null, message: 'Refused' },
  ]);
  expect(executed).toEqual(['app_store_connect', 'revenuecat']);
  expect(await syncConnectorsForCofounder({ ...request, platform: 'android' })).toMatchObject({
    results: [{ provider: 'revenuecat' }],
  });
});

test('a service in trouble gets half an hour of rest from the briefings, a refused key none', async () => {
  const db = database();
  const request = { platform: 'android', staleAfterMs: 6 * 3_600_000 };
  connect(db, 'revenuecat');
  let kind: SyncFailure['kind'] = 'auth';
  let asked = 0;
  const { syncConnectorsForCofounder } = syncs(db, async () => {
    asked += 1;
    return failed('No figures came.', kind);
  });
  const expected = { results: [{ status: 'failed', message: 'No figures came.' }] };
  expect(await syncConnectorsForCofounder(request)).toMatchObject(expected);
  kind = 'rate_limit';
  for (let briefing = 1; briefing <= 3; briefing += 1) {
    expect(await syncConnectorsForCofounder(request)).toMatchObject(expected);
  }
  expect(asked).toBe(2);
});
