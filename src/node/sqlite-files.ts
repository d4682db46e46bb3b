/** SQLite files: kept from other users, and kept when they are damaged. */

import { chmodSync, closeSync, existsSync, openSync, renameSync } from 'node:fs';
import type { DatabaseSync } from 'node:sqlite';
import { setDamagedFileAside } from './private-files.ts';

const SIDE_FILES = ['-wal', '-shm'];

/**
 * Before the file is opened for writing: SQLite would make it as open as the system's habit is, and
 * gives the files beside it the same rights.
 */
export function makeDatabasePrivate(file: string): void {
  closeSync(openSync(file, 'a', 0o600));
  for (const suffix of ['', ...SIDE_FILES]) {
    if (existsSync(file + suffix)) chmodSync(file + suffix, 0o600);
  }
}

const SQLITE_BUSY = 5;
const SQLITE_CORRUPT = 11;
const SQLITE_NOT_A_DATABASE = 26;

export const isDamagedDatabase = (error: unknown): boolean =>
  hasCode(error, SQLITE_CORRUPT, SQLITE_NOT_A_DATABASE);

/** Another process writes. */
export const isLockedDatabase = (error: unknown): boolean => hasCode(error, SQLITE_BUSY);

function hasCode(error: unknown, ...codes: number[]): boolean {
  const code = (error as { errcode?: unknown } | null)?.errcode;
  // The higher bits only tell more of the same.
  return typeof code === 'number' && codes.includes(code & 0xff);
}

/** Reads the whole file: damage deep inside shows only when somebody reads there. */
export function assertWhole(db: DatabaseSync): void {
  const finding = db.prepare('PRAGMA quick_check(1)').get()?.quick_check;
  if (finding !== 'ok')
    throw Object.assign(new Error(String(finding)), { errcode: SQLITE_CORRUPT });
}

/** The write-ahead log goes along: it may hold the newest rows. Returns the new path. */
export function setDamagedDatabaseAside(file: string): string {
  const copy = setDamagedFileAside(file);
  for (const suffix of SIDE_FILES) {
    if (existsSync(file + suffix)) renameSync(file + suffix, copy + suffix);
  }
  return copy;
}
