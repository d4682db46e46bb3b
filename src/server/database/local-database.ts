/** The agent's own Postgres: embedded in this process, or a server of the user's. */

import type { CofounderStorage } from '#common/cofounder-messages.ts';
import { waitForLock } from '#node/lock-file.ts';
import { createLogger } from '#node/logger.ts';
import { type LocalDb, shareConnection } from './connection.ts';
import { createDataFolder, flushNewFolder, holdsDatabase } from './data-folder.ts';
import { connectEmbedded } from './embedded-engine.ts';
import { applyMigrations, type LocalMigration, type MigrationReport } from './migrations.ts';
import { connectServer } from './postgres-server.ts';
import { explained } from './unusable.ts';

const log = createLogger('cofounder:local-db');

type OpenedDatabase = { db: LocalDb; migrations: MigrationReport };

/** A process that is ending still writes for a moment. */
const HANDOVER_MS = 5000;

export function openLocalDatabase(
  storage: CofounderStorage,
  migrations: readonly LocalMigration[],
): Promise<OpenedDatabase> {
  return storage.kind === 'embedded'
    ? openEmbeddedDatabase(storage.dataDir, migrations)
    : openPostgres(storage.connectionString).then((db) => migrate(db, migrations));
}

export async function openEmbeddedDatabase(
  dataDir: string,
  migrations: readonly LocalMigration[],
): Promise<OpenedDatabase & { isNew: boolean }> {
  // Two engines over the same files would destroy them.
  const release = await waitForLock(`${dataDir}.lock`, HANDOVER_MS);
  if (!release) throw new Error(`The database in ${dataDir} is in use by another process.`);
  try {
    const isNew = !holdsDatabase(dataDir);
    if (isNew) await createDataFolder(dataDir, migrations);
    const db = await shareConnection(() => connectEmbedded(dataDir));
    void flushNewFolder(dataDir);
    const opened = await migrate(db, migrations);
    const stopClearing = clearLog(db);
    const close = () => {
      stopClearing();
      return db.close().finally(release);
    };
    return {
      db: { ...db, close },
      migrations: isNew ? await firstReport(db) : opened.migrations,
      isNew,
    };
  } catch (error) {
    release();
    throw explained(dataDir, error);
  }
}

const LOG_LOOK_MS = 10_000;
const LONGEST_LOG_BYTES = 64 * 1024 * 1024;

/** A server has a process that moves what was written from its log into its files; this engine has none. */
function clearLog(db: LocalDb): () => void {
  let clearedAt = 0;
  const look = async () => {
    const { rows } = await db.query<{ position: number }>(
      "select pg_wal_lsn_diff(pg_current_wal_lsn(), '0/0')::bigint as position",
    );
    const position = rows[0]?.position ?? 0;
    if (clearedAt > 0 && position - clearedAt < LONGEST_LOG_BYTES) return;
    await db.exec('checkpoint');
    clearedAt = position;
  };
  const timer = setInterval(() => {
    look().catch((error) => log.warn('the log of the database stays as it is', error));
  }, LOG_LOOK_MS);
  timer.unref();
  return () => clearInterval(timer);
}

/** A connection to a server as it stands: without extension and schema. */
export function openPostgres(connectionString: string): Promise<LocalDb> {
  return shareConnection(() => connectServer(connectionString));
}

async function migrate(
  db: LocalDb,
  migrations: readonly LocalMigration[],
): Promise<OpenedDatabase> {
  try {
    return { db, migrations: await applyMigrations(db, migrations) };
  } catch (error) {
    // The first error says what happened.
    await db.close().catch(() => undefined);
    throw error;
  }
}

/** A new database is a copy in which everything has been applied already. */
async function firstReport(db: LocalDb): Promise<MigrationReport> {
  const { rows } = await db.query<{ name: string; error: string | null }>(
    'select name, error from public._local_migrations order by name',
  );
  return {
    applied: rows.filter((row) => row.error === null).map((row) => row.name),
    failed: rows.flatMap(({ name, error }) => (error === null ? [] : [{ name, error }])),
    skipped: 0,
  };
}
