/**
 * Looks over the connector store: a damaged file would fail every sync, and where one is missing the
 * screens would show no figures without a word.
 */

import { existsSync, statSync } from 'node:fs';
import path from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { type DbDomain, LOCAL_DATASETS, STORE_DOMAINS } from '#common/datasets.ts';
import { parseRecord } from '#common/parse-record.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice } from '#node/notices.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';
import { assertWhole, isDamagedDatabase, setDamagedDatabaseAside } from '#node/sqlite-files.ts';
import {
  ALL_DB_DOMAINS,
  APP_DIR,
  closeConnectorStore,
  DB_PATHS,
  LEGACY_DB_PATH,
  openStoreReadOnly,
  stateOfStoreFile,
} from './connector-store.ts';
import type { DesktopDatabase } from './desktop-database.ts';
import { forgetKept, wasKept } from './kept-databases.ts';

const log = createLogger('connector-store');

/** What no sync brings back. */
const OWNED: Partial<Record<DbDomain, string>> = {
  seo_growth: 'your SEO projects, their keywords and paid rank checks',
  keyword: 'your tracked keywords and their ranks',
};

export function noticeMissingStoreFiles(database: DesktopDatabase): void {
  // An earlier version's file is divided among the others first.
  if (existsSync(LEGACY_DB_PATH)) return;
  const whole = readWhole();
  for (const domain of ALL_DB_DOMAINS) {
    const size = statSync(DB_PATHS[domain], { throwIfNoEntry: false })?.size;
    const owned = OWNED[domain];
    // No database is ever left without a byte: a power failure does that.
    const isLost = size === 0 || wasKept(DB_PATHS[domain]) || domain in whole;
    if (size || !(wasFilled(domain, database) || (owned && isLost))) continue;
    addNotice(
      owned
        ? `The file with ${owned} is ${size === 0 ? 'empty' : 'missing'}. No sync brings them back: if you have a backup of ${STORE_DOMAINS[domain].file}, put it back before you go on.`
        : `The synced data of ${STORE_DOMAINS[domain].label} are missing on this computer: please sync again.`,
    );
  }
}

function wasFilled(domain: DbDomain, database: DesktopDatabase): boolean {
  return LOCAL_DATASETS.filter((dataset) => dataset.domain === domain).some(({ provider, syncs }) =>
    syncs.some(
      ({ capability }) =>
        (database.findLatestSuccessfulSync(provider, capability)?.rowsImported ?? 0) > 0,
    ),
  );
}

/** Before anything opens them: one that is no database at all would fail whoever does. */
export function setUnreadableStoreFilesAside(): void {
  const readHead = (db: DatabaseSync) => db.prepare('SELECT 1 FROM sqlite_master').get();
  for (const domain of ALL_DB_DOMAINS) if (isDamaged(domain, readHead)) setAside(domain);
}

/** By domain, the state in which a file was found whole. */
const WHOLE_FILES = path.join(APP_DIR, 'whole-files.json');
const readWhole = () => parseRecord(readPrivateFile(WHOLE_FILES) ?? '') ?? {};
const writeWhole = (whole: object) => writePrivateFile(WHOLE_FILES, JSON.stringify(whole));

/** Reads every file that has changed since it was last found whole, which takes minutes for a large one. */
export function findDamagedStoreFiles(): DbDomain[] {
  const whole = readWhole();
  const changed = ALL_DB_DOMAINS.map((domain) => ({
    domain,
    state: stateOfStoreFile(domain),
  })).filter(({ domain, state }) => state && state !== whole[domain]);
  if (changed.length === 0) return [];
  const damaged = changed.filter(({ domain }) => isDamaged(domain, assertWhole));
  for (const { domain, state } of changed) whole[domain] = state;
  for (const { domain } of damaged) delete whole[domain];
  writeWhole(whole);
  return damaged.map(({ domain }) => domain);
}

/** No sync may be writing them. */
export function setDamagedStoreFilesAside(domains: readonly DbDomain[]): void {
  if (domains.length === 0) return;
  closeConnectorStore();
  for (const domain of domains) setAside(domain);
}

function setAside(domain: DbDomain): void {
  forgetKept(DB_PATHS[domain]);
  const { [domain]: state, ...others } = readWhole();
  if (state) writeWhole(others);
  keepDamagedFile(
    DB_PATHS[domain],
    (copy) =>
      OWNED[domain]
        ? `The file with ${OWNED[domain]} was damaged and is kept as ${copy}. No sync brings them back.`
        : `The file with the synced data of ${STORE_DOMAINS[domain].label} was damaged and is kept as ${copy}: please sync again.`,
    setDamagedDatabaseAside,
  );
}

function isDamaged(domain: DbDomain, read: (db: DatabaseSync) => unknown): boolean {
  let db: DatabaseSync | null = null;
  try {
    db = openStoreReadOnly(domain);
    if (db) read(db);
    return false;
  } catch (error) {
    log.error('a file of the store cannot be read', { file: DB_PATHS[domain], error });
    return isDamagedDatabase(error);
  } finally {
    db?.close();
  }
}
