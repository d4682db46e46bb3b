/** Reads the query keys of a REST request: which rows of a table it means, and what of each. */

/** One step into a JSON value; `asText` gives the value's text in place of JSON. */
type JsonHop = { key: string; asText: boolean };
export type ColumnRef = { column: string; path: JsonHop[] };

export type SelectItem =
  | { kind: 'star' }
  | { kind: 'column'; ref: ColumnRef; alias: string | null; cast: string | null }
  | Embed;

/** Rows of another table that a foreign key joins to each row. */
export type Embed = {
  kind: 'embed';
  relation: string;
  alias: string | null;
  /** Rows without a matching embedded row drop out. */
  inner: boolean;
  /** The foreign key meant, by its constraint or one of its columns. */
  hint: string | null;
  items: SelectItem[];
};

const OPS = [
  'eq',
  'neq',
  'gt',
  'gte',
  'lt',
  'lte',
  'like',
  'ilike',
  'is',
  'in',
  'cs',
  'cd',
  'ov',
] as const;
type Operator = (typeof OPS)[number];

export type Condition = { kind: 'cond'; ref: ColumnRef; negate: boolean } & (
  | { op: 'in'; value: string[] }
  | { op: Exclude<Operator, 'in'>; value: string }
);
type LogicGroup = { kind: 'and' | 'or'; negate: boolean; items: Filter[] };
export type Filter = Condition | LogicGroup;

type OrderItem = { ref: ColumnRef; ascending: boolean; nulls: 'first' | 'last' | null };

export type ParsedQuery = {
  select: SelectItem[];
  /** All of them must hold. */
  filters: Filter[];
  /** Conditions on embedded rows, by the embed's alias or its table. */
  embedFilters: Map<string, Condition[]>;
  order: OrderItem[];
  limit: number | null;
  offset: number | null;
  onConflict: string[] | null;
  columns: string[] | null;
};

export class PostgrestParseError extends Error {
  readonly code = 'PGRST100';
}

const RESERVED_KEYS = new Set(['select', 'order', 'limit', 'offset', 'on_conflict', 'columns']);

/** The database recurses over what is nested, on a stack that it can't guard. */
const MAX_DEPTH = 32;

/** A cast is the one free word that becomes part of a statement, so the words are listed. */
const CAST_TYPES = new Set(
  `text varchar char character|varying character bpchar citext uuid
  smallint integer int bigint int2 int4 int8 numeric decimal real double|precision float float4 float8
  boolean bool json jsonb date time timetz timestamp timestamptz interval
  time|with|time|zone time|without|time|zone timestamp|with|time|zone timestamp|without|time|zone`
    .split(/\s+/)
    .map((name) => name.replaceAll('|', ' ')),
);

export function assertIdent(name: string, kind: string): string {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) {
    throw new PostgrestParseError(`Invalid ${kind}: ${name}`);
  }
  return name;
}

/** The pieces between separators that stand outside quotes, parentheses and braces. */
function splitTopLevel(text: string, separator = ','): string[] {
  const pieces: string[] = [];
  let start = 0;
  let depth = 0;
  let isQuoted = false;
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at];
    if (isQuoted) {
      if (character === '\\') at += 1;
      else if (character === '"') isQuoted = false;
    } else if (character === '"') {
      isQuoted = true;
    } else if (character === '(' || character === '{') {
      depth += 1;
    } else if (character === ')' || character === '}') {
      depth -= 1;
    } else if (character === separator && depth === 0) {
      pieces.push(text.slice(start, at));
      start = at + 1;
    }
  }
  if (isQuoted || depth !== 0) throw new PostgrestParseError(`Unbalanced expression: ${text}`);
  return [...pieces, text.slice(start)];
}

const filledPieces = (text: string) =>
  splitTopLevel(text)
    .map((piece) => piece.trim())
    .filter(Boolean);

const withoutEscapes = (text: string) => text.replace(/\\(.)/gs, '$1');

function unquote(text: string): string {
  const trimmed = text.trim();
  return /^".*"$/s.test(trimmed) ? withoutEscapes(trimmed.slice(1, -1)) : trimmed;
}

function parseColumnRef(text: string): ColumnRef {
  const trimmed = text.trim();
  const [column = '', ...steps] = trimmed.split(/(->>?)/);
  assertIdent(column, 'column');
  const path: JsonHop[] = [];
  for (let at = 0; at < steps.length; at += 2) {
    const key = unquote(steps[at + 1] ?? '');
    if (!key) throw new PostgrestParseError(`Invalid JSON path: ${trimmed}`);
    if (path.at(-1)?.asText) {
      throw new PostgrestParseError(`->> must be the last JSON hop: ${trimmed}`);
    }
    path.push({ key, asText: steps[at] === '->>' });
  }
  return { column, path };
}

function parseSelect(text: string | null, depth = 0): SelectItem[] {
  assertDepth(depth, text);
  const items = filledPieces(text ?? '').map((piece) => parseSelectItem(piece, depth));
  return items.length > 0 ? items : [{ kind: 'star' }];
}

function parseSelectItem(text: string, depth = 0): SelectItem {
  if (text === '*') return { kind: 'star' };
  const open = text.indexOf('(');
  if (open >= 0 && text.endsWith(')')) {
    return parseEmbed(text.slice(0, open).trim(), text.slice(open + 1, -1), depth);
  }
  const alias = /^([A-Za-z_][A-Za-z0-9_]*)\s*:(?!:)/.exec(text);
  const [ref = '', ...casts] = text.slice(alias?.[0].length ?? 0).split('::');
  return {
    kind: 'column',
    ref: parseColumnRef(ref),
    alias: alias?.[1] ?? null,
    cast: casts.length > 0 ? parseCast(casts.join('::')) : null,
  };
}

function parseEmbed(text: string, items: string, depth: number): Embed {
  const colon = text.indexOf(':');
  const [relation = '', ...flags] = text.slice(colon + 1).split('!');
  const embed: Embed = {
    kind: 'embed',
    relation: assertIdent(relation.trim(), 'relation'),
    alias: colon >= 0 ? assertIdent(text.slice(0, colon).trim(), 'alias') : null,
    inner: false,
    hint: null,
    items: parseSelect(items, depth + 1),
  };
  for (const flag of flags.map((name) => name.trim())) {
    if (flag === 'inner' || flag === 'left') embed.inner = flag === 'inner';
    else embed.hint = assertIdent(flag, 'relationship hint');
  }
  return embed;
}

function parseCast(text: string): string {
  const cast = text.trim();
  const name = cast.replace(/\[\]$/, '').replace(/\s+/g, ' ').toLowerCase();
  if (!CAST_TYPES.has(name)) throw new PostgrestParseError(`Invalid cast: ${cast}`);
  return cast.endsWith('[]') ? `${name}[]` : name;
}

/**
 * Reads `not.eq.value`. The client writes single values as they are, so here they are taken as they
 * are; within a logic group a value may be quoted, to hold commas and parentheses.
 */
function parseOperation(ref: ColumnRef, text: string, isInGroup = false): Condition {
  const negate = text.startsWith('not.');
  const operation = negate ? text.slice(4) : text;
  const dot = operation.indexOf('.');
  if (dot < 0) throw new PostgrestParseError(`Invalid filter: ${text}`);
  const name = operation.slice(0, dot);
  const op = OPS.find((known) => known === name);
  if (!op) throw new PostgrestParseError(`Unsupported operator: ${name}`);
  const value = operation.slice(dot + 1);
  return op === 'in'
    ? { kind: 'cond', ref, negate, op, value: parseList(value) }
    : { kind: 'cond', ref, negate, op, value: isInGroup ? unquote(value) : value };
}

/** A value in quotes up to the next comma or the end, or else everything up to the next comma. */
const LIST_VALUE = /\s*"((?:[^\\]|\\.)*?)"\s*,|([^,]*),/gsy;

function parseList(text: string): string[] {
  const list = text.trim();
  if (!list.startsWith('(') || !list.endsWith(')')) {
    throw new PostgrestParseError(`Invalid in() list: ${text}`);
  }
  const inner = list.slice(1, -1);
  if (!inner.trim()) return [];
  return Array.from(`${inner},`.matchAll(LIST_VALUE), ([, quoted, plain]) =>
    quoted === undefined ? (plain ?? '') : withoutEscapes(quoted),
  );
}

function parseLogic(kind: 'and' | 'or', negate: boolean, text: string, depth = 0): LogicGroup {
  const group = text.trim();
  if (!group.startsWith('(') || !group.endsWith(')')) {
    throw new PostgrestParseError(`Invalid ${kind} filter: ${text}`);
  }
  assertDepth(depth, text);
  const items = filledPieces(group.slice(1, -1)).map((piece) => parseLogicItem(piece, depth));
  return { kind, negate, items };
}

function parseLogicItem(text: string, depth = 0): Filter {
  const group = /^(not\.)?(and|or)\s*(\(.*\))$/s.exec(text);
  if (group) {
    const kind = group[2] === 'and' ? 'and' : 'or';
    return parseLogic(kind, group[1] !== undefined, group[3] ?? '', depth + 1);
  }
  const column = /^(?:"(?:[^"\\]|\\.)*"|[^".])*(?=\.)/s.exec(text)?.[0];
  if (column === undefined) throw new PostgrestParseError(`Invalid filter: ${text}`);
  return parseOperation(parseColumnRef(column), text.slice(column.length + 1), true);
}

function assertDepth(depth: number, text: string | null): void {
  if (depth > MAX_DEPTH) throw new PostgrestParseError(`Nested too deeply: ${text}`);
}

function parseOrder(text: string): OrderItem[] {
  return filledPieces(text).map((piece) => {
    const segments = piece.split('.');
    const modifiers = new Set<string>();
    while (segments.length > 1 && /^(asc|desc|nullsfirst|nullslast)$/.test(segments.at(-1) ?? '')) {
      modifiers.add(segments.pop() ?? '');
    }
    const nulls = modifiers.has('nullsfirst')
      ? 'first'
      : modifiers.has('nullslast')
        ? 'last'
        : null;
    return {
      ref: parseColumnRef(segments.join('.')),
      ascending: !modifiers.has('desc'),
      nulls,
    };
  });
}

function parseCount(query: URLSearchParams, key: 'limit' | 'offset'): number | null {
  const value = query.get(key);
  if (value === null) return null;
  const count = Number(value);
  if (!/^\d+$/.test(value) || !Number.isSafeInteger(count)) {
    throw new PostgrestParseError(`Invalid ${key}: ${value}`);
  }
  return count;
}

export function parseQuery(query: URLSearchParams): ParsedQuery {
  const parsed: ParsedQuery = {
    select: parseSelect(query.get('select')),
    filters: [],
    embedFilters: new Map(),
    order: parseOrder(query.get('order') ?? ''),
    limit: parseCount(query, 'limit'),
    offset: parseCount(query, 'offset'),
    onConflict: null,
    columns: null,
  };
  for (const [key, value] of query) {
    const logic = /^(not\.)?(and|or)$/.exec(key);
    if (RESERVED_KEYS.has(key)) continue;
    if (logic) {
      const kind = logic[2] === 'and' ? 'and' : 'or';
      parsed.filters.push(parseLogic(kind, logic[1] !== undefined, value));
    } else if (key.includes('.') && !key.includes('->')) {
      addEmbedFilter(parsed.embedFilters, key, value);
    } else {
      parsed.filters.push(parseOperation(parseColumnRef(key), value));
    }
  }
  const onConflict = query.get('on_conflict');
  if (onConflict) {
    parsed.onConflict = onConflict
      .split(',')
      .map((name) => assertIdent(name.trim(), 'on_conflict column'));
  }
  const columns = query.get('columns');
  if (columns) {
    parsed.columns = columns.split(',').map((name) => assertIdent(unquote(name), 'column'));
  }
  return parsed;
}

function addEmbedFilter(filters: Map<string, Condition[]>, key: string, value: string): void {
  const dot = key.indexOf('.');
  const name = assertIdent(key.slice(0, dot), 'relation');
  const column = key.slice(dot + 1);
  if (RESERVED_KEYS.has(column)) {
    throw new PostgrestParseError(`Embedded ${column} is not supported by the local client`);
  }
  const condition = parseOperation(parseColumnRef(column), value);
  filters.set(name, [...(filters.get(name) ?? []), condition]);
}
