import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';

/** The store's paths follow from the home folder when its module loads. */
async function storeIn(home: string): Promise<typeof import('./connector-store.ts')> {
  vi.stubEnv('HOME', home);
  vi.resetModules();
  return import('./connector-store.ts');
}

function legacyStore(home: string): string {
  const folder = path.join(home, '.orvanta');
  mkdirSync(folder);
  const file = path.join(folder, 'orvanta.db');
  const legacy = new DatabaseSync(file);
  legacy.exec(`
    CREATE TABLE asc_daily_metrics (app_apple_id TEXT, metric_date TEXT, downloads REAL,
      PRIMARY KEY (app_apple_id, metric_date));
    INSERT INTO asc_daily_metrics VALUES ('1', '2025-01-01', 7);
    CREATE TABLE apple_ads_keyword_daily_metrics (metric_date TEXT, campaign_id TEXT,
      keyword_id TEXT, keyword TEXT, spend REAL, PRIMARY KEY (metric_date, campaign_id, keyword_id));
    CREATE INDEX keyword_dates ON apple_ads_keyword_daily_metrics (metric_date);
    INSERT INTO apple_ads_keyword_daily_metrics VALUES ('2025-01-01', 'c', 'k', 'photo', 2.5);
    CREATE TABLE local_meta (key TEXT PRIMARY KEY, value TEXT);
    INSERT INTO local_meta VALUES ('a', 'b');
    CREATE TABLE local_apps (id TEXT);`);
  legacy.close();
  return file;
}

test('an old single-file store is divided once, and its tables get the later columns', async () => {
  const home = mkdtempSync(path.join(tmpdir(), "store'quote-"));
  const file = legacyStore(home);
  const store = await storeIn(home);

  // Each is the store of the freshly loaded module.
  const { appleAdsDb } = await import('#main/datasets/apple-ads/tables.ts');
  const { appStoreDb } = await import('#main/datasets/app-store-connect/tables.ts');
  const ads = appleAdsDb();
  expect({ ...ads.prepare('SELECT * FROM apple_ads_keyword_daily_metrics').get() }).toMatchObject({
    keyword: 'photo',
    spend: 2.5,
    match_type: null,
    installs_tap_through: 0,
  });
  expect(ads.prepare("SELECT name FROM sqlite_master WHERE name = 'local_apps'").get()).toBe(
    undefined,
  );
  const sales = appStoreDb().prepare('SELECT * FROM asc_daily_metrics');
  expect(sales.get()).toMatchObject({ downloads: 7 });
  expect(existsSync(file)).toBe(false);
  expect(existsSync(`${file}.pre-split-backup`)).toBe(true);
  store.closeConnectorStore();
});

test('a file that is gone since the last sync is missed, and a new one is the owner’s alone', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'store-'));
  mkdirSync(path.join(home, '.orvanta'), { mode: 0o755 });
  const { DB_PATHS, getDb } = await storeIn(home);
  const { noticeMissingStoreFiles } = await import('./store-check.ts');
  const { openDesktopDatabase } = await import('./desktop-database.ts');
  const { takeNotices } = await import('#node/notices.ts');
  const database = openDesktopDatabase(path.join(home, 'orvanta.db'));
  noticeMissingStoreFiles(database);
  const run = { provider: 'google_play', capability: 'reports', rowsImported: 7, message: null };
  database.recordSyncRun({ ...run, status: 'success' });
  noticeMissingStoreFiles(database);
  getDb('google_play', (db) => db.exec('CREATE TABLE t (i)'));
  noticeMissingStoreFiles(database);
  expect(takeNotices()).toEqual([expect.stringContaining('Google Play are missing')]);
  for (const file of [DB_PATHS.google_play, `${DB_PATHS.google_play}-wal`, database.dbPath]) {
    expect(statSync(file).mode & 0o777).toBe(0o600);
  }
  database.close();
});

test('deleted files are told where no sync brings back what they held', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'store-'));
  const { closeConnectorStore, DB_PATHS, getDb } = await storeIn(home);
  const check = await import('./store-check.ts');
  const { openDesktopDatabase } = await import('./desktop-database.ts');
  const { takeNotices } = await import('#node/notices.ts');
  const settings = path.join(home, 'settings.db');
  const start = () => {
    const database = openDesktopDatabase(settings);
    check.noticeMissingStoreFiles(database);
    database.close();
    return takeNotices();
  };
  expect(start()).toEqual([]);
  for (const domain of ['seo_growth', 'google_play'] as const) {
    getDb(domain, (db) => db.exec('CREATE TABLE t (i)'));
  }
  closeConnectorStore();
  expect(start()).toEqual([]);
  for (const file of [settings, DB_PATHS.seo_growth, DB_PATHS.google_play]) rmSync(file);
  expect(start()).toEqual([
    expect.stringMatching(/connections.* is gone: what it held is lost/),
    expect.stringMatching(/SEO projects.* is missing\. No sync brings them back/),
  ]);

  // Also where the list of them is new or damaged.
  getDb('seo_growth', (db) => db.exec('CREATE TABLE t (i)'));
  closeConnectorStore();
  expect(check.findDamagedStoreFiles()).toEqual([]);
  writeFileSync(path.join(home, '.orvanta/kept-databases.json'), '{"fil');
  rmSync(DB_PATHS.seo_growth);
  expect(start()).toEqual([expect.stringMatching(/SEO projects.* is missing/)]);
  writeFileSync(DB_PATHS.seo_growth, 'no database');
  check.setUnreadableStoreFilesAside();
  expect(start()).toEqual([expect.stringMatching(/SEO projects.* was damaged and is kept as/)]);
  expect(start()).toEqual([]);
});

test('damage deep inside a file is found once it has changed, and the file is kept', async () => {
  const { closeConnectorStore, DB_PATHS, getDb } = await storeIn(
    mkdtempSync(path.join(tmpdir(), 'store-')),
  );
  const check = await import('./store-check.ts');
  const { takeNotices } = await import('#node/notices.ts');
  for (const domain of ['google_play', 'keyword'] as const) {
    getDb(domain).exec(`CREATE TABLE t (i, text);
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
      INSERT INTO t SELECT i, 'some words' FROM n`);
  }
  closeConnectorStore();
  expect(check.findDamagedStoreFiles()).toEqual([]);

  const damage = (file: string) => {
    const content = readFileSync(file);
    writeFileSync(file, content.fill('x', 40_000, 50_000));
  };
  const { atime, mtime } = statSync(DB_PATHS.keyword);
  utimesSync(DB_PATHS.keyword, atime, mtime);
  expect(check.findDamagedStoreFiles()).toEqual([]);
  damage(DB_PATHS.keyword);
  utimesSync(DB_PATHS.keyword, atime, mtime);
  damage(DB_PATHS.google_play);
  check.setUnreadableStoreFilesAside();
  // The other one looks as it did when it was whole, and isn't read again.
  expect(check.findDamagedStoreFiles()).toEqual(['google_play']);
  getDb('google_play');
  check.setDamagedStoreFilesAside(['google_play']);
  expect(takeNotices()).toEqual([expect.stringMatching(/kept as google-play.db.damaged-/)]);
  expect(getDb('google_play').prepare('SELECT * FROM sqlite_master').all()).toEqual([]);
  closeConnectorStore();
});

test('emptied and damaged files are told with what they held', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'store-'));
  mkdirSync(path.join(home, '.orvanta'));
  const { DB_PATHS } = await storeIn(home);
  const check = await import('./store-check.ts');
  const { openDesktopDatabase } = await import('./desktop-database.ts');
  const { takeNotices } = await import('#node/notices.ts');
  writeFileSync(DB_PATHS.seo_growth, '');
  // This one was never filled.
  writeFileSync(DB_PATHS.google_play, '');
  writeFileSync(path.join(home, 'orvanta.db'), '');
  const database = openDesktopDatabase(path.join(home, 'orvanta.db'));
  check.noticeMissingStoreFiles(database);
  writeFileSync(DB_PATHS.seo_growth, 'damaged '.repeat(1000));
  check.setUnreadableStoreFilesAside();
  expect(takeNotices()).toEqual([
    expect.stringMatching(/connections.* was found empty/),
    expect.stringMatching(/SEO projects.* is empty\. No sync brings them back/),
    expect.stringMatching(/SEO projects.* was damaged.*No sync brings them back/),
  ]);
  database.close();
});

test('a domain creates only its own file, and a failed write leaves nothing behind', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'store-'));
  const store = await storeIn(home);
  const db = store.getDb();
  store.setMeta('whole', 'written');
  expect(existsSync(store.DB_PATHS.monetization)).toBe(true);
  expect(existsSync(store.DB_PATHS.google_play)).toBe(false);
  expect(() =>
    store.inTransaction(db, () => {
      store.setMeta('half', 'written');
      throw new Error('cut off');
    }),
  ).toThrow('cut off');
  expect(db.prepare('SELECT key FROM local_meta').all()).toEqual([{ key: 'whole' }]);
  store.closeConnectorStore();
});

test('every table has its domain', async () => {
  const { domainForTable } = await storeIn(mkdtempSync(path.join(tmpdir(), 'store-')));
  expect(
    [
      'asc_daily_metrics',
      'local_meta',
      'revenuecat_projects',
      'local_keyword_rank_snapshots',
      'tiktok_ads_level_snapshots',
      'seo_projects',
      'local_apps',
    ].map(domainForTable),
  ).toEqual([
    'app_store_connect',
    'monetization',
    'monetization',
    'keyword',
    'paid_social',
    'seo_growth',
    null,
  ]);
});

test('in a profile that has moved to another home folder, too, a missing database is told', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'store-'));
  await storeIn(home);
  const before = await import('./desktop-database.ts');
  before.openDesktopDatabase(path.join(home, 'settings.db')).close();
  const moved = `${home}-moved`;
  renameSync(home, moved);
  rmSync(path.join(moved, 'settings.db'));

  await storeIn(moved);
  const { openDesktopDatabase } = await import('./desktop-database.ts');
  const { takeNotices } = await import('#node/notices.ts');
  const start = () => {
    openDesktopDatabase(path.join(moved, 'settings.db')).close();
    return takeNotices();
  };
  expect(start()).toEqual([expect.stringMatching(/connections.* is gone/)]);
  expect(start()).toEqual([]);
});
