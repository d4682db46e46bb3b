/** Opens a database that only the main process writes, and makes a new one where it is damaged. */

import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { keepDamagedFile } from '#node/damaged-files.ts';
import {
  assertWhole,
  isDamagedDatabase,
  makeDatabasePrivate,
  setDamagedDatabaseAside,
} from '#node/sqlite-files.ts';
import { inTransaction } from './connector-store.ts';

export type DatabaseContents = {
  createTables: (db: DatabaseSync) => void;
  /** Tells the user what was lost; it gets the name under which the damaged file is kept. */
  lost: (copy: string) => string;
};

export function openWholeDatabase(file: string, contents: DatabaseContents): DatabaseSync {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  try {
    return openWhole(file, contents);
  } catch (error) {
    if (!isDamagedDatabase(error)) throw error;
    keepDamagedFile(file, contents.lost, setDamagedDatabaseAside);
    return openWhole(file, contents);
  }
}

function openWhole(file: string, { createTables }: DatabaseContents): DatabaseSync {
  makeDatabasePrivate(file);
  const db = new DatabaseSync(file, { enableForeignKeyConstraints: true });
  try {
    db.exec('PRAGMA journal_mode = WAL');
    assertWhole(db);
    inTransaction(db, () => createTables(db));
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
