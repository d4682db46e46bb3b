/** Answers the hosted database's REST interface, request by request, from a local database. */

import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import type { LocalDb } from './connection.ts';
import { assertIdent, type ParsedQuery, parseQuery, type SelectItem } from './query-parser.ts';
import { SchemaCache } from './schema-cache.ts';
import {
  compileDelete,
  compileInsert,
  compileRead,
  compileRpc,
  compileUpdate,
  type Fields,
  type Resolution,
} from './sql-compiler.ts';

export type EndpointOptions = {
  db: Pick<LocalDb, 'query'>;
  /** Facts about the schema; read from `db` when none are given. */
  schema?: SchemaCache;
  /** Called after each statement. */
  onQuery?: (statement: { method: string; path: string; sql: string; ms: number }) => void;
  /** Names that only the hosted service has: they answer as if they were empty. */
  cloudOnly?: { tables: ReadonlySet<string>; rpcs: ReadonlySet<string> };
  /** Functions that nobody may call from outside. */
  forbidden?: ReadonlySet<string>;
};

/** What the headers of a request ask of its reply. */
type Wishes = {
  method: string;
  isSingle: boolean;
  wantsCount: boolean;
  /** Whether the rows that a write changed come back. */
  returns: string | undefined;
  resolution: string | undefined;
};

type RestRequest = Wishes & { path: string; query: URLSearchParams; body: string };

/** Rows as JSON text, and how many there are. */
type Rows = { body: string; n: number };

/** One request on its way: what it asks, and what answers it. */
type Task = {
  request: Wishes;
  query: ParsedQuery;
  schema: SchemaCache;
  /** Gives the one row with which every compiled statement answers. */
  run: <Row extends object>(sql: string, params: readonly string[]) => Promise<Row | undefined>;
};

const log = createLogger('cofounder:rest');

const NO_ROWS: Rows = { body: '[]', n: 0 };

export function createLocalPostgrestFetch(options: EndpointOptions) {
  const schema = options.schema ?? new SchemaCache(options.db);

  return async (input: RequestInfo | URL, init?: RequestInit): Promise<Response> => {
    try {
      const request = await readRequest(input, init);
      return await answer(request, schema, options);
    } catch (error) {
      const response = errorResponse(error);
      // Most callers go on without the rows, and nobody else would tell that the database failed.
      if (response.status >= 500) log.error('the database failed', error);
      return response;
    }
  };
}

async function answer(
  request: RestRequest,
  schema: SchemaCache,
  { db, onQuery, cloudOnly, forbidden }: EndpointOptions,
): Promise<Response> {
  const { method, path } = request;
  const route = /\/rest\/v1\/(rpc\/)?([^/]+)\/?$/.exec(path);
  if (!route) return refusal(404, 'PGRST125', `Invalid path ${path}`);
  const isCall = route[1] !== undefined;
  const name = assertIdent(decodeURIComponent(route[2] ?? ''), isCall ? 'function' : 'table');
  const body: unknown = request.body ? JSON.parse(request.body) : null;
  const isCallByQuery = isCall && (method === 'GET' || method === 'HEAD');
  const query = parseQuery(isCallByQuery ? onlyShape(request.query) : request.query);
  log.debug(`${method} ${isCall ? 'function' : 'table'} ${name}`, {
    embeds: embedsOf(query.select),
  });

  if (isCall && forbidden?.has(name)) {
    return refusal(403, '42501', `permission denied for function ${name}`);
  }
  if ((isCall ? cloudOnly?.rpcs : cloudOnly?.tables)?.has(name)) {
    return cloudOnlyResponse(isCall, request);
  }
  const run: Task['run'] = async (sql, params) => {
    const start = performance.now();
    const { rows } = await db.query(sql, params);
    onQuery?.({ method, path, sql, ms: performance.now() - start });
    return rows[0] as never;
  };
  const task: Task = { request, query, schema, run };
  if (isCall) {
    const values = isCallByQuery ? callArguments(request.query) : ((body ?? {}) as Fields);
    return call(name, values, task);
  }
  if (method === 'GET' || method === 'HEAD') return read(name, task);
  return write(name, body, task);
}

async function read(table: string, task: Task): Promise<Response> {
  const { request, query, schema, run } = task;
  const { sql, countSql, params } = await compileRead(table, query, schema);
  const rows = (await run<Rows>(sql, params)) ?? NO_ROWS;
  const total = request.wantsCount ? await count(countSql, params, run) : null;
  const range = contentRange(query, Number(rows.n), total);
  if (request.method === 'HEAD') return reply(200, range);
  return rowsReply(200, range, rows, request);
}

async function call(name: string, values: Fields, task: Task): Promise<Response> {
  const { request, query, schema, run } = task;
  const { sql, countSql, params, returnsRows } = await compileRpc(name, values, query, schema);
  const result = await run<{ body: string | null; n: number }>(sql, params);
  const body = result?.body ?? 'null';
  const total = request.wantsCount && countSql ? await count(countSql, params, run) : null;
  const n = returnsRows ? Number(result?.n) : 1;
  if (request.method === 'HEAD' || request.returns === 'minimal') {
    return reply(204, contentRange(query, 0, total));
  }
  const range = contentRange(query, n, total);
  if (returnsRows) return rowsReply(200, range, { body, n }, request);
  if (!request.isSingle || !body.startsWith('[')) return reply(200, range, body);
  const list: unknown[] = JSON.parse(body);
  if (list.length !== 1) return notSingle(list.length);
  return reply(200, range, JSON.stringify(list[0]));
}

const RESOLUTIONS = new Map<string, Resolution>([
  ['merge-duplicates', 'merge'],
  ['ignore-duplicates', 'ignore'],
]);

async function write(table: string, body: unknown, task: Task): Promise<Response> {
  const { request, query, schema, run } = task;
  const compile = {
    POST: () => {
      const records = (Array.isArray(body) ? body : [body ?? {}]) as Fields[];
      const resolution = RESOLUTIONS.get(request.resolution ?? '') ?? null;
      return compileInsert(table, records, query, schema, resolution);
    },
    PATCH: () => compileUpdate(table, (body ?? {}) as Fields, query, schema),
    DELETE: () => compileDelete(table, query, schema),
  }[request.method];
  if (!compile) return refusal(405, 'PGRST117', `Unsupported method ${request.method}`);

  const statement = await compile();
  const rows = (statement && (await run<Rows>(statement.sql, statement.params))) ?? NO_ROWS;
  const n = Number(rows.n);
  const range = contentRange({ offset: null }, n, request.wantsCount ? n : null);
  const isInsert = request.method === 'POST';
  if (request.returns !== 'representation') return reply(isInsert ? 201 : 204, range);
  return rowsReply(isInsert ? 201 : 200, range, rows, request);
}

async function count(sql: string, params: readonly string[], run: Task['run']): Promise<number> {
  return Number((await run<{ n: number }>(sql, params))?.n ?? 0);
}

async function readRequest(input: RequestInfo | URL, init?: RequestInit): Promise<RestRequest> {
  const given = input instanceof Request ? new Request(input, init) : null;
  const url = new URL(given?.url ?? String(input));
  const headers = given?.headers ?? new Headers(init?.headers);
  const method = (given?.method ?? init?.method ?? 'GET').toUpperCase();
  const hasBody = method !== 'GET' && method !== 'HEAD';
  const preferences = new Map(
    (headers.get('prefer') ?? '').split(',').map((entry) => {
      const [name = '', value = ''] = entry.split('=');
      return [name.trim().toLowerCase(), value.trim()];
    }),
  );
  return {
    method,
    path: url.pathname,
    query: url.searchParams,
    isSingle: headers.get('accept')?.includes('application/vnd.pgrst.object+json') ?? false,
    wantsCount: preferences.has('count'),
    returns: preferences.get('return'),
    resolution: preferences.get('resolution'),
    body: hasBody ? await (given ?? new Response(init?.body)).text() : '',
  };
}

const SHAPE_KEYS = ['select', 'order', 'limit', 'offset'];

/** A function called by its address takes every other key as an argument. */
function onlyShape(query: URLSearchParams): URLSearchParams {
  return new URLSearchParams([...query].filter(([key]) => SHAPE_KEYS.includes(key)));
}

function callArguments(query: URLSearchParams): Fields {
  return Object.fromEntries([...query].filter(([key]) => !SHAPE_KEYS.includes(key)));
}

function embedsOf(items: readonly SelectItem[]): string[] {
  return items.flatMap((item) =>
    item.kind === 'embed' ? [item.relation, ...embedsOf(item.items)] : [],
  );
}

/** Such as `0-9/240`: which rows these are, and how many there are when somebody asked. */
function contentRange(
  { offset }: Pick<ParsedQuery, 'offset'>,
  rows: number,
  total: number | null,
): string {
  const first = offset ?? 0;
  return `${rows > 0 ? `${first}-${first + rows - 1}` : '*'}/${total ?? '*'}`;
}

function reply(status: number, range: string | null, body?: string): Response {
  const headers: Record<string, string> = {};
  if (range !== null) headers['Content-Range'] = range;
  if (body !== undefined) headers['Content-Type'] = 'application/json';
  return new Response(body ?? null, { status, headers });
}

function rowsReply(status: number, range: string, rows: Rows, request: Wishes): Response {
  if (!request.isSingle) return reply(status, range, rows.body);
  const n = Number(rows.n);
  return n === 1 ? reply(status, range, rows.body.trim().slice(1, -1)) : notSingle(n);
}

/** Clients take details with "0 rows" for an empty result, so "10 rows" must not stand there. */
function notSingle(n: number): Response {
  const details = n === 0 ? 'The result has 0 rows.' : `The result has several rows (${n}).`;
  return refusal(
    406,
    'PGRST116',
    'One row was asked for, and the result has another count',
    details,
  );
}

function refusal(
  status: number,
  code: string,
  message: string,
  details: string | null = null,
  hint: string | null = null,
): Response {
  return reply(status, null, JSON.stringify({ code, message, details, hint }));
}

const STATUS_OF_CODE = new Map([
  ['23505', 409],
  ['23503', 409],
  ['42P01', 404],
  ['PGRST202', 404],
  ['PGRST205', 404],
  ['PGRST116', 406],
]);

export function errorResponse(error: unknown): Response {
  const given = (typeof error === 'object' && error !== null ? error : {}) as Fields;
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  const code = text(given.code) ?? 'PGRST000';
  const status = STATUS_OF_CODE.get(code) ?? (/^(PGRST|22|23|42)/.test(code) ? 400 : 500);
  return refusal(status, code, errorMessage(error), text(given.detail), text(given.hint));
}

export function cloudOnlyResponse(isCall: boolean, request: Wishes): Response {
  const range = contentRange({ offset: null }, 0, request.wantsCount ? 0 : null);
  const { method, returns } = request;
  if (isCall) {
    const isSilent = method === 'HEAD' || returns === 'minimal';
    return isSilent ? reply(204, range) : reply(200, range, 'null');
  }
  if (method === 'HEAD') return reply(200, range);
  const status = method === 'POST' ? 201 : 200;
  if (method === 'GET' || returns === 'representation') {
    return rowsReply(method === 'GET' ? 200 : status, range, NO_ROWS, request);
  }
  return reply(method === 'POST' ? 201 : 204, range);
}
