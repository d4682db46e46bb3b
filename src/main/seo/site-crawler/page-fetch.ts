/** One request to a website that is audited, without following redirects. */

import { setTimeout as wait } from 'node:timers/promises';
import { inTurn } from '#common/in-turn.ts';
import { decodedPage, readPageBytes, unzipped } from '#server/page-bytes.ts';
import { isPrivateHost } from '#server/public-address.ts';
import { safePublicFetch } from '#server/safe-public-fetch.ts';

export type CrawlResponse = {
  status: number;
  headers: Headers;
  /** Until the headers came. */
  ms: number;
  text: () => Promise<string>;
  /** Gives the body up. */
  discard: () => Promise<void>;
};

export type FetchOnce = (url: string) => Promise<CrawlResponse>;

const REQUEST_TIMEOUT_MS = 15_000;
const USER_AGENT = 'Mozilla/5.0 (compatible; OrvantaSiteAudit/1.0; +https://orvanta.com)';
const ACCEPTED = 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.5';

/** The owner may audit a site in the own network; no other site leads anybody there. */
export async function localFetchOnce(startUrl: string): Promise<FetchOnce> {
  const { hostname: ownHost } = new URL(startUrl);
  const isOwnPrivate = await isPrivateHost(ownHost);
  return async (url) => {
    const startedAt = performance.now();
    const response = await orTimedOut(
      safePublicFetch(
        url,
        {
          headers: { 'User-Agent': USER_AGENT, Accept: ACCEPTED },
          redirect: 'manual',
          signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
        },
        { isPrivateAllowed: isOwnPrivate && new URL(url).hostname === ownHost },
      ),
    );
    return {
      status: response.status,
      headers: response.headers,
      ms: Math.round(performance.now() - startedAt),
      text: async () => {
        const bytes = await orTimedOut(readPageBytes(response));
        return decodedPage(await unzipped(bytes), response.headers.get('content-type') ?? '');
      },
      discard: async () => {
        await response.body?.cancel().catch(() => undefined);
      },
    };
  };
}

const NOT_SECURE = 'The server offers no secure connection';

/** Of a server that was never reached, the system names the call that failed. */
const UNREACHED: Readonly<Record<string, string>> = {
  ENOTFOUND: 'The address was not found',
  EAI_AGAIN: 'The address could not be looked up',
  ECONNREFUSED: 'The server refused the connection',
  ECONNRESET: 'The server broke off the connection',
  EPROTO: NOT_SECURE,
};

async function orTimedOut<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError') throw new Error('Timed out');
    // What became of the connection is said by the cause.
    const cause = error instanceof Error && error.cause;
    const code = String(Object(cause).code);
    const reason = code.startsWith('ERR_SSL_') ? NOT_SECURE : UNREACHED[code];
    if (reason) throw new Error(reason, { cause });
    throw cause instanceof Error && cause.message ? cause : error;
  }
}

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;
const MAX_REFUSALS = 6;

/** Between two pages of a site that has refused one. */
const FIRST_GAP_MS = 50;
const LARGEST_GAP_MS = 1000;

/** For a whole site: one that is down for everybody would hold its audit up for hours. */
const PATIENCE_MS = 5 * 60_000;

const isRefusal = ({ status }: CrawlResponse) => status === 429 || status === 503;

/**
 * Servers limit how much one visitor may ask. After the first refusal pages are asked for one at a time,
 * and further apart with each one more; what stays refused fails.
 */
export function withPatience(fetchOnce: FetchOnce): FetchOnce {
  const alone = inTurn();
  let patience = PATIENCE_MS;
  let gap = 0;

  async function untilAccepted(url: string, refusal: CrawlResponse | null): Promise<CrawlResponse> {
    let response = refusal;
    for (let refusals = 0; ; refusals += 1) {
      if (response) {
        await response.discard();
        const asked = Number(response.headers.get('retry-after')) * 1000;
        const pause = asked || Math.min(FIRST_PAUSE_MS * 2 ** refusals, LONGEST_PAUSE_MS);
        if (refusals === MAX_REFUSALS || !(pause <= patience)) {
          throw new Error(`The site refuses more visits (HTTP ${response.status})`);
        }
        patience -= pause;
        await wait(pause);
      }
      await wait(gap);
      response = await fetchOnce(url);
      if (!isRefusal(response)) return response;
      gap = Math.min(gap * 2, LARGEST_GAP_MS);
    }
  }

  return async (url) => {
    if (gap > 0) return alone(() => untilAccepted(url, null));
    const response = await fetchOnce(url);
    if (!isRefusal(response)) return response;
    gap ||= FIRST_GAP_MS;
    return alone(() => untilAccepted(url, response));
  };
}
