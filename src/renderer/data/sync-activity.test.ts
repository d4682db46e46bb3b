import { beforeEach, describe, expect, test, vi } from 'vitest';
import { SYNC_STOPPED, type SyncEvent, type SyncRun, type SyncStatus } from '#bridge/sync.ts';
import { datasetRowCount, getLocalDataset } from '#common/datasets.ts';
import {
  bindSyncActivityIpc,
  computeIsDatasetSyncBusy,
  getRunningSyncKeys,
  latestSyncRuns,
  runningSyncOf,
  syncActivityActions,
  useSyncActivityStore,
} from './sync-activity.ts';

const run = (route: string, status: SyncStatus = 'running', message: string | null = null) => {
  const [provider, capability] = route.split(':');
  const failures: SyncRun['failures'] = [];
  return { id: route, provider, capability, status, message, failures } as SyncRun;
};
const pending = () => [...useSyncActivityStore.getState().pendingKeys].sort();
const APPLE_ADS = ['apple_search_ads:ads', 'apple_search_ads:profitability'];

beforeEach(() => {
  syncActivityActions.setSyncRuns([]);
  useSyncActivityStore.setState({ lastMessages: [] });
});

test.each([
  ['its own run', 'revenuecat', ['revenuecat:revenue'], [], true],
  ['its own mark', 'revenuecat', [], ['revenuecat:revenue'], true],
  ['a run of another dataset', 'revenuecat', ['google_play:reports'], [], false],
  ['another capability', 'google-play', ['google_play:vitals'], [], false],
  ['either half of Apple Search Ads', 'apple-ads', ['apple_search_ads:profitability'], [], true],
  ['a mark of the other half', 'apple-ads', [], ['apple_search_ads:profitability'], true],
  ['an unknown dataset', 'nope', ['revenuecat:revenue'], [], false],
])('%s makes a dataset busy or not', (_name, dataset, running, marks, isBusy) => {
  const runs = running.map((route) => run(route));
  expect(computeIsDatasetSyncBusy(dataset, runs, new Set(marks))).toBe(isBusy);
});

test('one Apple Search Ads run keeps both of its routes busy', () => {
  expect([...getRunningSyncKeys([run('apple_search_ads:ads'), run('a:b', 'success')])]).toEqual(
    APPLE_ADS,
  );
});

test('what a provider lacks is told by the last sync that nobody stopped', () => {
  const stopped = run('google_play:reports', 'error', SYNC_STOPPED);
  const ended = [run('google_play:reports', 'success'), run('google_play:vitals', 'error', 'No')];
  const older = run('google_play:reports', 'error', 'Refused');
  const runs = [run('google_play:vitals'), stopped, run('a:b', 'success'), ...ended, older];
  expect(latestSyncRuns('google_play', runs)).toEqual(ended);
});

test('missing tables count no rows', () => {
  const tables = [
    { name: 'revenuecat_projects', rows: 2 },
    { name: 'revenuecat_revenue_daily', rows: 40 },
    { name: 'asc_daily_metrics', rows: 7 },
  ];
  expect(datasetRowCount(getLocalDataset('nope'), tables)).toBe(42);
});

test("rows that only another dataset's sync brought are none of a dataset's own", () => {
  const tables = [
    { name: 'revenuecat_projects', rows: 0 },
    { name: 'revenuecat_revenue_daily', rows: 3510 },
    { name: 'apple_ads_campaign_daily_metrics', rows: 90 },
  ];
  expect(datasetRowCount(getLocalDataset('revenuecat'), tables)).toBe(0);
  expect(datasetRowCount(getLocalDataset('apple-ads'), tables)).toBe(90);
});

test('of projects that belong to accounts only the own rows count, and what they share with them', () => {
  const tables = [
    { name: 'seo_projects', rows: 3, owned: { 'maren@lanternrow.example': 2, 'jo@x.example': 1 } },
    { name: 'seo_keyword_metrics', rows: 40 },
  ];
  const rowsOf = (email: string | null) =>
    datasetRowCount(getLocalDataset('seo-growth'), tables, email);
  expect(['Maren@lanternrow.example', 'new@x.example', null].map(rowsOf)).toEqual([42, 0, 0]);
});

describe('marks', () => {
  test('stay while anything runs and go when nothing does', () => {
    syncActivityActions.markPending('revenuecat', 'revenue');
    syncActivityActions.markPending('apple_search_ads', 'ads');
    syncActivityActions.setSyncRuns([run('google_play:reports')]);
    expect(pending()).toEqual([...APPLE_ADS, 'revenuecat:revenue']);
    syncActivityActions.noteRefusal(run('apple_search_ads:profitability', 'error'));
    expect(pending()).toEqual(['revenuecat:revenue']);
    syncActivityActions.setSyncRuns([run('google_play:reports', 'success')]);
    expect(pending()).toEqual([]);
  });

  test('follow what the main process reports, bound once', () => {
    const listeners: Record<string, (event: SyncEvent) => void> = {};
    const onSyncStarted = vi.fn((listener) => {
      listeners.started = listener;
    });
    const onSyncFinished = vi.fn((listener) => {
      listeners.finished = listener;
    });
    const onSyncProgress = vi.fn();
    const orvantaDesktop = { onSyncStarted, onSyncProgress, onSyncFinished };
    vi.stubGlobal('window', { orvantaDesktop });
    bindSyncActivityIpc();
    bindSyncActivityIpc();
    expect(onSyncStarted).toHaveBeenCalledTimes(1);

    const event = (changed: SyncRun, ...others: SyncRun[]) =>
      ({ run: changed, overview: { syncRuns: [changed, ...others] } }) as unknown as SyncEvent;
    const other = run('google_play:reports');
    listeners.started?.(event(run('revenuecat:revenue'), other));
    syncActivityActions.markPending('google_play', 'reports');
    const [tellProgress] = onSyncProgress.mock.lastCall ?? [];
    tellProgress(run('revenuecat:revenue', 'running', '3 of 90 days'));
    expect(runningSyncOf('revenuecat', useSyncActivityStore.getState().syncRuns)?.message).toBe(
      '3 of 90 days',
    );
    listeners.finished?.(event(run('revenuecat:revenue', 'success'), other));
    expect(pending()).toEqual(['google_play:reports']);
    // Another that ends or starts meanwhile doesn't take its place.
    listeners.finished?.(event(run('google_play:reports', 'error', 'Refused')));
    listeners.started?.(event(run('google_play:vitals')));
    expect(useSyncActivityStore.getState().lastMessages).toEqual([
      {
        provider: 'revenuecat',
        capability: 'revenue',
        status: 'success',
        text: 'revenuecat sync finished.',
      },
      { provider: 'google_play', capability: 'reports', status: 'error', text: 'Refused' },
    ]);
    syncActivityActions.markPending('revenuecat', 'revenue');
    expect(useSyncActivityStore.getState().lastMessages).toHaveLength(1);
  });
});
