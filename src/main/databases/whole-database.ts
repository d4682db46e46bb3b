/** Opens a database that only the main process writes, and makes a new one where it is damaged. */

import { mkdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { addNotice } from '#node/notices.ts';
import {
  assertWhole,
  isDamagedDatabase,
  makeDatabasePrivate,
  setDamagedDatabaseAside,
} from '#node/sqlite-files.ts';
import { inTransaction } from './connector-store.ts';
import { rememberKept, wasKept } from './kept-databases.ts';

type DatabaseContents = {
  createTables: (db: DatabaseSync) => void;
  /** What is lost with it, as a sentence goes on after "the database with". */
  holds: string;
};

export function openWholeDatabase(file: string, contents: DatabaseContents): DatabaseSync {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  // No database is ever left without a byte: a power failure does that.
  const size = statSync(file, { throwIfNoEntry: false })?.size;
  if (size === 0 || (size === undefined && wasKept(file))) {
    const state = size === 0 ? 'was found empty' : 'is gone';
    addNotice(`The database with ${contents.holds} ${state}: what it held is lost.`);
  }
  rememberKept(file);
  try {
    return openWhole(file, contents);
  } catch (error) {
    if (!isDamagedDatabase(error)) throw error;
    keepDamagedFile(
      file,
      (copy) => `The database with ${contents.holds} was damaged and is kept as ${copy}.`,
      setDamagedDatabaseAside,
    );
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
