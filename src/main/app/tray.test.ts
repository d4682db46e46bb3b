import { expect, test } from 'vitest';
import type { SyncRun } from '#bridge/sync.ts';
import { datasetSyncStatus, latestRunLines, menuBarDatasetRows } from './tray.ts';

const ago = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();

const run: SyncRun = {
  id: 'r',
  provider: 'google_play',
  capability: 'vitals',
  status: 'success',
  rowsImported: 3,
  startedAt: ago(900),
  finishedAt: ago(600),
  message: null,
  failures: [],
};

test.each<[SyncRun | undefined, string]>([
  [undefined, 'not synced'],
  [run, 'synced 10m ago'],
  [{ ...run, status: 'error' }, 'failed 10m ago'],
  [{ ...run, failures: [{ message: 'Half', kind: null }] }, 'synced in part 10m ago'],
  [{ ...run, status: 'running', finishedAt: null }, 'syncing · started 15m ago'],
  [{ ...run, status: 'running', finishedAt: null, startedAt: '' }, 'syncing · started just now'],
])('a dataset after %j is "%s"', (latest, text) => {
  expect(datasetSyncStatus(latest)).toBe(text);
});

test('the latest run takes a line for what, when and why', () => {
  expect(latestRunLines(undefined)).toEqual(['No sync runs yet']);
  const message = 'x'.repeat(64);
  expect(latestRunLines({ ...run, status: 'error', message })).toEqual([
    'Last sync failed: Google Play Console Vitals',
    '3 rows · 10m ago',
    message,
  ]);
  expect(latestRunLines({ ...run, message: `${message}x` })[2]).toBe(`${'x'.repeat(61)}...`);
});

test('a dataset counts the rows of all its tables and the newest sync of its provider', () => {
  const tables = [
    { name: 'google_play_reviews', rows: 1000 },
    { name: 'google_play_vitals_daily', rows: 500 },
    { name: 'asc_daily_metrics', rows: 9 },
  ];
  const rows = menuBarDatasetRows([run], tables, null);
  expect(rows.find((row) => row.label.startsWith('Google Play'))).toMatchObject({
    label: 'Google Play — 1.5K rows · synced 10m ago',
    tooltip: 'Google Play: 1.5K rows, synced 10m ago',
  });
  expect(rows.filter((row) => !row.icon)).toEqual([]);
});
