/** What a REST request doesn't say but its SQL needs, read once from the database's catalogue. */

import type { Statements } from './connection.ts';

type ForeignKey = {
  name: string;
  fromTable: string;
  fromColumns: string[];
  toTable: string;
  /** Pairs with `fromColumns` position by position. */
  toColumns: string[];
};

/** `toOne` when the current table holds the key, `toMany` when the embedded one does. */
export type Relationship = { fk: ForeignKey; cardinality: 'toOne' | 'toMany' };

type FunctionDescription = {
  args: { name: string; type: string }[];
  returnsRows: boolean;
  /** Whether those rows are bare values, such as numbers. */
  returnsValues: boolean;
  returnType: string;
};

/** A request that the schema can't answer, with the code that the REST interface has for it. */
export class SchemaError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const PRIMARY_KEY_SQL = `
  select a.attname::text as name
  from pg_index i
  join pg_class t on t.oid = i.indrelid
  join pg_namespace n on n.oid = t.relnamespace
  cross join unnest(i.indkey::int2[]) with ordinality as k (number, position)
  join pg_attribute a on a.attrelid = t.oid and a.attnum = k.number
  where i.indisprimary and n.nspname = $1 and t.relname = $2
  order by k.position`;

const columnsSql = (table: string, numbers: string) => `
  (select array_agg(attname::text order by array_position(${numbers}, attnum))
   from pg_attribute where attrelid = ${table} and attnum = any(${numbers}))`;

const FOREIGN_KEYS_SQL = `
  select conname::text as "name",
         (select relname::text from pg_class where oid = conrelid) as "fromTable",
         ${columnsSql('conrelid', 'conkey')} as "fromColumns",
         (select relname::text from pg_class where oid = confrelid) as "toTable",
         ${columnsSql('confrelid', 'confkey')} as "toColumns"
  from pg_constraint
  where contype = 'f' and connamespace = $1::regnamespace
  order by conname`;

const FUNCTION_SQL = `
  select p.proargnames as "names",
         p.proargmodes::text[] as "modes",
         (select array_agg(format_type(a.type, null) order by a.position)
          from unnest(coalesce(p.proallargtypes, p.proargtypes::oid[])) with ordinality as a (type, position)
         ) as "types",
         p.proretset as "returnsSet",
         r.typtype::text as "returnKind",
         format_type(r.oid, null) as "returnType"
  from pg_proc p
  join pg_namespace n on n.oid = p.pronamespace
  join pg_type r on r.oid = p.prorettype
  where p.prokind = 'f' and n.nspname = $1 and p.proname = $2
  limit 1`;

type FunctionRow = {
  names: string[] | null;
  modes: string[] | null;
  types: string[] | null;
  returnsSet: boolean;
  returnKind: string;
  returnType: string;
};

export class SchemaCache {
  readonly schema: string;
  readonly #db: Pick<Statements, 'query'>;
  #primaryKeys = new Map<string, string[]>();
  #foreignKeys: ForeignKey[] | null = null;
  #functions = new Map<string, FunctionDescription | null>();

  constructor(db: Pick<Statements, 'query'>, schema = 'public') {
    this.#db = db;
    this.schema = schema;
  }

  /** The columns in the order of the key; none for a table without one. */
  async primaryKey(table: string): Promise<string[]> {
    const known = this.#primaryKeys.get(table);
    if (known) return known;
    const { rows } = await this.#db.query<{ name: string }>(PRIMARY_KEY_SQL, [this.schema, table]);
    const columns = rows.map((row) => row.name);
    this.#primaryKeys.set(table, columns);
    return columns;
  }

  async loadForeignKeys(): Promise<ForeignKey[]> {
    this.#foreignKeys ??= (await this.#db.query<ForeignKey>(FOREIGN_KEYS_SQL, [this.schema])).rows;
    return this.#foreignKeys;
  }

  /** How rows of `relation` belong to rows of `table`; the hint names a constraint or a column. */
  async relationship(table: string, relation: string, hint: string | null): Promise<Relationship> {
    const keys = (await this.loadForeignKeys()).filter(
      (fk) => hint === null || fk.name === hint || fk.fromColumns.includes(hint),
    );
    const between = (from: string, to: string, cardinality: Relationship['cardinality']) =>
      keys
        .filter((fk) => fk.fromTable === from && fk.toTable === to)
        .map((fk) => ({ fk, cardinality }));
    const [found, ...others] = [
      ...between(table, relation, 'toOne'),
      ...between(relation, table, 'toMany'),
    ];
    if (!found) {
      throw new SchemaError(
        'PGRST200',
        `Could not find a relationship between '${table}' and '${relation}'`,
      );
    }
    if (others.length > 0) {
      throw new SchemaError(
        'PGRST201',
        `More than one relationship between '${table}' and '${relation}'; add a !hint`,
      );
    }
    return found;
  }

  async fn(name: string): Promise<FunctionDescription | null> {
    const known = this.#functions.get(name);
    if (known !== undefined) return known;
    const { rows } = await this.#db.query<FunctionRow>(FUNCTION_SQL, [this.schema, name]);
    const description = rows[0] ? describe(rows[0]) : null;
    this.#functions.set(name, description);
    return description;
  }

  invalidate(): void {
    this.#primaryKeys.clear();
    this.#foreignKeys = null;
    this.#functions.clear();
  }
}

/** Modes of arguments that a caller doesn't pass: results, and the columns of a result table. */
const RESULT_MODES = new Set(['o', 't']);
const isResult = (mode: string | undefined) => RESULT_MODES.has(mode ?? 'i');

function describe(row: FunctionRow): FunctionDescription {
  const args = (row.types ?? []).flatMap((type, index) =>
    isResult(row.modes?.[index]) ? [] : [{ name: row.names?.[index] || `$${index + 1}`, type }],
  );
  const isComposite = row.returnKind === 'c';
  return {
    args,
    returnsRows: row.returnsSet || isComposite,
    returnsValues:
      row.returnsSet && !isComposite && row.returnType !== 'record' && !row.modes?.some(isResult),
    returnType: row.returnType,
  };
}
