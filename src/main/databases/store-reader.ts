/** Reading the connector store for a screen: open, read, close, and no failure that reaches it. */

import type { DatabaseSync, SQLInputValue } from 'node:sqlite';
import type { DbDomain } from '#common/datasets.ts';
import { createLogger } from '#node/logger.ts';
import { openStoreReadOnly } from './connector-store.ts';

const log = createLogger('local-data');

/** In the order of the question marks, or one record for names such as `:from`. */
type Values = SQLInputValue[] | [Record<string, SQLInputValue>];

export type StoreReader = {
  has: (table: string) => boolean;
  all: <Row>(sql: string, ...values: Values) => Row[];
  get: <Row>(sql: string, ...values: Values) => Row | undefined;
};

/** Null when the domain was never synced or can't be read now. */
export function readStore<Result>(
  domain: DbDomain,
  read: (store: StoreReader) => Result,
): Result | null {
  let db: DatabaseSync | null = null;
  try {
    db = openStoreReadOnly(domain);
    return db && read(readerOf(db));
  } catch (error) {
    log.warn('a read of the local store failed', { domain, error });
    return null;
  } finally {
    db?.close();
  }
}

/** What a `SELECT` reads, by the names of the row that it makes: the type check asks for each of them. */
export const columnsOf = <Row>(columns: Readonly<Record<keyof Row & string, string>>): string =>
  Object.entries<string>(columns)
    .map(([name, column]) => `${column} AS ${name}`)
    .join(', ');

/** For readers who must hear of a failure. */
export function readerOf(db: DatabaseSync): StoreReader {
  const tables = new Set(
    db
      .prepare("SELECT name FROM sqlite_master WHERE type = 'table'")
      .all()
      .map((row) => row.name),
  );
  return {
    has: (table) => tables.has(table),
    all: <Row>(sql: string, ...values: Values) =>
      db.prepare(sql).all(...(values as SQLInputValue[])) as Row[],
    get: <Row>(sql: string, ...values: Values) =>
      db.prepare(sql).get(...(values as SQLInputValue[])) as Row | undefined,
  };
}
