/**
 * The one way to ask an outside service. Reads that meet a passing trouble are repeated, nothing waits
 * or grows without end, and every failure is a `ServiceError` that says what kind it is.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { gunzipSync } from 'node:zlib';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import {
  kindOfStatus,
  OUTCOME_UNKNOWN,
  ServiceError,
  type ServiceFailureKind,
} from '#common/service-error.ts';
import { type ServiceName, serviceAddress, serviceName } from './service-addresses.ts';

/** A service of the list, or one whose address the user or another service gave. */
export type Service = ServiceName | { name: string; address: string };

type QueryValue = string | number | boolean | null | undefined;

/** Empty values are left out; a list gives one parameter an item. */
export type RequestQuery = Readonly<Record<string, QueryValue | readonly QueryValue[]>>;

type RequestHeaders = Readonly<Record<string, string>>;

export type RequestFailure = {
  /** As sentences name it. */
  service: string;
  kind: ServiceFailureKind;
  /** Null when no answer came. */
  status: number | null;
  /** How long the service asks to wait. */
  retryAfterMs: number | null;
  /** The answer, and the record that it holds; empty and null when there is none. */
  text: string;
  body: LooseRecord | null;
  /** It was to change something, and may have done so. */
  isOutcomeUnknown: boolean;
  /** A sentence for the user. */
  message: string;
  cause?: unknown;
};

/** Milliseconds until the next attempt, of which the first is 1; null gives up. */
export type Patience = (failure: RequestFailure, attempt: number) => number | null;

export type RequestOptions = {
  method?: string;
  query?: RequestQuery;
  /** A function is asked before every attempt, and may fail in its own way. */
  headers?: RequestHeaders | (() => RequestHeaders | Promise<RequestHeaders>);
  /** Sent as JSON, but for forms and bytes. */
  body?: unknown;
  /** For one attempt, up to the end of its answer. */
  timeoutMs?: number;
  /** Of the answer as it is unpacked. */
  maxBytes?: number;
  /** Changes nothing at the service, so that it may be repeated. Every GET is one. */
  isRead?: boolean;
  /** Signed with this machine's time: a refusal may mean that the clock is wrong. */
  isTimed?: boolean;
  patience?: Patience;
  /** Hears every answer's headers, which may tell how many more requests the service takes. */
  onHeaders?: (headers: Headers) => void;
  /** What a service's own code means where the status doesn't say it; null leaves it to the status. */
  kindOf?: (answer: LooseRecord) => ServiceFailureKind | null;
  /** Ends the request with the signal's own reason. */
  signal?: AbortSignal | undefined;
  toError?: (failure: RequestFailure) => Error;
};

type FileReply = { bytes: Buffer; headers: Headers };

const TIMEOUT_MS = 20_000;

/** Far above every real answer, and far below what would bring the process down. */
const MAX_JSON_BYTES = 128 * 2 ** 20;
export const MAX_FILE_BYTES = 256 * 2 ** 20;

const ATTEMPTS = 3;
const FIRST_PAUSE_MS = 500;
const FIRST_RATE_LIMIT_PAUSE_MS = 2000;

/** Nobody waits longer than this for one answer: a service that asks for more gets no second try. */
const LONGEST_PAUSE_MS = 30_000;

export const asksForTooMuch = ({ retryAfterMs }: Pick<RequestFailure, 'retryAfterMs'>): boolean =>
  (retryAfterMs ?? 0) > LONGEST_PAUSE_MS;

/** Signed requests are good for some minutes. */
const MAX_CLOCK_ERROR_MS = 4 * 60_000;

/** The record or list that the service answers; an empty record for an empty answer. */
export async function requestJson<Answer = LooseRecord>(
  service: Service,
  path: string,
  options: RequestOptions = {},
): Promise<Answer> {
  const { headers, ...others } = options;
  const withAccept = async () => ({
    Accept: 'application/json',
    ...(typeof headers === 'function' ? await headers() : headers),
  });
  const exchange = { maxBytes: MAX_JSON_BYTES, ...others, headers: withAccept };
  return (await repeated(service, path, exchange, readJson)) as Answer;
}

export function requestBytes(
  service: Service,
  path: string,
  /** `isPage` where a web page is what is asked for. */
  options: RequestOptions & { isPage?: boolean } = {},
): Promise<FileReply> {
  const exchange = { maxBytes: MAX_FILE_BYTES, ...options };
  return repeated(service, path, exchange, (bytes, { headers }) =>
    options.isPage || !isWebPage(bytes, headers) ? { bytes, headers } : null,
  );
}

/** In the place of a file it comes from a network that wants its user to sign in. */
const isWebPage = (bytes: Buffer, headers: Headers): boolean =>
  /^text\/html\b/i.test(headers.get('content-type') ?? '') ||
  /^\s*<(?:!doctype html|html)\b/i.test(bytes.subarray(0, 200).toString('latin1'));

/** What passes by itself is worth two further tries, sooner or later as the service asks. */
export function usualPatience({ kind, retryAfterMs }: RequestFailure, attempt: number) {
  if (attempt >= ATTEMPTS || asksForTooMuch({ retryAfterMs })) return null;
  const first = kind === 'rate_limit' ? FIRST_RATE_LIMIT_PAUSE_MS : FIRST_PAUSE_MS;
  return retryAfterMs ?? first * 2 ** (attempt - 1);
}

/**
 * For what changes nothing there, and yet can't simply be asked again: it costs money, or a code that is
 * good for one time.
 */
export const askedOnce = {
  isRead: true,
  patience: (failure, attempt) =>
    failure.kind === 'rate_limit' ? usualPatience(failure, attempt) : null,
} as const satisfies RequestOptions;

/** A file as it was before gzip. Some services never compress it, and some networks unpack it on its way. */
export function gunzipped(file: Buffer): Buffer {
  if (file[0] !== 0x1f || file[1] !== 0x8b) return file;
  try {
    return gunzipSync(file, { maxOutputLength: MAX_FILE_BYTES });
  } catch (error) {
    throw new Error('A downloaded file is damaged or far too large.', { cause: error });
  }
}

type Read<Result> = (bytes: Buffer, response: Response) => Result | null;

type Exchange = RequestOptions & { maxBytes: number };

type Outcome<Result> = { result: Result } | { failure: RequestFailure };

async function repeated<Result>(
  service: Service,
  path: string,
  exchange: Exchange,
  read: Read<Result>,
): Promise<Result> {
  const { signal, patience = usualPatience, toError = serviceErrorOf } = exchange;
  for (let attempt = 1; ; attempt += 1) {
    signal?.throwIfAborted();
    const outcome = await attemptOnce(service, path, exchange, read);
    if ('result' in outcome) return outcome.result;
    signal?.throwIfAborted();
    const { failure } = outcome;
    const pause = mayBeRepeated(failure, isReading(exchange)) ? patience(failure, attempt) : null;
    if (pause === null) throw toError(failure);
    // Ended by the signal, which is looked at next.
    await wait(pause, undefined, signal && { signal }).catch(() => undefined);
  }
}

/** A write that got no clear answer may have been carried out; only 429 says that it wasn't. */
function mayBeRepeated({ kind }: RequestFailure, isRead: boolean): boolean {
  return kind === 'rate_limit' || (isRead && (kind === 'unavailable' || kind === 'unreachable'));
}

const isReading = ({ method = 'GET', isRead = method === 'GET' }: RequestOptions) => isRead;

async function attemptOnce<Result>(
  service: Service,
  path: string,
  exchange: Exchange,
  read: Read<Result>,
): Promise<Outcome<Result>> {
  const { method = 'GET', query, headers, body, timeoutMs = TIMEOUT_MS, signal } = exchange;
  const name = typeof service === 'string' ? serviceName(service) : service.name;
  const address = addressOf(service, path, query);
  const isReady = isSentAsItIs(body);
  const sent = {
    ...(body !== undefined && !isReady && { 'Content-Type': 'application/json' }),
    ...(typeof headers === 'function' ? await headers() : headers),
  };
  const isRead = isReading(exchange);
  const fail = (kind: ServiceFailureKind, found: Partial<RequestFailure> = {}) => ({
    failure: failureOf(name, kind, isRead, found),
  });

  const timeout = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetch(address, {
      method,
      headers: sent,
      body: body === undefined ? null : isReady ? body : JSON.stringify(body),
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    });
    const { status } = response;
    exchange.onHeaders?.(response.headers);
    const bytes = await readBytes(response, exchange.maxBytes);
    if (!bytes) return fail('unreadable', { status });
    const head = { status, retryAfterMs: retryAfterMs(response.headers) };
    if (!response.ok) {
      const { kind, ...told } = refusalIn(response, bytes.toString(), exchange);
      return fail(kind, { ...head, ...told });
    }
    const result = read(bytes, response);
    if (result === null) return fail('intercepted', { status, text: bytes.toString() });
    const kind = exchange.kindOf?.(fieldsOf(result));
    return kind ? fail(kind, { ...head, body: fieldsOf(result) }) : { result };
  } catch (error) {
    if (timeout.aborted) return fail('timeout', { cause: error });
    return fail(kindOfLostConnection(error), { cause: error });
  }
}

function refusalIn(response: Response, text: string, { kindOf, isTimed }: Exchange) {
  const { status } = response;
  const body = parseRecord(text);
  const isClockWrong = isTimed && [400, 401, 403].includes(status) && isOff(response);
  const kind = isClockWrong ? 'clock' : ((body && kindOf?.(body)) ?? kindOfStatus(status));
  return { kind, text, body };
}

function failureOf(
  service: string,
  kind: ServiceFailureKind,
  isRead: boolean,
  found: Partial<RequestFailure>,
): RequestFailure {
  const empty = { status: null, retryAfterMs: null, text: '', body: null };
  const isOutcomeUnknown = !isRead && mayHaveArrived(kind, found);
  const message = isOutcomeUnknown
    ? `${OUTCOME_UNKNOWN} Look at ${service} before you try again.`
    : SENTENCES[kind](service);
  return { service, kind, ...empty, ...found, isOutcomeUnknown, message };
}

/** The failure of a change that was asked for in another way, at an address of the owner's. */
export function lostChange(service: string, cause: unknown): ServiceError {
  const isLate = cause instanceof Error && cause.name === 'TimeoutError';
  const kind = isLate ? 'timeout' : kindOfLostConnection(cause);
  return serviceErrorOf(failureOf(service, kind, false, { cause }));
}

const isSentAsItIs = (
  body: unknown,
): body is URLSearchParams | FormData | Uint8Array<ArrayBuffer> =>
  body instanceof URLSearchParams || body instanceof FormData || body instanceof Uint8Array;

function addressOf(service: Service, path: string, query: RequestQuery = {}): URL {
  const base = typeof service === 'string' ? serviceAddress(service) : service.address;
  const address = new URL(base + path);
  const isGiven = (value: unknown) => value !== null && value !== undefined && value !== '';
  for (const [name, value] of Object.entries(query)) {
    const values = [value].flat().filter(isGiven);
    if (values.length > 0) address.searchParams.delete(name);
    for (const one of values) address.searchParams.append(name, String(one));
  }
  return address;
}

/** Null when there is more than `maxBytes`; the rest is never read. */
async function readBytes(response: Response, maxBytes: number): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}

/** Null for what can't come from a service that speaks JSON. */
function readJson(bytes: Buffer): object | null {
  if (bytes.length === 0) return {};
  try {
    const answer: unknown = JSON.parse(bytes.toString());
    return typeof answer === 'object' ? answer : null;
  } catch {
    return null;
  }
}

/** The header holds seconds or a date. */
function retryAfterMs(headers: Headers): number | null {
  const value = (headers.get('retry-after') ?? headers.get('ratelimit-reset'))?.trim();
  if (!value) return null;
  const ms = Number.isNaN(Number(value)) ? Date.parse(value) - Date.now() : Number(value) * 1000;
  return Number.isNaN(ms) ? null : Math.max(ms, 0);
}

function isOff({ headers }: Response): boolean {
  return Math.abs(Date.parse(headers.get('date') ?? '') - Date.now()) > MAX_CLOCK_ERROR_MS;
}

/** A network that wants its user to sign in answers for every host, with a certificate of its own. */
function kindOfLostConnection(error: unknown): ServiceFailureKind {
  const cause = error instanceof Error ? (error.cause as NodeJS.ErrnoException | undefined) : null;
  const code = cause?.code ?? '';
  if (code === 'CERT_NOT_YET_VALID' || code === 'CERT_HAS_EXPIRED') return 'clock';
  return /CERT|UNABLE_TO_/.test(code) ? 'intercepted' : 'unreachable';
}

/** After these a service may have carried out what it was asked for. */
const UNCLEAR: ReadonlySet<ServiceFailureKind> = new Set([
  'timeout',
  'unreachable',
  'unavailable',
  'unreadable',
]);

const NEVER_CONNECTED =
  /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|UND_ERR_CONNECT.*)$/;

function mayHaveArrived(kind: ServiceFailureKind, found: Partial<RequestFailure>): boolean {
  // A page in the place of an answer may come from the service's own front.
  const isStrange = kind === 'intercepted' && found.status === 200;
  return isStrange || (UNCLEAR.has(kind) && !neverConnected(found.cause));
}

/** The network's own error lies some causes deep, with one for each address that was tried. */
function neverConnected(error: unknown): boolean {
  if (error instanceof AggregateError) return error.errors.every(neverConnected);
  if (!(error instanceof Error)) return false;
  const { code, syscall } = error as NodeJS.ErrnoException;
  return syscall === 'connect' || NEVER_CONNECTED.test(String(code)) || neverConnected(error.cause);
}

const SENTENCES: Readonly<Record<ServiceFailureKind, (service: string) => string>> = {
  unreachable: (service) => `${service} could not be reached. Check your internet connection.`,
  timeout: (service) => `${service} did not answer in time. Try again later.`,
  unavailable: (service) => `${service} has a problem of its own. Try again later.`,
  rate_limit: (service) => `${service} got too many requests. Try again in a few minutes.`,
  intercepted: (service) =>
    `Something else answered in the place of ${service}. Check your connection: a network may want you to sign in first.`,
  clock: (service) =>
    `The clock of this computer seems to be wrong, so ${service} refuses it. Set the time, then try again.`,
  auth: (service) => `${service} did not accept the key. Check it in Settings.`,
  forbidden: (service) => `The key may not do this at ${service}. Check its permissions.`,
  not_found: (service) => `${service} does not have what was asked for.`,
  rejected: (service) => `${service} refused the request.`,
  unreadable: (service) => `${service} gave an answer that can't be read.`,
};

function serviceErrorOf(failure: RequestFailure): ServiceError {
  const { service, status, kind, message } = failure;
  return new ServiceError(service, status, kind.toUpperCase(), message, failure);
}
