/** Looks over the connector store before anything opens it: a damaged file would fail every sync. */

import { existsSync } from 'node:fs';
import path from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import {
  assertWhole,
  isDamagedDatabase,
  setDamagedDatabaseAside,
} from '#node/damaged-databases.ts';
import { createLogger } from '#node/logger.ts';
import { addNotice } from '#node/notices.ts';
import { ALL_DB_DOMAINS, DB_PATHS, openStoreReadOnly } from './store.ts';

const log = createLogger('connector-store');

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
      const copy = path.basename(setDamagedDatabaseAside(file));
      addNotice(`A file with synced data was damaged and is kept as ${copy}: please sync again.`);
    }
  }
}
