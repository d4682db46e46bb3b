/**
 * How the database is asked: with the calls of the hosted service's client library, for the tables,
 * columns and functions of the schema. What the schema doesn't have is a type error, and a query that
 * fails throws: an answer without rows always means that there are none.
 */

import type { UnstableGetResult } from '@supabase/postgrest-js';
import type { SupabaseClient } from '@supabase/supabase-js';
import type { DatabaseSchema } from '#schema/types.ts';
import { DISK_FULL, tellsOfFullDisk } from './error-message.ts';

type Tables = DatabaseSchema['Tables'];
type Functions = DatabaseSchema['Functions'];

export type TableName = keyof Tables;
export type TableRow<Table extends TableName> = Tables[Table]['Row'];
export type NewRow<Table extends TableName> = Tables[Table]['Insert'];
export type RowChanges<Table extends TableName> = Tables[Table]['Update'];

export interface Database extends Pick<SupabaseClient, 'auth'> {
  from<Table extends TableName>(table: Table): TableQueries<Table>;
  rpc<Name extends keyof Functions>(
    name: Name,
    values: Functions[Name]['Args'],
  ): Query<RowOf<Functions[Name]['Returns']>, Functions[Name]['Returns']> &
    ColumnsOf<Name, RowOf<Functions[Name]['Returns']>>;
}

/** What a function answers can be narrowed down to some columns. */
type ColumnsOf<Name extends string, Row> =
  Row extends Record<string, unknown> ? Queries<Name, { Row: Row; Relationships: [] }> : unknown;

/** `count` is null unless it was asked for. */
export type Answer<Data> = { data: Data; count: number | null };

type Relation = { Row: Record<string, unknown>; Relationships: unknown };
type Counting = { count?: 'exact' };

interface Queries<Name extends string, Of extends Relation> {
  select<const Columns extends string = '*'>(
    columns?: Known<Name, Of, Columns>,
    options?: Counting & { head?: boolean },
  ): Query<Of['Row'], Selected<Name, Of, Columns>[]>;
}

interface TableQueries<Table extends TableName> extends Queries<Table, Tables[Table]> {
  insert<Given extends OneOrMore<NewRow<Table>>>(
    rows: Only<Given, NewRow<Table>>,
    options?: Counting,
  ): Write<Table>;
  upsert<Given extends OneOrMore<NewRow<Table>>, const Key extends string>(
    rows: Only<Given, NewRow<Table>>,
    options?: Counting & {
      onConflict?: ColumnList<Column<TableRow<Table>>, Key>;
      ignoreDuplicates?: boolean;
    },
  ): Write<Table>;
  update<Given extends RowChanges<Table>>(
    changes: Only<Given, RowChanges<Table>>,
    options?: Counting,
  ): Write<Table>;
  delete(options?: Counting): Write<Table>;
}

/** Answers no rows, unless they are selected. */
interface Write<Table extends TableName>
  extends Query<TableRow<Table>, null>,
    Queries<Table, Tables[Table]> {}

/** Waiting for a query sends it. */
export interface Query<Row, Data> extends PromiseLike<Answer<Data>> {
  eq<Of extends Filterable<Row>>(column: Of, value: ValueOf<Row, Of>): this;
  neq<Of extends Filterable<Row>>(column: Of, value: ValueOf<Row, Of>): this;
  gt<Of extends Filterable<Row>>(column: Of, value: ValueOf<Row, Of>): this;
  gte<Of extends Filterable<Row>>(column: Of, value: ValueOf<Row, Of>): this;
  lt<Of extends Filterable<Row>>(column: Of, value: ValueOf<Row, Of>): this;
  lte<Of extends Filterable<Row>>(column: Of, value: ValueOf<Row, Of>): this;
  like(column: Filterable<Row>, pattern: string): this;
  ilike(column: Filterable<Row>, pattern: string): this;
  is(column: Filterable<Row>, value: boolean | null): this;
  in<Of extends Filterable<Row>>(column: Of, values: readonly ValueOf<Row, Of>[]): this;
  contains(column: Filterable<Row>, value: string | object): this;
  containedBy(column: Filterable<Row>, value: string | object): this;
  overlaps(column: Filterable<Row>, value: string | readonly unknown[]): this;
  match(values: { [Of in keyof Row]?: ValueOf<Row, Of> }): this;
  not(column: Filterable<Row>, operator: 'is', value: boolean | null): this;
  not(column: Filterable<Row>, operator: 'eq' | 'in' | 'like' | 'ilike', value: unknown): this;
  filter(column: Filterable<Row>, operator: 'eq' | 'is', value: string | number | null): this;
  /** The condition's text isn't checked; `filter-text.ts` writes values into it. */
  or(conditions: string): this;
  order(column: Column<Row>, options?: { ascending?: boolean; nullsFirst?: boolean }): this;
  limit(rows: number): this;
  range(first: number, last: number): this;
  /** Exactly one row; none or several are an error. */
  single(): PromiseLike<Answer<RowOf<Data>>>;
  maybeSingle(): PromiseLike<Answer<RowOf<Data> | null>>;
  /** Tells of columns what the schema doesn't: which texts a status can be, what a record holds. */
  overrideTypes<
    Told extends { [Of in keyof Told]: Of extends keyof RowOf<Data> ? RowOf<Data>[Of] : never },
  >(): Query<
    Row,
    Data extends readonly unknown[] ? (Omit<RowOf<Data>, keyof Told> & Told)[] : Told
  >;
}

type RowOf<Data> = Data extends readonly (infer Row)[] ? Row : Data;
type Column<Row> = keyof Row & string;

/** A column, a place in its JSON, or the column of a table whose rows are selected along. */
type Filterable<Row> =
  | Column<Row>
  | `${Column<Row>}->${string}`
  | { [Table in TableName]: `${Table}.${Column<TableRow<Table>>}` }[TableName];

/** Nothing equals null: that is `is`. */
type ValueOf<Row, Of> = Of extends keyof Row ? NonNullable<Row[Of]> : unknown;

/** Several columns with commas between them. */
type ColumnList<
  Known extends string,
  List extends string,
> = List extends `${infer First},${infer Rest}`
  ? `${First extends Known ? First : Known},${ColumnList<Known, Rest>}`
  : List extends Known
    ? List
    : Known;

type OneOrMore<Row> = Row | readonly Row[];

/** Refuses columns that the table doesn't have also where the compiler would let them pass. */
type Only<Given, Allowed> = Given & Without<Given, Allowed>;
type Without<Given, Allowed> = Given extends readonly (infer Row)[]
  ? readonly Without<Row, Allowed>[]
  : { [Foreign in Exclude<keyof Given, keyof Allowed>]: never };

/** A misspelled table is reported at its name: to look for columns in all tables would take long. */
type Selected<
  Name extends string,
  Of extends Relation,
  Columns extends string,
> = TableName extends Name
  ? never
  : UnstableGetResult<
      DatabaseSchema,
      Of['Row'],
      Name,
      Of['Relationships'],
      Columns,
      { PostgrestVersion: '12' }
    >;

/** The text itself, or what is wrong with it. */
type Known<Name extends string, Of extends Relation, Columns extends string> =
  Selected<Name, Of, Columns> extends infer Row
    ? Row extends { error: true }
      ? Row
      : Extract<Row[keyof Row], { error: true }> extends never
        ? Columns
        : Extract<Row[keyof Row], { error: true }>
    : never;

/** Rules on whose rows are whose have refused it: another try changes nothing. */
const NO_RIGHT = '42501';

/** For whoever shows it the message is a sentence; the database's own words are the `cause`. */
export class DatabaseError extends Error {
  override readonly name = 'DatabaseError';
  /** Tells refusals that mean something from failures; see `unlessRefused`. */
  readonly code: string;

  constructor({ code, message }: { code?: string | undefined; message: string }, isSilent = false) {
    const sentence = isSilent
      ? "The database can't be reached. Try again in a moment."
      : code === NO_RIGHT
        ? "Your role in this workspace doesn't allow this."
        : tellsOfFullDisk(message)
          ? DISK_FULL
          : "Something in the database couldn't be read or saved. Try again in a moment.";
    super(sentence, { cause: new Error(code ? `${message} (${code})` : message) });
    this.code = code ?? '';
  }
}

const REFUSALS = {
  /** The text is no id, or the number too large for any: no row has it. */
  'no such value': ['22P02', '22003'],
  'there already': ['23505'],
  /** Hosted databases of earlier versions. */
  'no such column': ['42703', 'PGRST204'],
} as const;

/** The query's answer, or null when it is refused for that reason. */
export async function unlessRefused<Value>(
  reason: keyof typeof REFUSALS,
  query: PromiseLike<Value>,
): Promise<Value | null> {
  try {
    return await query;
  } catch (error) {
    const codes: readonly string[] = REFUSALS[reason];
    if (error instanceof DatabaseError && codes.includes(error.code)) return null;
    throw error;
  }
}

/** The pages' client has no `storage`, the server's has. */
export function databaseOf<Client extends Pick<SupabaseClient, 'from' | 'rpc' | 'auth'>>(
  client: Client,
): Database & Pick<Client, keyof Client & 'storage'> {
  const from = (table: string) => {
    const queries = client.from(table);
    return {
      select: (...given: Parameters<typeof queries.select>) => throwing(queries.select(...given)),
      insert: (...given: Parameters<typeof queries.insert>) => throwing(queries.insert(...given)),
      upsert: (...given: Parameters<typeof queries.upsert>) => throwing(queries.upsert(...given)),
      update: (...given: Parameters<typeof queries.update>) => throwing(queries.update(...given)),
      delete: (...given: Parameters<typeof queries.delete>) => throwing(queries.delete(...given)),
    };
  };
  const rpc = (name: string, values: object) => throwing(client.rpc(name, values));
  const database = {
    from,
    rpc,
    get auth() {
      return client.auth;
    },
    get storage() {
      return (client as Client & { storage?: unknown }).storage;
    },
  };
  return database as unknown as ReturnType<typeof databaseOf<Client>>;
}

type Sendable = PromiseLike<{ error: { code?: string; message: string } | null; status: number }>;

/** Whatever narrows the query down further answers the same object, so this holds to its end. */
function throwing<Query extends Sendable>(query: Query): Query {
  const send = query.then.bind(query);
  const checked = () =>
    send((answer) => {
      if (answer.error) throw new DatabaseError(answer.error, answer.status === 0);
      return answer;
    });
  return Object.assign(query, {
    // biome-ignore lint/suspicious/noThenProperty: a query of the library is sent by being awaited.
    then: (...given: Parameters<Query['then']>) => checked().then(...given),
  });
}
