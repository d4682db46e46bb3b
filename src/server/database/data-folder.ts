/**
 * Where embedded databases come from. Making one takes seconds, copying one a moment: so a prepared
 * data folder is kept for each state of the schema, and every new database is a copy of it.
 */

import { constants, existsSync, readFileSync, statSync } from 'node:fs';
import { cp, mkdir, readdir, rename, rm, rmdir, stat, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { DAY_MS } from '#common/times.ts';
import { flushFile } from '#node/flush-file.ts';
import { waitForLock } from '#node/lock-file.ts';
import { createLogger } from '#node/logger.ts';
import { shareConnection } from './connection.ts';
import { connectEmbedded } from './embedded-engine.ts';
import {
  applyMigrations,
  checksum,
  LOCAL_BOOTSTRAP_SQL,
  type LocalMigration,
} from './migrations.ts';

const log = createLogger('cofounder:local-db');

const PROJECT_FOLDER = path.resolve(import.meta.dirname, '../../..');
const PREPARED_FOLDER = path.join(PROJECT_FOLDER, '.cache', 'database');

/** A prepared folder that nobody has copied for so long belongs to a schema of the past. */
const UNUSED_AFTER_MS = 7 * DAY_MS;

/** Making a folder takes some seconds, more when every processor is busy. */
const PREPARATION_PATIENCE_MS = 120_000;

/** Raises where it may not look: a database that can't be seen is no reason to make a new one. */
export function holdsDatabase(folder: string): boolean {
  return statSync(path.join(folder, 'PG_VERSION'), { throwIfNoEntry: false }) !== undefined;
}

/** Fills the folder with a new database, whole or not at all. */
export async function createDataFolder(
  folder: string,
  migrations: readonly LocalMigration[],
): Promise<void> {
  const draft = `${folder}.new`;
  await rm(draft, { recursive: true, force: true });
  const prepared = await prepareDataFolder(migrations).catch((error) => {
    log.warn('no prepared database to copy; making a new one', error);
    return null;
  });
  if (prepared) await cp(prepared, draft, { recursive: true, mode: constants.COPYFILE_FICLONE });
  else await makeDatabase(draft, migrations);
  await writeFile(path.join(draft, UNFLUSHED), '');
  if (existsSync(folder)) await removeEmpty(folder);
  await rename(draft, folder);
}

/** Lies in a new folder until all of its files are on the disk. */
const UNFLUSHED = 'not-flushed-yet';

/** Takes a second, so nobody waits for it: the engine may open the files meanwhile. */
export async function flushNewFolder(folder: string): Promise<void> {
  const mark = path.join(folder, UNFLUSHED);
  if (!existsSync(mark)) return;
  try {
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      if (entry.isFile()) await flushFile(path.join(entry.parentPath, entry.name));
    }
    await rm(mark, { force: true });
  } catch (error) {
    log.warn('not all of the new database is on the disk', error);
  }
}

/** Not every system renames onto an empty folder; one with files in it is not ours to remove. */
async function removeEmpty(folder: string): Promise<void> {
  try {
    await rmdir(folder);
  } catch (cause) {
    if (existsSync(path.join(folder, 'global'))) {
      throw Object.assign(new Error(`${folder} lacks PG_VERSION`), { code: '58P01' });
    }
    throw new Error(`${folder} holds files but no database: choose an empty folder.`, { cause });
  }
}

/** The prepared folder of this schema, made when it doesn't exist. */
export async function prepareDataFolder(migrations: readonly LocalMigration[]): Promise<string> {
  const folder = path.join(PREPARED_FOLDER, stateOf(migrations));
  if (!holdsDatabase(folder)) {
    const release = await waitForLock(`${folder}.lock`, PREPARATION_PATIENCE_MS);
    if (!release) throw new Error(`${folder} is being made by another process, and not done yet.`);
    try {
      if (!holdsDatabase(folder)) {
        const draft = `${folder}.new`;
        await rm(draft, { recursive: true, force: true });
        await makeDatabase(draft, migrations);
        await rename(draft, folder);
        await removeUnused();
      }
    } finally {
      release();
    }
  }
  const now = new Date();
  await utimes(folder, now, now);
  return folder;
}

/** Changes with the engine's version and with every text that shapes a new database. */
function stateOf(migrations: readonly LocalMigration[]): string {
  const lock = readFileSync(path.join(PROJECT_FOLDER, 'package.json'), 'utf8');
  const engine = /"@electric-sql\/pglite.*/g;
  const scripts = migrations.map((migration) => `${migration.name}\n${migration.sql}`);
  return checksum([...(lock.match(engine) ?? []), LOCAL_BOOTSTRAP_SQL, ...scripts].join('\n'));
}

async function makeDatabase(folder: string, migrations: readonly LocalMigration[]): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const db = await shareConnection(() => connectEmbedded(folder));
  try {
    await applyMigrations(db, migrations);
    await db.exec('vacuum analyze');
  } finally {
    await db.close();
  }
}

async function removeUnused(): Promise<void> {
  for (const entry of await readdir(PREPARED_FOLDER, { withFileTypes: true })) {
    // A lock stays: somebody may hold it.
    if (!entry.isDirectory()) continue;
    const folder = path.join(PREPARED_FOLDER, entry.name);
    const { mtimeMs } = await stat(folder);
    if (Date.now() - mtimeMs > UNUSED_AFTER_MS) await rm(folder, { recursive: true, force: true });
  }
}
