/**
 * The one way to read the stores' public side. It keeps to what a store allows, also beside the other
 * processes of this machine, repeats what a store refused for a moment, and leaves one alone that is in
 * trouble.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { CircuitBreaker } from '#common/circuit-breaker.ts';
import { atMost } from '#common/in-turn.ts';
import { isPassingFailure, ServiceError } from '#common/service-error.ts';
import { type RequestFailure, requestBytes } from '#node/request.ts';
import { serviceAddress, serviceName } from '#node/service-addresses.ts';
import { spendTurns, type TurnLimit, takeTurn } from './request-turns.ts';

export class StoreAccessError extends ServiceError {
  constructor(code: 'STORE_UNAVAILABLE' | 'STORE_HTTP_ERROR', failure: StoreFailure) {
    super(failure.service, failure.status, code, failure.message, failure);
  }
}

/** The store has answered, and has no such app there. */
export class NotListedError extends Error {
  constructor() {
    super('the store shows no such app');
  }
}

/** Null when the store has no such app there; raises when it can't be asked. */
export async function unlessNotListed<Found>(reading: Promise<Found>): Promise<Found | null> {
  try {
    return await reading;
  } catch (error) {
    if (error instanceof NotListedError) return null;
    throw error;
  }
}

type StoreFailure = Pick<
  RequestFailure,
  'service' | 'status' | 'kind' | 'message' | 'retryAfterMs' | 'cause'
>;

export type StoreRequest = {
  method?: 'GET' | 'POST';
  headers?: Readonly<Record<string, string>>;
  body?: unknown;
  timeoutMs?: number;
  /**
   * Somebody is looking at the screen: `now` goes before all others, and fails rather than waiting long.
   * `soon` goes before what runs by itself.
   */
  haste?: keyof typeof SHARES | undefined;
};

type StoreAnswer = {
  ok: boolean;
  status: number;
  text: string;
  /** For further questions of the same visit. */
  cookies: string | null;
};

type Place = {
  key: string;
  limit: TurnLimit;
  /** The store answers 403 to whom asks too often. */
  isCounted?: boolean;
};

const TIMEOUT_MS = 15_000;

/** The App Store allows twenty searches a minute; the second more is for clocks that differ. */
const SEARCHES: TurnLimit = { requests: 20, withinMs: 61_000 };
const PAGES: TurnLimit = { requests: 40, withinMs: 1000 };

/** What those who can wait leave to those who can't. */
const SHARES = { now: 1, soon: 0.8, whenever: 0.7 };
const LONGEST_URGENT_WAIT_MS = 5000;
const REQUESTS_AT_ONCE = 8;
const ATTEMPTS = 3;

/** Else the stores answer with other pages, or none. */
const BROWSER_HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.5 Safari/605.1.15',
  'Accept-Language': 'en-US,en;q=0.9',
};

/** Searches are counted apart, so that neither their limit nor their trouble stops anything else. */
function placeOf({ host, href }: URL): Place {
  return href.startsWith(`${serviceAddress('app-store-lookup')}/search?`)
    ? { key: `${host} searches`, limit: SEARCHES, isCounted: true }
    : { key: host, limit: PAGES };
}

const guards = new Map<string, { breaker: CircuitBreaker; inPlace: ReturnType<typeof atMost> }>();
const underWay = new Map<string, Promise<StoreAnswer>>();

/** Fails when no answer can be had; a refusal is an answer. */
export function storeFetch(
  address: string | URL,
  request: StoreRequest = {},
): Promise<StoreAnswer> {
  const url = new URL(address);
  if (request.method === 'POST') return guarded(url, request);
  const key = JSON.stringify([url.href, request.headers, request.haste]);
  return underWay.getOrInsertComputed(key, () =>
    guarded(url, request).finally(() => underWay.delete(key)),
  );
}

export async function storeFetchJson<Answer = unknown>(
  address: string | URL,
  request: StoreRequest = {},
): Promise<Answer> {
  const { ok, status, text } = await storeFetch(address, {
    ...request,
    headers: { Accept: 'application/json', ...request.headers },
  });
  const url = new URL(address);
  if (!ok) {
    const message = `${nameOf(url)} refused the request (${status}).`;
    throw refusal(url, { status, kind: status === 404 ? 'not_found' : 'rejected', message });
  }
  try {
    return JSON.parse(text);
  } catch (cause) {
    const message = `${nameOf(url)} gave an answer that can't be read.`;
    throw refusal(url, { status, kind: 'unreadable', message, cause });
  }
}

function refusal(
  url: URL,
  found: Pick<StoreFailure, 'status' | 'kind' | 'message' | 'cause'>,
): StoreAccessError {
  return new StoreAccessError('STORE_HTTP_ERROR', {
    service: nameOf(url),
    retryAfterMs: null,
    ...found,
  });
}

async function guarded(url: URL, request: StoreRequest): Promise<StoreAnswer> {
  const place = placeOf(url);
  const { breaker, inPlace } = guards.getOrInsertComputed(place.key, (key) => ({
    breaker: new CircuitBreaker(key),
    inPlace: atMost(REQUESTS_AT_ONCE),
  }));
  for (let attempt = 1; ; attempt += 1) {
    await turnOf(url, place, request.haste);
    const answer = await inPlace(() => breaker.execute(() => send(url, request))).catch((error) => {
      throw error instanceof StoreAccessError ? error : blocked(url, error);
    });
    if (answer.status !== 403 || !place.isCounted || attempt === ATTEMPTS) return answer;
    await spendTurns(place.key, place.limit);
  }
}

async function turnOf(
  url: URL,
  { key, limit }: Place,
  haste: keyof typeof SHARES = 'whenever',
): Promise<void> {
  const requests = Math.floor(limit.requests * SHARES[haste]);
  for (;;) {
    const pause = await takeTurn(key, { ...limit, requests });
    if (pause === 0) return;
    if (haste === 'now' && pause > LONGEST_URGENT_WAIT_MS) {
      const seconds = Math.ceil(pause / 1000);
      throw new StoreAccessError('STORE_UNAVAILABLE', {
        service: nameOf(url),
        status: null,
        kind: 'rate_limit',
        message: `${nameOf(url)} answers only so many searches a minute. Try again in ${seconds} seconds.`,
        retryAfterMs: pause,
      });
    }
    await wait(pause);
  }
}

async function send(url: URL, request: StoreRequest): Promise<StoreAnswer> {
  const { method = 'GET', headers, body, timeoutMs = TIMEOUT_MS } = request;
  try {
    const { bytes, headers: told } = await requestBytes(
      { name: nameOf(url), address: url.href },
      '',
      {
        method,
        isRead: true,
        isPage: true,
        headers: { ...BROWSER_HEADERS, ...headers },
        body,
        timeoutMs,
        toError: (failure) => {
          const error = new StoreAccessError('STORE_UNAVAILABLE', failure);
          return isPassingFailure(error) ? error : new RefusedRequest(failure);
        },
      },
    );
    const cookies = told.getSetCookie().map((cookie) => cookie.split(';')[0]);
    return { ok: true, status: 200, text: bytes.toString(), cookies: cookies.join('; ') || null };
  } catch (error) {
    if (error instanceof RefusedRequest) return error.answer;
    throw error;
  }
}

/** The store has answered, though not with what was asked for. */
class RefusedRequest extends Error {
  readonly answer: StoreAnswer;

  constructor({ status, text, message }: RequestFailure) {
    super(message);
    this.answer = { ok: false, status: status ?? 0, text, cookies: null };
  }
}

function blocked(url: URL, cause: unknown): StoreAccessError {
  return new StoreAccessError('STORE_UNAVAILABLE', {
    service: nameOf(url),
    status: null,
    kind: 'unavailable',
    message: `${nameOf(url)} does not answer at the moment. Try again in a minute.`,
    retryAfterMs: null,
    cause,
  });
}

const nameOf = ({ href }: URL) =>
  serviceName(
    href.startsWith(serviceAddress('google-play-store')) ? 'google-play-store' : 'app-store-lookup',
  );
