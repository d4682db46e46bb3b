/** Reading RevenueCat for the local sync: patient when asked to wait, and stopped at once. */

import { setTimeout as wait } from 'node:timers/promises';
import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { serviceAddress } from '#node/service-addresses.ts';

const RC_REQUEST_TIMEOUT_MS = 30_000;

/** A sync makes more requests than RevenueCat allows in a minute; it then says how long to wait. */
const MAX_WAITS = 5;
const LONGEST_WAIT_SECONDS = 90;

export type RevenueCatParams = Record<string, string | number | null | undefined>;

export async function rcFetch(
  apiKey: string,
  path: string,
  params: RevenueCatParams = {},
  signal?: AbortSignal,
): Promise<LooseRecord> {
  const address = addressOf(path);
  for (const [name, value] of Object.entries(params)) {
    if (value !== undefined && value !== null && value !== '') {
      address.searchParams.set(name, String(value));
    }
  }
  for (let waits = 0; ; waits += 1) {
    const { response, body } = await request(apiKey, address, signal);
    if (response.ok && body) return body;
    if (response.ok) {
      throw new Error(
        'Something else answered in the place of RevenueCat. Check your connection and try again.',
      );
    }
    const seconds = Number(response.headers.get('retry-after') ?? Number.NaN);
    const isWaitNamed = response.status === 429 && seconds >= 0 && seconds <= LONGEST_WAIT_SECONDS;
    if (!isWaitNamed || waits === MAX_WAITS) {
      throw new Error(
        typeof body?.message === 'string' && body.message
          ? body.message
          : `RevenueCat API error (${response.status})`,
      );
    }
    await wait(seconds * 1000, undefined, { ...(signal && { signal }) }).catch(() => undefined);
    signal?.throwIfAborted();
  }
}

/** The key goes to RevenueCat alone, wherever an answer says that its next page lies. */
function addressOf(path: string): URL {
  const base = serviceAddress('revenuecat');
  const isWhole = /^https?:\/\//i.test(path);
  const address = new URL(isWhole ? path : `${base}${path.startsWith('/v2/') ? '' : '/v2'}${path}`);
  if (address.origin !== new URL(base).origin) {
    throw new Error('RevenueCat named a page outside its own API.');
  }
  return address;
}

async function request(
  apiKey: string,
  address: URL,
  signal?: AbortSignal,
): Promise<{ response: Response; body: LooseRecord | null }> {
  signal?.throwIfAborted();
  const timeout = AbortSignal.timeout(RC_REQUEST_TIMEOUT_MS);
  try {
    const response = await fetch(address, {
      headers: { Authorization: `Bearer ${apiKey}`, Accept: 'application/json' },
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    });
    const text = await response.text();
    signal?.throwIfAborted();
    return { response, body: parseRecord(text) };
  } catch (error) {
    signal?.throwIfAborted();
    throw new Error(
      timeout.aborted
        ? 'RevenueCat did not answer in time.'
        : 'RevenueCat could not be reached. Check your internet connection.',
      { cause: error },
    );
  }
}

/** The items of a list, each id once, with the number of pages read. */
export async function readPages(
  apiKey: string,
  path: string,
  options: { params?: RevenueCatParams; maxPages?: number; signal?: AbortSignal | undefined } = {},
): Promise<{ items: LooseRecord[]; pages: number }> {
  const { params, maxPages = 10, signal } = options;
  const items = new Map<unknown, LooseRecord>();
  const asked = new Set<string>();
  let body = await rcFetch(apiKey, path, params, signal);
  let pages = 1;
  while (true) {
    for (const item of asArray(body.items)) {
      const record = asRecord(item);
      if (record) items.set(record.id ?? record, record);
    }
    const next = body.next_page;
    // A page that names itself as the next one would go on for ever.
    if (typeof next !== 'string' || !next || asked.has(next) || pages >= maxPages) break;
    asked.add(next);
    body = await rcFetch(apiKey, next, {}, signal);
    pages += 1;
  }
  return { items: [...items.values()], pages };
}
