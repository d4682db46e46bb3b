/** Brings a database to the present schema, and keeps in the database itself what was applied. */

import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import type { LocalDb, Statements } from './connection.ts';

export type LocalMigration = {
  name: string;
  sql: string;
  /** Whether the script may run again over what it made. */
  idempotent: boolean;
};

export type MigrationReport = {
  applied: string[];
  failed: { name: string; error: string }[];
  /** How many were up to date. */
  skipped: number;
};

const log = createLogger('cofounder:local-db');

/** What the tables rely on, with the part of the hosted service's auth schema that the owner's seed needs. */
export const LOCAL_BOOTSTRAP_SQL = `
create extension if not exists vector;

create schema if not exists auth;

create table if not exists auth.users (
  id                 uuid primary key default gen_random_uuid(),
  email              text,
  raw_user_meta_data jsonb default '{}',
  created_at         timestamptz default now()
);

do $$
declare
  wanted record;
begin
  for wanted in
    select * from (values
      ('uid',  'uuid',  'null::uuid'),
      ('role', 'text',  '''service_role''::text'),
      ('jwt',  'jsonb', '''{}''::jsonb')
    ) as functions (name, type, answer)
  loop
    if not exists (
      select from pg_proc p
      join pg_namespace n on n.oid = p.pronamespace
      where n.nspname = 'auth' and p.proname = wanted.name
    ) then
      execute format('create function auth.%I() returns %s language sql stable as %L',
        wanted.name, wanted.type, 'select ' || wanted.answer);
    end if;
  end loop;
end
$$;

create table if not exists public._local_migrations (
  name     text        primary key,
  checksum text        not null,
  status   text        not null check (status in ('applied', 'failed')),
  error    text,
  ran_at   timestamptz not null default now()
);
`;

const SCHEMA_FOLDER = path.resolve(import.meta.dirname, '../../schema');

/** The tables of the agent, as every installation has them. */
export function loadLocalSchema(
  schemaDir: string = path.join(SCHEMA_FOLDER, 'local'),
): LocalMigration[] {
  return [{ name: 'local_schema.sql', sql: readScripts(schemaDir), idempotent: true }];
}

/** The same tables and those that only the hosted service has. */
export function loadHostedSchema(): LocalMigration[] {
  const sql = `${schemaSql('local')}\n${schemaSql('hosted')}`;
  return [{ name: 'hosted_schema.sql', sql, idempotent: true }];
}

export const schemaSql = (part: 'local' | 'hosted') => readScripts(path.join(SCHEMA_FOLDER, part));

function readScripts(folder: string): string {
  const files = readdirSync(folder).filter((file) => file.endsWith('.sql'));
  if (files.length === 0) throw new Error(`The folder ${folder} holds no database schema.`);
  return files
    .sort()
    .map((file) => readFileSync(path.join(folder, file), 'utf8'))
    .join('\n');
}

export function checksum(sql: string): string {
  return createHash('sha256').update(sql, 'utf8').digest('hex').slice(0, 16);
}

type Attempt = {
  name: string;
  checksum: string;
  status: 'applied' | 'failed';
  error: string | null;
};

/** What a script relies on counts as a part of it. */
const checksumOf = ({ sql }: LocalMigration) => checksum(LOCAL_BOOTSTRAP_SQL + sql);

/** An idempotent script follows its text; any other runs once, and again only after a failure. */
function isUpToDate(migration: LocalMigration, last: Attempt | undefined): boolean {
  if (!last) return false;
  const sum = checksumOf(migration);
  if (migration.idempotent) return last.status === 'applied' && last.checksum === sum;
  return last.status === 'applied' || last.checksum === sum;
}

export async function applyMigrations(
  db: LocalDb,
  migrations: readonly LocalMigration[],
): Promise<MigrationReport> {
  const lastAttempts = await readAttempts(db);
  const due = migrations.filter((one) => !isUpToDate(one, lastAttempts.get(one.name)));
  const skipped = migrations.length - due.length;
  const report: MigrationReport = { applied: [], failed: [], skipped };
  // At most starts nothing is.
  if (due.length > 0) await db.exec(LOCAL_BOOTSTRAP_SQL);

  for (const migration of due.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const { name, sql } = migration;
    const sum = checksumOf(migration);
    const last = lastAttempts.get(name);
    if (last?.status === 'failed') {
      log.warn('applying again what failed at the last attempt', { name, error: last.error });
    }
    const error = await apply(db, { name, checksum: sum, status: 'applied', error: null }, sql);
    if (error === null) {
      report.applied.push(name);
    } else if (migration.idempotent) {
      throw new Error(
        `The co-founder's local database schema could not be applied (${name}): ${error}`,
      );
    } else {
      report.failed.push({ name, error });
    }
  }

  if (report.failed.length > 0) {
    log.warn('some migrations did not apply locally', {
      failed: report.failed.map((failure) => failure.name),
    });
  }
  return report;
}

async function readAttempts(db: LocalDb): Promise<Map<string, Attempt>> {
  // A backup of the tables may have been put back on a server without what they rely on.
  const known = await db.query(
    `select where to_regclass('public._local_migrations') is not null
       and to_regclass('auth.users') is not null`,
  );
  if (known.rows.length === 0) return new Map();
  const { rows } = await db.query<Attempt>(
    'select name, checksum, status, error from public._local_migrations',
  );
  return new Map(rows.map((row) => [row.name, row]));
}

/** All of the script or nothing, with its record. Returns what went wrong, or null. */
async function apply(db: LocalDb, attempt: Attempt, sql: string): Promise<string | null> {
  try {
    await db.transaction(async (transaction) => {
      await transaction.exec(sql);
      await record(transaction, attempt);
    });
    return null;
  } catch (cause) {
    const error = errorMessage(cause);
    await record(db, { ...attempt, status: 'failed', error }).catch((unwritten) => {
      log.warn('the failure could not be kept in the database', { name: attempt.name, unwritten });
    });
    return error;
  }
}

async function record(statements: Statements, attempt: Attempt): Promise<void> {
  await statements.query(
    `insert into public._local_migrations (name, checksum, status, error, ran_at)
     values ($1, $2, $3, $4, now())
     on conflict (name) do update set
       checksum = excluded.checksum,
       status   = excluded.status,
       error    = excluded.error,
       ran_at   = excluded.ran_at`,
    [attempt.name, attempt.checksum, attempt.status, attempt.error],
  );
}
