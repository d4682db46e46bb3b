/**
 * Turns a parsed REST request into one statement that does the whole job and answers JSON.
 *
 * Values are always parameters. What becomes part of a statement are names, which have the form of
 * identifiers and are quoted all the same, keys within JSON as quoted literals, and words and numbers
 * that were checked one by one.
 */

import {
  assertIdent,
  type ColumnRef,
  type Condition,
  type Embed,
  type Filter,
  type ParsedQuery,
  PostgrestParseError,
  type SelectItem,
} from './query-parser.ts';
import { type SchemaCache, SchemaError } from './schema-cache.ts';

/** `sql` answers one row: `body`, a JSON text, and `n`, how many rows that holds. */
type Statement = { sql: string; params: string[] };

/** `countSql` answers `n`, the rows that match without limit and offset; it takes the same parameters. */
type ReadStatement = Statement & { countSql: string };

type CallStatement = Statement & { countSql: string | null; returnsRows: boolean };

export type Fields = Readonly<Record<string, unknown>>;

/** What an insert does with a row whose key exists. */
export type Resolution = 'merge' | 'ignore' | null;

type Context = {
  schema: SchemaCache;
  params: string[];
  embedFilters: ParsedQuery['embedFilters'];
  usedEmbedFilters: Set<string>;
  embedCount: number;
};

/** The table read, the rows that a write changed, or the rows of a function. */
const ROW = '"_t"';
/** The table inside an update or delete. */
const TARGET = '"_target"';

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

const qualified = (schema: SchemaCache, name: string) => `${quoted(schema.schema)}.${quoted(name)}`;

const listed = (names: readonly string[]) => names.map(quoted).join(', ');

const whereSql = (conditions: readonly string[]) =>
  conditions.length > 0 ? ` where ${conditions.join(' and ')}` : '';

function literal(text: string): string {
  if (text.includes('\0')) throw new PostgrestParseError(`Invalid JSON path: ${text}`);
  const body = text.replaceAll("'", "''");
  // A server may be set to read backslashes in plain literals.
  return body.includes('\\') ? `E'${body.replaceAll('\\', '\\\\')}'` : `'${body}'`;
}

/** How many parameters a statement can number. */
const MAX_PARAMS = 65_535;

function bind(params: string[], value: string): string {
  if (params.length === MAX_PARAMS) throw new PostgrestParseError('Too many values in one request');
  params.push(value);
  return `$${params.length}`;
}

function createContext(query: ParsedQuery, schema: SchemaCache, params: string[] = []): Context {
  const { embedFilters } = query;
  return { schema, params, embedFilters, usedEmbedFilters: new Set(), embedCount: 0 };
}

function columnSql(alias: string, ref: ColumnRef): string {
  const hops = ref.path.map(({ key, asText }) => {
    // A number is a place in a list or a key of a record; this operator takes either.
    if (/^\d+$/.test(key)) return `${asText ? '#>>' : '#>'}'{${key}}'`;
    return `${asText ? '->>' : '->'}${literal(key)}`;
  });
  return `${alias}.${quoted(ref.column)}${hops.join('')}`;
}

const COMPARISONS = {
  eq: '=',
  neq: '<>',
  gt: '>',
  gte: '>=',
  lt: '<',
  lte: '<=',
  like: 'like',
  ilike: 'ilike',
  cs: '@>',
  cd: '<@',
  ov: '&&',
} as const;

function conditionSql(alias: string, condition: Condition, params: string[]): string {
  const sql = positiveSql(columnSql(alias, condition.ref), condition, params);
  return condition.negate ? `not (${sql})` : sql;
}

function positiveSql(column: string, condition: Condition, params: string[]): string {
  switch (condition.op) {
    case 'in': {
      if (condition.value.length === 0) return 'false';
      return `${column} in (${condition.value.map((value) => bind(params, value)).join(', ')})`;
    }
    case 'is': {
      const word = condition.value.toLowerCase();
      if (!/^(null|true|false|unknown)$/.test(word)) {
        throw new PostgrestParseError(`Invalid is value: ${condition.value}`);
      }
      return `${column} is ${word}`;
    }
    case 'like':
    case 'ilike':
      return `${column} ${condition.op} ${bind(params, condition.value.replaceAll('*', '%'))}`;
    default:
      return `${column} ${COMPARISONS[condition.op]} ${bind(params, condition.value)}`;
  }
}

function filterSql(alias: string, filter: Filter, params: string[]): string {
  if (filter.kind === 'cond') return conditionSql(alias, filter, params);
  if (filter.items.length === 0) return filter.negate ? 'false' : 'true';
  const items = filter.items.map((item) => `(${filterSql(alias, item, params)})`);
  const group = `(${items.join(` ${filter.kind} `)})`;
  return filter.negate ? `not ${group}` : group;
}

type SelectList = {
  columns: string;
  /** What inner embeds ask of the rows themselves. */
  conditions: string[];
};

async function compileSelectList(
  table: string | null,
  alias: string,
  items: readonly SelectItem[],
  context: Context,
): Promise<SelectList> {
  const columns: string[] = [];
  const conditions: string[] = [];
  for (const item of items) {
    if (item.kind === 'star') {
      columns.push(`${alias}.*`);
    } else if (item.kind === 'column') {
      const column = columnSql(alias, item.ref);
      const name = item.alias ?? item.ref.path.at(-1)?.key ?? item.ref.column;
      columns.push(`${item.cast ? `(${column})::${item.cast}` : column} as ${quoted(name)}`);
    } else {
      if (table === null) {
        throw new PostgrestParseError('Embedded resources are not supported on RPC results');
      }
      const embedded = await compileEmbed(table, alias, item, context);
      columns.push(embedded.column);
      if (item.inner) conditions.push(embedded.exists);
    }
  }
  return { columns: columns.join(', '), conditions };
}

async function compileEmbed(table: string, alias: string, embed: Embed, context: Context) {
  const { fk, cardinality } = await context.schema.relationship(table, embed.relation, embed.hint);
  const isToOne = cardinality === 'toOne';
  const ownColumns = isToOne ? fk.fromColumns : fk.toColumns;
  const embeddedColumns = isToOne ? fk.toColumns : fk.fromColumns;
  context.embedCount += 1;
  const source = quoted(`_e${context.embedCount}`);
  const row = quoted(`_e${context.embedCount}_r`);

  const joins = ownColumns.map(
    (column, index) =>
      `${source}.${quoted(embeddedColumns[index] ?? '')} = ${alias}.${quoted(column)}`,
  );
  const filters = embedFiltersOf(embed, context).map((condition) =>
    conditionSql(source, condition, context.params),
  );
  const list = await compileSelectList(embed.relation, source, embed.items, context);
  const from =
    `from ${qualified(context.schema, embed.relation)} as ${source}` +
    whereSql([...joins, ...filters, ...list.conditions]);

  const rows = `(select ${list.columns} ${from}) as ${row}`;
  const value = isToOne
    ? `select row_to_json(${row}) from ${rows} limit 1`
    : `select coalesce(json_agg(${row}), '[]'::json) from ${rows}`;
  return {
    column: `(${value}) as ${quoted(embed.alias ?? embed.relation)}`,
    exists: `exists (select 1 ${from})`,
  };
}

function embedFiltersOf(embed: Embed, context: Context): Condition[] {
  for (const name of [embed.alias, embed.relation]) {
    const filters = name === null ? undefined : context.embedFilters.get(name);
    if (name === null || !filters) continue;
    context.usedEmbedFilters.add(name);
    return filters;
  }
  return [];
}

/** A filter on rows that aren't embedded would otherwise be dropped, and every row be meant. */
function assertEmbedFiltersUsed(context: Context): void {
  for (const name of context.embedFilters.keys()) {
    if (context.usedEmbedFilters.has(name)) continue;
    throw new SchemaError('PGRST108', `The filter on '${name}' needs '${name}' in the select list`);
  }
}

function orderSql(query: ParsedQuery): string {
  const items = query.order.map(({ ref, ascending, nulls }) => {
    const direction = ascending ? 'asc' : 'desc';
    return `${columnSql(ROW, ref)} ${direction}${nulls ? ` nulls ${nulls}` : ''}`;
  });
  return items.length > 0 ? ` order by ${items.join(', ')}` : '';
}

const pageSql = (query: ParsedQuery) =>
  (query.limit === null ? '' : ` limit ${query.limit}`) +
  (query.offset === null ? '' : ` offset ${query.offset}`);

/** The rows of a query as one JSON list; `value` is what each element shows of its row. */
const answerSql = (rows: string, value = '"_r"') =>
  `select coalesce(json_agg(${value}), '[]'::json)::text as body, count(*) as n from (${rows}) as "_r"`;

/** Keeps the select list: it holds some of the parameters. */
const countRowsSql = (rows: string) => `select count(*) as n from (${rows}) as "_r"`;

export async function compileRead(
  table: string,
  query: ParsedQuery,
  schema: SchemaCache,
): Promise<ReadStatement> {
  const context = createContext(query, schema);
  const { params } = context;
  const list = await compileSelectList(table, ROW, query.select, context);
  assertEmbedFiltersUsed(context);
  const filters = query.filters.map((filter) => filterSql(ROW, filter, params));
  const rows =
    `select ${list.columns} from ${qualified(schema, table)} as ${ROW}` +
    whereSql([...filters, ...list.conditions]);
  return {
    sql: answerSql(rows + orderSql(query) + pageSql(query)),
    countSql: countRowsSql(rows),
    params,
  };
}

/** Answers the rows that a write returned, in the form that the select list gives them. */
async function projectReturning(
  write: string,
  table: string,
  query: ParsedQuery,
  schema: SchemaCache,
  params: string[],
): Promise<Statement> {
  const context = createContext(query, schema, params);
  const list = await compileSelectList(table, ROW, query.select, context);
  assertEmbedFiltersUsed(context);
  const rows = `select ${list.columns} from ${ROW}${whereSql(list.conditions)}${orderSql(query)}`;
  return { sql: `with ${ROW} as (${write}) ${answerSql(rows)}`, params };
}

const fieldNames = (records: readonly Fields[]) =>
  [...new Set(records.flatMap((record) => Object.keys(record ?? {})))].map((name) =>
    assertIdent(name, 'column'),
  );

/** Null when there is nothing to insert. */
export async function compileInsert(
  table: string,
  records: readonly Fields[],
  query: ParsedQuery,
  schema: SchemaCache,
  resolution: Resolution,
): Promise<Statement | null> {
  if (records.length === 0) return null;
  const params: string[] = [];
  const target = qualified(schema, table);
  const columns = query.columns ? [...new Set(query.columns)] : fieldNames(records);
  const source =
    columns.length === 0
      ? 'default values'
      : `(${listed(columns)}) select ${listed(columns)} from ` +
        `json_populate_recordset(null::${target}, ${bind(params, JSON.stringify(records))}::json)`;
  const conflict = resolution
    ? await conflictSql(table, columns, query.onConflict, schema, resolution)
    : '';
  const write = `insert into ${target} ${source}${conflict} returning *`;
  return projectReturning(write, table, query, schema, params);
}

async function conflictSql(
  table: string,
  columns: readonly string[],
  onConflict: readonly string[] | null,
  schema: SchemaCache,
  resolution: Exclude<Resolution, null>,
): Promise<string> {
  const key = onConflict ?? (await schema.primaryKey(table));
  if (key.length === 0) {
    throw new PostgrestParseError(`Upsert on ${table} needs on_conflict (no primary key)`);
  }
  const updates = columns
    .filter((column) => !key.includes(column))
    .map((column) => `${quoted(column)} = excluded.${quoted(column)}`);
  const action =
    resolution === 'ignore' || updates.length === 0
      ? 'do nothing'
      : `do update set ${updates.join(', ')}`;
  return ` on conflict (${listed(key)}) ${action}`;
}

/** Null when there is nothing to set. */
export async function compileUpdate(
  table: string,
  values: Fields,
  query: ParsedQuery,
  schema: SchemaCache,
): Promise<Statement | null> {
  const columns = fieldNames([values]);
  if (columns.length === 0) return null;
  const params: string[] = [];
  const target = qualified(schema, table);
  const record = `json_populate_record(null::${target}, ${bind(params, JSON.stringify(values))}::json)`;
  const settings = columns.map((column) => `${quoted(column)} = "_values".${quoted(column)}`);
  const filters = query.filters.map((filter) => filterSql(TARGET, filter, params));
  const write =
    `update ${target} as ${TARGET} set ${settings.join(', ')} from ${record} as "_values"` +
    `${whereSql(filters)} returning ${TARGET}.*`;
  return projectReturning(write, table, query, schema, params);
}

export async function compileDelete(
  table: string,
  query: ParsedQuery,
  schema: SchemaCache,
): Promise<Statement> {
  const params: string[] = [];
  const filters = query.filters.map((filter) => filterSql(TARGET, filter, params));
  const write = `delete from ${qualified(schema, table)} as ${TARGET}${whereSql(filters)} returning ${TARGET}.*`;
  return projectReturning(write, table, query, schema, params);
}

/** `type` is the catalogue's own name of the argument's type. */
function rpcArgument(type: string, value: unknown, params: string[]): string {
  if (value === null || value === undefined) return `null::${type}`;
  if (type === 'json' || type === 'jsonb') return `${bind(params, JSON.stringify(value))}::${type}`;
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value);
  // A text in braces is a list already, in the database's own notation.
  if (!type.endsWith('[]') || (typeof value === 'string' && /^\{.*\}$/s.test(value))) {
    return `${bind(params, text)}::${type}`;
  }
  const list = bind(params, Array.isArray(value) ? text : JSON.stringify([value]));
  return `array(select json_array_elements_text(${list}::json))::${type}`;
}

export async function compileRpc(
  name: string,
  values: Fields,
  query: ParsedQuery,
  schema: SchemaCache,
): Promise<CallStatement> {
  const description = await schema.fn(name);
  if (!description) {
    const message = `Could not find the function ${schema.schema}.${name}`;
    throw new SchemaError('PGRST202', message);
  }
  const context = createContext(query, schema);
  const { params } = context;
  const passed = Object.entries(values).map(([argument, value]) => {
    const type = description.args.find((known) => known.name === argument)?.type;
    if (type === undefined) {
      throw new SchemaError('PGRST202', `Function ${name} has no argument ${argument}`);
    }
    return `${quoted(argument)} => ${rpcArgument(type, value, params)}`;
  });
  const call = `${qualified(schema, name)}(${passed.join(', ')})`;

  if (!description.returnsRows) {
    const sql =
      description.returnType === 'void'
        ? `select null as body, 1 as n from ${call}`
        : `select to_json(${call})::text as body, 1 as n`;
    return { sql, countSql: null, params, returnsRows: false };
  }
  const list = await compileSelectList(null, ROW, query.select, context);
  assertEmbedFiltersUsed(context);
  const filters = query.filters.map((filter) => filterSql(ROW, filter, params));
  const rows = `select ${list.columns} from ${call} as ${ROW}${whereSql(filters)}`;
  const areValues = description.returnsValues && query.select.every((item) => item.kind === 'star');
  return {
    sql: answerSql(rows + orderSql(query) + pageSql(query), areValues ? `"_r".${ROW}` : undefined),
    countSql: countRowsSql(rows),
    params,
    returnsRows: true,
  };
}
