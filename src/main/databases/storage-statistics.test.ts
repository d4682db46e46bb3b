import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';

test('rows are counted by table and domain, snapshots by what they hold, until a sync ends', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'statistics-'));
  vi.stubEnv('HOME', home);
  vi.resetModules();
  const { getConnectorStorageStats, invalidateConnectorStorageStats } = await import(
    './storage-statistics.ts'
  );
  expect(getConnectorStorageStats()).toMatchObject({ dbSizeBytes: 0, tableStats: [], domains: [] });

  const folder = path.join(home, '.orvanta');
  mkdirSync(folder);
  writeFileSync(path.join(folder, 'google-play.db'), 'no database '.repeat(500));
  const db = new DatabaseSync(path.join(folder, 'paid-social.db'));
  db.exec(`
    CREATE TABLE local_meta (key TEXT);
    CREATE TABLE meta_ads_level_snapshots (payload_json TEXT);
    INSERT INTO meta_ads_level_snapshots VALUES
      ('{"rows":[1,2,3]}'), ('{"rows":[1,2,3,4,5]}'), ('{"rows":'), ('{"rows":7}');
    CREATE TABLE other (a); INSERT INTO other VALUES (1);`);
  db.close();
  expect(getConnectorStorageStats().domains).toEqual([]);

  invalidateConnectorStorageStats();
  const stats = getConnectorStorageStats();
  expect(stats.tableStats).toEqual([
    { name: 'meta_ads_level_snapshots', rows: 8 },
    { name: 'other', rows: 1 },
  ]);
  expect(stats.domains).toMatchObject([
    { domain: 'google_play', sizeBytes: 6000, rows: 0 },
    { domain: 'paid_social', rows: 9 },
  ]);
});

test('SEO projects belong to accounts, and so do their rows', async () => {
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'statistics-')));
  vi.resetModules();
  const { getConnectorStorageStats, invalidateConnectorStorageStats } = await import(
    './storage-statistics.ts'
  );
  const { createProject } = await import('#main/seo/store/projects.ts');
  const ownedBy = (table: string) => {
    invalidateConnectorStorageStats();
    return getConnectorStorageStats().tableStats.find(({ name }) => name === table)?.owned;
  };
  createProject('one@x.example', { name: 'Tides' });
  expect(ownedBy('seo_projects')).toEqual({ 'one@x.example': 1 });
  createProject('two@x.example', { name: 'Surf' });
  createProject('two@x.example', { name: 'Wind' });
  expect(ownedBy('seo_projects')).toEqual({ 'one@x.example': 1, 'two@x.example': 2 });
  expect(ownedBy('seo_keywords')).toEqual({ 'one@x.example': 0, 'two@x.example': 0 });
  expect(ownedBy('seo_keyword_metrics')).toBeUndefined();
});
