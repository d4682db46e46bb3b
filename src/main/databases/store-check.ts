/**
 * Looks over the connector store before anything opens it: a damaged file would fail every sync, and
 * where one is missing the screens would show no figures without a word.
 */

import { existsSync, statSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { type DbDomain, LOCAL_DATASETS, STORE_DOMAINS } from '#common/datasets.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice } from '#node/notices.ts';
import { assertWhole, isDamagedDatabase, setDamagedDatabaseAside } from '#node/sqlite-files.ts';
import { ALL_DB_DOMAINS, DB_PATHS, LEGACY_DB_PATH, openStoreReadOnly } from './connector-store.ts';
import type { DesktopDatabase } from './desktop-database.ts';

const log = createLogger('connector-store');

export function noticeMissingStoreFiles(database: DesktopDatabase): void {
  // An earlier version's file is divided among the others first.
  if (existsSync(LEGACY_DB_PATH)) return;
  for (const domain of ALL_DB_DOMAINS) {
    if (statSync(DB_PATHS[domain], { throwIfNoEntry: false })?.size) continue;
    if (!wasFilled(domain, database)) continue;
    addNotice(
      `The synced data of ${STORE_DOMAINS[domain].label} are missing on this computer: please sync again.`,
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

export function setDamagedStoreFilesAside(): void {
  for (const domain of ALL_DB_DOMAINS) {
    const file = DB_PATHS[domain];
    if (!existsSync(file)) continue;
    let db: DatabaseSync | null = null;
    try {
      db = openStoreReadOnly(domain);
      if (db) assertWhole(db);
      db?.close();
    } catch (error) {
      log.error('a file of the store cannot be read', { file, error });
      db?.close();
      if (!isDamagedDatabase(error)) continue;
      keepDamagedFile(
        file,
        (copy) => `A file with synced data was damaged and is kept as ${copy}: please sync again.`,
        setDamagedDatabaseAside,
      );
    }
  }
}
