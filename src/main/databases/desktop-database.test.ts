import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, expect, test, vi } from 'vitest';
import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import { takeNotices } from '#node/notices.ts';
import { type DesktopDatabase, openDesktopDatabase } from './desktop-database.ts';

const open: DesktopDatabase[] = [];
const newFile = () => path.join(mkdtempSync(path.join(tmpdir(), 'orvanta-db-')), 'orvanta.db');

function database(file = newFile()): DesktopDatabase {
  const opened = openDesktopDatabase(file);
  open.push(opened);
  return opened;
}

afterEach(() => {
  vi.useRealTimers();
  for (const opened of open.splice(0)) opened.close();
});

test('a choice of the user outlives the defaults of the next start', () => {
  const file = newFile();
  const first = openDesktopDatabase(file);
  const choice = { provider: 'dataforseo', capability: 'seo' } as const;
  expect(first.getRoutingPreference('dataforseo', 'seo')?.mode).toBe('cloud');
  const saved = first.upsertRoutingPreference({ ...choice, mode: 'local' });
  first.close();

  const second = database(file);
  expect(second.getRoutingPreference('dataforseo', 'seo')).toEqual(saved);
  const again = second.upsertRoutingPreference({ ...choice, mode: 'cloud', scopeId: '' });
  expect(again.id).toBe(saved.id);
  expect(second.listRoutingPreferences()).toHaveLength(12);
  expect(second.listApps().map((app) => app.id)).toEqual(['lumivex']);
  expect(second.listConnections()).toHaveLength(8);
});

test('a saved key connects the row that waited for it, and its removal leaves nothing of it', () => {
  const db = database();
  const ofGoogle = () => db.listConnections().filter((row) => row.provider === 'google_play');
  const secret = { provider: 'google_play', secretKind: 'service_account_json' };
  db.markSecretSaved({ ...secret, metadata: { keyPreview: 'a…b' } }, 'service', 'account');
  expect(ofGoogle()).toMatchObject([
    { accountLabel: 'Google Play Console', status: 'connected', mode: 'local' },
  ]);
  expect(db.hasConnectedCredential('google_play')).toBe(true);
  db.clearOAuthConnection('google_play');
  expect(db.hasConnectedCredential('google_play')).toBe(true);
  db.clearSecretConnection('google_play');
  expect(ofGoogle()).toMatchObject([{ status: 'disabled', keychainAccount: null, metadata: {} }]);

  expect(db.hasConnectedCredential('meta_ads')).toBe(false);
  db.markOAuthConnected('meta_ads', ' Shop ');
  expect(db.hasConnectedCredential('meta_ads')).toBe(true);
  db.clearOAuthConnection('meta_ads');
  expect(db.hasConnectedCredential('meta_ads')).toBe(false);
});

test('a run that nothing executes does not stay running', () => {
  const db = database();
  const start = (capability: string, minutesAgo: number) =>
    db.recordSyncRun({
      provider: 'google_play',
      capability,
      status: 'running',
      rowsImported: 0,
      message: null,
      startedAt: new Date(Date.now() - minutesAgo * 60_000).toISOString(),
      finishedAt: null,
    });
  const recent = start('reports', 19);
  const old = start('vitals', 21);
  const statuses = () => db.listSyncRuns().map((run) => [run.id, run.status]);
  expect(statuses()).toContainEqual([recent.id, 'running']);
  expect(statuses()).toContainEqual([old.id, 'error']);
  db.setSyncRunLiveness(() => false);
  expect(db.listSyncRuns().find((run) => run.id === recent.id)).toMatchObject({
    message: 'Sync interrupted: the app quit or restarted before it finished.',
  });
  // The run that every database begins with is no sync.
  expect(statuses()).toHaveLength(2);
  expect(db.findLatestSuccessfulSync('apple_search_ads', 'profitability')).toBeNull();
});

test('what was synced long ago stays known behind many newer runs', () => {
  const db = database();
  const record = (provider: string, status: 'success' | 'error') =>
    db.recordSyncRun({ provider, capability: 'a', status, rowsImported: 1, message: null });
  record('meta_ads', 'success');
  record('meta_ads', 'error');
  for (let run = 0; run < 60; run += 1) record('google_play', 'success');
  const runs = db.listSyncRuns();
  expect(runs).toHaveLength(52);
  expect(runs.slice(50).map(({ status }) => status)).toEqual(['error', 'success']);
});

test('a run that ends while nothing can be written has ended, and is written later', () => {
  const file = newFile();
  const db = database(file);
  const { id } = db.recordSyncRun({
    provider: 'google_play',
    capability: 'reports',
    status: 'running',
    rowsImported: 0,
    message: null,
    finishedAt: null,
  });
  const other = new DatabaseSync(file);
  other.exec('BEGIN IMMEDIATE');
  const failures = [{ message: 'Full', kind: null }];
  const outcome = { status: 'error', rowsImported: 0, message: 'Full', finishedAt: 'now' } as const;
  db.updateSyncRun(id, { ...outcome, failures });
  expect(db.listSyncRuns()).toMatchObject([{ id, ...outcome, failures }]);

  other.exec('ROLLBACK');
  expect(db.listSyncRuns()).toMatchObject([{ id, ...outcome, failures }]);
  expect(other.prepare('SELECT message FROM sync_runs WHERE id = ?').get(id)).toEqual({
    message: 'Full',
  });
  other.close();
});

test('a chat keeps its model and its app until it is told otherwise', () => {
  const db = database();
  const appContext = { appName: 'Tidewatch' } as LocalChatAppContext;
  const thread = db.createLocalChatThread({ title: '  ', model: 'small', appContext });
  expect(thread.title).toBe('New local chat');
  const threadId = thread.id;
  db.addLocalChatMessage({ threadId, role: 'user', content: 'Hello' });
  expect(db.getLocalChatThread(threadId)).toMatchObject({ model: 'small', appContext });
  db.addLocalChatMessage({ threadId, role: 'assistant', content: 'Hi', model: 'large' });
  expect(db.touchLocalChatThread(threadId, { appContext: null })).toMatchObject({
    model: 'large',
    appContext: null,
  });
  expect(db.listLocalChatMessages(threadId).map((message) => message.content)).toEqual([
    'Hello',
    'Hi',
  ]);
  const second = db.listLocalChatMessages(threadId, { offset: 1, limit: 5 });
  expect(second).toMatchObject([{ content: 'Hi' }]);
  expect(db.deleteLocalChatThread(threadId)).toBe(true);
  expect(db.listLocalChatMessages(threadId)).toEqual([]);
  expect(db.deleteLocalChatThread(threadId)).toBe(false);
});

test('a damaged file is kept, a new one begun, and the user told', () => {
  const file = newFile();
  writeFileSync(file, 'no database '.repeat(500));
  expect(database(file).listApps()).toHaveLength(1);
  const kept = readdirSync(path.dirname(file)).find((name) => name.includes('.damaged-')) ?? '';
  expect(readFileSync(path.join(path.dirname(file), kept), 'utf8')).toContain('no database');
  expect(takeNotices()).toEqual([expect.stringContaining(kept)]);
});

test('a damaged row is kept, and the rest of the database works on', () => {
  const file = newFile();
  openDesktopDatabase(file).close();
  const raw = new DatabaseSync(file);
  raw.exec(`UPDATE local_connections SET metadata_json = '{"cut' WHERE provider = 'revenuecat'`);
  database(file);
  expect(raw.prepare('SELECT value FROM damaged_values').all()).toMatchObject([{ value: '{"cut' }]);
  raw.close();
  expect(takeNotices()).toEqual([expect.stringContaining('RevenueCat')]);
});
