/** Writes `src/schema/types.ts`: the tables and functions of the database, read from its catalogue. */

import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { LocalDb } from '#server/database/connection.ts';
import { openEmbeddedDatabase } from '#server/database/local-database.ts';
import { checksum, type LocalMigration, loadHostedSchema } from '#server/database/migrations.ts';

const root = path.resolve(import.meta.dirname, '..');
const TYPES_FILE = path.join(root, 'src', 'schema', 'types.ts');
/** Holds the state for which the file was written, so that most checks needn't open a database. */
const STATE_FILE = path.join(root, '.cache', 'schema-types');

export async function updateSchemaTypes(): Promise<void> {
  // Read once: somebody may go on writing it meanwhile.
  const schema = loadHostedSchema();
  if (readText(STATE_FILE) === stateOf(schema, readText(TYPES_FILE))) return;
  const types = await schemaTypes(schema);
  checkNewColumns(schema, types);
  if (types !== readText(TYPES_FILE)) writeWhole(TYPES_FILE, types);
  writeWhole(STATE_FILE, stateOf(schema, types));
}

/** Where a table is already, `create table if not exists` gives it no new column: a statement of its own must. */
function checkNewColumns(schema: readonly LocalMigration[], types: string): void {
  const known = columnsIn(readText(TYPES_FILE));
  for (const [table, columns] of columnsIn(types)) {
    const added = columns.difference(known.get(table) ?? columns);
    for (const column of added) {
      const statement = `alter table ${table} add column if not exists ${column}`;
      const isThere = new RegExp(
        `alter table ${table}\\b[^;]* add column if not exists ${column}\\b`,
      );
      if (schema.some(({ sql }) => isThere.test(sql.replaceAll(/\s+/g, ' ')))) continue;
      throw new Error(
        `src/schema: databases that are there already lack the new column. Add below the table: ${statement} …;`,
      );
    }
  }
}

const columnsIn = (types: string): Map<string, Set<string>> =>
  new Map(
    Array.from(
      types.matchAll(/^ {4}(\w+): Table<\n {6}\{\n((?: {8}.*\n)+)/gm),
      ([, table = '', rows = '']) => [table, new Set(rows.match(/(?<=^ {8})\w+/gm))],
    ),
  );

/** Changes with the schema, with this script and when somebody edits the types by hand. */
function stateOf(schema: readonly LocalMigration[], types: string): string {
  const scripts = schema.map(({ sql }) => sql);
  return checksum([...scripts, readText(import.meta.filename), types].join('\n'));
}

function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    // Not written yet.
    return '';
  }
}

/** Several checks may run at once, and one of them may be reading. */
function writeWhole(file: string, text: string): void {
  const draft = `${file}.${process.pid}.new`;
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(draft, text);
  renameSync(draft, file);
}

async function schemaTypes(schema: readonly LocalMigration[]): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'orvanta-schema-'));
  try {
    const opened = await openEmbeddedDatabase(path.join(folder, 'data'), schema);
    try {
      const [failure] = opened.migrations.failed;
      if (failure) throw new Error(`The schema's SQL fails: ${failure.error}`);
      return await describe(opened.db);
    } finally {
      await opened.db.close();
    }
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

type Column = {
  relation: string;
  isView: boolean;
  name: string;
  type: string;
  isNullable: boolean;
  /** Every new row must have it. */
  isRequired: boolean;
  /** The database alone writes it. */
  isComputed: boolean;
};

const COLUMNS_SQL = `
  select c.relname::text as "relation", c.relkind = 'v' as "isView",
         a.attname::text as "name", format_type(a.atttypid, null) as "type",
         not a.attnotnull as "isNullable",
         a.attnotnull and not a.atthasdef and a.attidentity = '' as "isRequired",
         a.attgenerated <> '' or a.attidentity = 'a' as "isComputed"
  from pg_attribute a
  join pg_class c on c.oid = a.attrelid
  where c.relnamespace = 'public'::regnamespace and c.relkind in ('r', 'p', 'v')
    and c.relname <> '_local_migrations' and a.attnum > 0 and not a.attisdropped
  order by c.relname, a.attnum`;

type Relationship = {
  table: string;
  name: string;
  columns: string[];
  target: string;
  targetColumns: string[];
  isOneToOne: boolean;
};

const keyColumns = (table: string, numbers: string) => `
  (select array_agg(a.attname::text order by k.position)
   from unnest(${numbers}) with ordinality as k (number, position)
   join pg_attribute a on a.attrelid = ${table} and a.attnum = k.number)`;

const RELATIONSHIPS_SQL = `
  select f.relname::text as "table", c.conname::text as "name",
         ${keyColumns('f.oid', 'c.conkey')} as "columns",
         t.relname::text as "target", ${keyColumns('t.oid', 'c.confkey')} as "targetColumns",
         exists (
           select from pg_constraint u
           where u.conrelid = c.conrelid and u.contype in ('p', 'u')
             and u.conkey <@ c.conkey and u.conkey @> c.conkey
         ) as "isOneToOne"
  from pg_constraint c
  join pg_class f on f.oid = c.conrelid
  join pg_class t on t.oid = c.confrelid
  where c.contype = 'f' and c.connamespace = 'public'::regnamespace
  order by c.conname`;

type FunctionRow = {
  name: string;
  args: { mode: string; name: string; type: string }[];
  defaults: number;
  returnsSet: boolean;
  returnType: string;
};

/** Without those of extensions and those that only triggers call. */
const FUNCTIONS_SQL = `
  select p.proname::text as "name", p.pronargdefaults as "defaults",
         p.proretset as "returnsSet", format_type(p.prorettype, null) as "returnType",
         (select json_agg(json_build_object(
            'mode', coalesce(p.proargmodes[a.position], 'i'),
            'name', p.proargnames[a.position],
            'type', format_type(a.type, null)) order by a.position)
          from unnest(coalesce(p.proallargtypes, p.proargtypes::oid[])) with ordinality as a (type, position)
         ) as "args"
  from pg_proc p
  where p.pronamespace = 'public'::regnamespace and p.prokind = 'f'
    and p.prorettype <> 'trigger'::regtype
    and not exists (select from pg_depend d where d.objid = p.oid and d.deptype = 'e')
  order by p.proname`;

const ENUMS_SQL = `
  select t.typname::text as "name", array_agg(e.enumlabel::text order by e.enumsortorder) as "values"
  from pg_type t
  join pg_enum e on e.enumtypid = t.oid
  group by t.typname`;

const HEAD = `/** What the database holds. \`npm run check\` writes this file from the SQL beside it; nobody edits it. */

type Table<
  Row,
  /** What every new row must have. */
  Required extends keyof Row,
  /** What the database alone writes. */
  Computed extends keyof Row,
  Relationships,
> = {
  Row: Row;
  Insert: Pick<Row, Required> & Partial<Omit<Row, Computed>>;
  Update: Partial<Omit<Row, Computed>>;
  Relationships: Relationships;
};

type View<Row> = { Row: Row; Insert: never; Update: never; Relationships: [] };
`;

async function describe(db: LocalDb): Promise<string> {
  const { rows: enums } = await db.query<{ name: string; values: string[] }>(ENUMS_SQL);
  const { rows: columns } = await db.query<Column>(COLUMNS_SQL);
  const { rows: relationships } = await db.query<Relationship>(RELATIONSHIPS_SQL);
  const { rows: functions } = await db.query<FunctionRow>(FUNCTIONS_SQL);
  const relations = [...Map.groupBy(columns, ({ relation }) => relation)];
  const named = new Map([
    ...enums.map(({ name, values }) => [name, union(values)] as const),
    ...relations.map(([name]) => [name, `DatabaseSchema['Tables']['${name}']['Row']`] as const),
  ]);
  const typeOf = (type: string) => jsonType(type, named);
  return [
    HEAD,
    'export type DatabaseSchema = {',
    '  Tables: {',
    ...relations.flatMap(([name, own]) => relationText(name, own, relationships, typeOf)),
    '  };',
    '  // Among the tables, so that all are asked alike.',
    '  Views: {};',
    '  Functions: {',
    ...functions.flatMap((one) => functionText(one, typeOf)),
    '  };',
    '};',
    '',
  ].join('\n');
}

type TypeOf = (type: string) => string;

/** The type of a value in the JSON in which the database answers. */
function jsonType(type: string, named: ReadonlyMap<string, string>): string {
  if (type.endsWith('[]')) return `${jsonType(type.slice(0, -2), named)}[]`;
  if (['smallint', 'integer', 'bigint', 'numeric', 'real', 'double precision'].includes(type)) {
    return 'number';
  }
  if (type === 'boolean') return 'boolean';
  if (type === 'json' || type === 'jsonb') return 'unknown';
  if (type === 'void') return 'null';
  return named.get(type) ?? 'string';
}

const orNull = (type: string) => (type === 'unknown' || type === 'null' ? type : `${type} | null`);
const union = (values: readonly string[]) => values.map((value) => `'${value}'`).join(' | ');

function relationText(
  name: string,
  columns: readonly Column[],
  relationships: readonly Relationship[],
  typeOf: TypeOf,
): string[] {
  const row = columns.map(
    (column) =>
      `        ${column.name}: ${column.isNullable ? orNull(typeOf(column.type)) : typeOf(column.type)};`,
  );
  const names = (wanted: (column: Column) => boolean) =>
    union(columns.filter(wanted).map((column) => column.name)) || 'never';
  const own = relationships.filter(({ table }) => table === name);
  const isView = columns.some((column) => column.isView);
  const rest = [
    names(({ isRequired }) => isRequired),
    names(({ isComputed }) => isComputed),
    `[${own.map(relationshipText).join(', ')}]`,
  ];
  const members = ['      {', ...row, '      }'].join('\n');
  return isView
    ? [`    ${name}: View<`, members, '    >;']
    : [
        `    ${name}: Table<`,
        [members, ...rest.map((text) => `      ${text}`)].join(',\n'),
        '    >;',
      ];
}

function relationshipText(one: Relationship): string {
  const list = (values: readonly string[]) => `[${values.map((value) => `'${value}'`).join(', ')}]`;
  return `{ foreignKeyName: '${one.name}'; columns: ${list(one.columns)}; isOneToOne: ${one.isOneToOne}; referencedRelation: '${one.target}'; referencedColumns: ${list(one.targetColumns)} }`;
}

function functionText(
  { name, args, defaults, returnsSet, returnType }: FunctionRow,
  typeOf: TypeOf,
) {
  const given = (args ?? []).filter(({ mode }) => mode === 'i');
  const results = (args ?? []).filter(({ mode }) => mode === 't');
  const firstDefault = given.length - defaults;
  const parameters = given.map(
    (one, index) => `${one.name}${index < firstDefault ? '' : '?'}: ${orNull(typeOf(one.type))}`,
  );
  const columns = results.map((one) => `${one.name}: ${orNull(typeOf(one.type))}`);
  const row = columns.length > 0 ? `{ ${columns.join('; ')} }` : typeOf(returnType);
  return [
    `    ${name}: {`,
    `      Args: { ${parameters.join('; ')} };`,
    `      Returns: ${returnsSet ? `${row}[]` : orNull(row)};`,
    '    };',
  ];
}
