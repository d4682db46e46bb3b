/**
 * The connector store: one SQLite file per data domain in `.orvanta` of the user's home folder.
 * The main process and the sync workers open the same files at the same time.
 */

import { existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type DbDomain, STORE_DOMAINS } from '#common/datasets.ts';
import { connectorFolder } from '#node/folders.ts';
import { createLogger } from '#node/logger.ts';
import { isLockedDatabase, makeDatabasePrivate } from '#node/sqlite-files.ts';
import {
  isKeychainClosed,
  KeychainClosed,
  keychainBackend,
  readKeychain,
} from '#shell/keychain.ts';
import { quoted, tableColumns } from './columns.ts';
import type { ConnectorCredentials } from './credentials.ts';
import { rememberKept } from './kept-databases.ts';
import { listUnwatchedTables, watchWrittenDays } from './written-days.ts';

const log = createLogger('connector-store');

/** In the order of every list that shows them. */
export const ALL_DB_DOMAINS = Object.keys(STORE_DOMAINS) as DbDomain[];

export const APP_DIR = connectorFolder();
export const CONFIG_PATH = path.join(APP_DIR, 'config.json');
export const LEGACY_DB_PATH = path.join(APP_DIR, 'orvanta.db');

export const DB_PATHS = Object.fromEntries(
  ALL_DB_DOMAINS.map((domain) => [domain, path.join(APP_DIR, STORE_DOMAINS[domain].file)]),
) as Readonly<Record<DbDomain, string>>;

/** How a connector names itself. */
export const CONNECTOR_SERVICE = 'orvanta-connector';
export const CONNECTOR_VERSION = '0.1.0';
export const CONTRACT_VERSION = '1';
export const HOST = '127.0.0.1';
export const DEFAULT_PORT = 4873;

/** Read at every use: the port is settled only when the server starts. */
export function connectorPort(): number {
  const port = Number(process.env.ORVANTA_CONNECTOR_PORT);
  return Number.isInteger(port) && port > 0 && port < 65_536 ? port : DEFAULT_PORT;
}

export function allowedHosts(): string[] {
  return [`127.0.0.1:${connectorPort()}`, `localhost:${connectorPort()}`];
}

export const ALLOWED_ORIGINS: readonly string[] = [
  'https://orvanta.com',
  'https://app.orvanta.com',
  'http://localhost:3000',
  'http://127.0.0.1:3000',
];

/** What the connector says it serves. */
export const LOCAL_CAPABILITIES = [
  { provider: 'apple_search_ads', capability: 'ads' },
  { provider: 'revenuecat', capability: 'revenue' },
  { provider: 'apple_search_ads', capability: 'profitability' },
  { provider: 'google_play', capability: 'apps' },
  { provider: 'google_play', capability: 'reviews' },
  { provider: 'google_play', capability: 'vitals' },
  { provider: 'app_store_connect', capability: 'apps' },
  { provider: 'app_store_connect', capability: 'reviews' },
  { provider: 'app_store_connect', capability: 'analytics' },
] as const;

/** Where the credentials lie in the keychain. */
export const CREDENTIALS_SERVICE = 'orvanta-connector';
export const CREDENTIALS_ACCOUNT = 'credentials';

/** The domain whose file holds a table, or null for a table of none. */
export function domainForTable(table: string): DbDomain | null {
  const begins = (...prefixes: string[]) => prefixes.some((prefix) => table.startsWith(prefix));
  if (begins('asc_')) return 'app_store_connect';
  if (begins('apple_ads_', 'revenuecat_')) return 'monetization';
  if (begins('meta_ads_', 'tiktok_ads_')) return 'paid_social';
  if (begins('google_play_')) return 'google_play';
  if (table === 'local_tracked_keywords' || begins('local_keyword_')) return 'keyword';
  if (begins('seo_')) return 'seo_growth';
  return table === 'local_meta' ? 'monetization' : null;
}

type CreateTables = (db: DatabaseSync) => void;

const handles = new Map<DbDomain, { db: DatabaseSync; created: Set<CreateTables> }>();

/** The domain's open database, one handle a process, with the tables that the caller keeps there. */
export function getDb(
  domain: DbDomain = 'monetization',
  createTables?: CreateTables,
): DatabaseSync {
  const { db, created } = handles.getOrInsertComputed(domain, openDomain);
  if (createTables && !created.has(createTables)) {
    createTables(db);
    // What is missing is asked again within: another process may have added it meanwhile.
    if (listUnwatchedTables(db).length > 0) inTransaction(db, () => watchWrittenDays(db));
    created.add(createTables);
  }
  return db;
}

function openDomain(domain: DbDomain) {
  mkdirSync(APP_DIR, { recursive: true, mode: 0o700 });
  migrateLegacyConnectorDb();
  const db = openStoreFile(DB_PATHS[domain]);
  rememberKept(DB_PATHS[domain]);
  return { db, created: new Set<CreateTables>() };
}

/** For the domain's readers that come and go; null while nothing was ever synced there. */
export function openStoreReadOnly(domain: DbDomain): DatabaseSync | null {
  if (!existsSync(DB_PATHS[domain])) return null;
  return new DatabaseSync(DB_PATHS[domain], { readOnly: true, timeout: LOCK_WAIT_MS });
}

/** Differs whenever something was written; new rows are in the log first. Empty without a file. */
export function stateOfStoreFile(domain: DbDomain): string {
  const states = ['', '-wal'].map((suffix) => {
    const file = statSync(DB_PATHS[domain] + suffix, { throwIfNoEntry: false });
    return file?.size ? `${file.ino} ${file.size} ${file.mtimeMs}` : '';
  });
  return states.join('|').replace(/^\|$/, '');
}

export function closeConnectorStore(): void {
  for (const { db } of handles.values()) db.close();
  handles.clear();
}

/** Several processes write these files: a writer waits for another's transaction to end. */
const LOCK_WAIT_MS = 15_000;

/** In kB. Rows of many days and keywords land all over a table: with less, writing takes twice as long. */
const CACHE_SIZE = 8000;

/**
 * Triggers hear of a row that `INSERT OR REPLACE` removes only when they may call each other. What a
 * statement with triggers would need to take itself back is kept in memory: a file for it makes each row five
 * times as slow. So large deletions go day by day.
 */
function openStoreFile(file: string): DatabaseSync {
  makeDatabasePrivate(file);
  const db = new DatabaseSync(file, { timeout: LOCK_WAIT_MS });
  try {
    keepWriteAheadLog(db);
    db.exec(
      `PRAGMA synchronous = NORMAL; PRAGMA cache_size = -${CACHE_SIZE};
       PRAGMA recursive_triggers = ON; PRAGMA temp_store = MEMORY`,
    );
  } catch (error) {
    db.close();
    throw error;
  }
  return db;
}

const LOCK_PAUSE_MS = 20;

/** Of two processes that open a new file together, SQLite refuses one without letting it wait. */
function keepWriteAheadLog(db: DatabaseSync): void {
  const end = Date.now() + LOCK_WAIT_MS;
  for (;;) {
    try {
      db.exec('PRAGMA journal_mode = WAL');
      return;
    } catch (error) {
      if (!isLockedDatabase(error) || Date.now() > end) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOCK_PAUSE_MS);
    }
  }
}

/**
 * Runs the writes as one transaction that takes the write lock at once: one that starts by reading
 * would fail instead of waiting when another process has written meanwhile.
 */
export function inTransaction<Result>(db: DatabaseSync, write: () => Result): Result {
  db.exec('BEGIN IMMEDIATE');
  try {
    const result = write();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK');
    throw error;
  }
}

let legacySplitTried = false;

/** Earlier versions kept everything in one file: it is divided among the domain files once. */
export function migrateLegacyConnectorDb(): void {
  if (legacySplitTried) return;
  legacySplitTried = true;
  if (!existsSync(LEGACY_DB_PATH)) return;
  try {
    splitLegacyStore();
  } catch (error) {
    // What was copied stays, the old file too; the next start copies the rest.
    log.warn('the old store could not be divided yet', error);
  }
}

type StoredObject = { name: string; table: string; type: string; sql: string };

function splitLegacyStore(): void {
  const objects = readLegacySchema();
  const domains = new Set(
    objects.map((object) => domainForTable(object.table)).filter((domain) => domain !== null),
  );
  for (const domain of domains) {
    copyLegacyDomain(
      domain,
      objects.filter((object) => domainForTable(object.table) === domain),
    );
  }
  const backup = `${LEGACY_DB_PATH}.pre-split-backup`;
  for (const suffix of ['', '-wal', '-shm']) {
    try {
      renameSync(LEGACY_DB_PATH + suffix, backup + suffix);
    } catch {
      // Side files are often absent, and a file that stays is only copied again.
    }
  }
}

/** Tables first, so that an index finds its own. */
function readLegacySchema(): StoredObject[] {
  const legacy = new DatabaseSync(LEGACY_DB_PATH, { readOnly: true, timeout: LOCK_WAIT_MS });
  try {
    return legacy
      .prepare(
        `SELECT name, tbl_name AS "table", type, sql FROM sqlite_master
         WHERE type IN ('table', 'index') AND sql IS NOT NULL AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'
         ORDER BY type = 'index', rowid`,
      )
      .all() as StoredObject[];
  } finally {
    legacy.close();
  }
}

function copyLegacyDomain(domain: DbDomain, objects: StoredObject[]): void {
  const db = openStoreFile(DB_PATHS[domain]);
  try {
    db.prepare('ATTACH DATABASE ? AS legacy').run(LEGACY_DB_PATH);
    inTransaction(db, () => {
      for (const { name, type, sql } of objects) {
        db.exec(sql.replace(/^(\s*CREATE\s+(?:UNIQUE\s+)?(?:TABLE|INDEX))\b/i, '$1 IF NOT EXISTS'));
        if (type === 'table') copyRows(db, name);
      }
    });
    db.exec('DETACH DATABASE legacy');
  } finally {
    db.close();
  }
}

/** By column names: an earlier, interrupted split may have left a table with more columns. */
function copyRows(db: DatabaseSync, table: string): void {
  const columns = tableColumns(db, table, 'legacy').map(quoted).join(', ');
  db.exec(
    `INSERT OR IGNORE INTO main.${quoted(table)} (${columns})
     SELECT ${columns} FROM legacy.${quoted(table)}`,
  );
}

const createMeta: CreateTables = (db) =>
  db.exec('CREATE TABLE IF NOT EXISTS local_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL)');

export function setMeta(key: string, value: string): void {
  getDb('monetization', createMeta)
    .prepare(
      `INSERT INTO local_meta (key, value) VALUES (?, ?)
       ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
    )
    .run(key, value);
}

export function getMeta(key: string): string | null {
  const row = getDb('monetization', createMeta)
    .prepare('SELECT value FROM local_meta WHERE key = ?')
    .get(key);
  return row ? String(row.value) : null;
}

/** The saved accounts, or null while there are none. Read afresh, so that a new key counts at once. */
export async function getCredentials(): Promise<ConnectorCredentials | null> {
  const blob = await readKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT);
  if (!blob) return null;
  try {
    return JSON.parse(Buffer.from(blob, 'base64').toString('utf8')) as ConnectorCredentials;
  } catch {
    log.warn('the saved credentials cannot be read');
    return null;
  }
}

export async function credentialBackend(): Promise<'keychain' | 'file' | 'none'> {
  // Clients ask every few seconds, and each time the user would be asked to unlock the keychain.
  if (isKeychainClosed()) return 'keychain';
  try {
    const blob = await readKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT);
    return blob ? await keychainBackend() : 'none';
  } catch (error) {
    if (error instanceof KeychainClosed) return 'keychain';
    throw error;
  }
}
