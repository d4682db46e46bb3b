/** Fetches addresses that a person, a model or a web page gave, and never reaches a private host. */

import { lookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import type { Agent } from 'undici';
import {
  arePrivateAddressesAllowed,
  assertPublicGatewayUrl,
  isBlockedIp,
} from './public-address.ts';

/** A refused address; the message is for the user. */
export class UnsafeFetchError extends Error {
  override readonly name = 'UnsafeFetchError';
}

type SafeFetchOptions = {
  requireHttps?: boolean;
  /** Host names; any when left out. */
  allowedHosts?: readonly string[];
  /** None for requests with a key. */
  maxRedirects?: number;
  /** Whether private hosts may be reached; where it isn't said, development may. */
  isPrivateAllowed?: boolean;
};

const MAX_REDIRECTS = 3;
const NOT_PUBLIC = 'URL must point to a publicly reachable host.';
const CONTENT_HEADERS = ['encoding', 'language', 'length', 'location', 'type'];

/** A name may answer otherwise than when it was checked, so the connection's own look-up is too. */
const lookupFor =
  (isPrivateAllowed: boolean): LookupFunction =>
  (hostname, options, callback) => {
    lookup(hostname, { ...options, all: true }, (error, addresses) => {
      if (error) return callback(error, []);
      if (!isPrivateAllowed && addresses.some(({ address }) => isBlockedIp(address))) {
        return callback(new UnsafeFetchError(NOT_PUBLIC), []);
      }
      const [first] = addresses;
      return options.all
        ? callback(null, addresses)
        : callback(null, first?.address ?? '', first?.family);
    });
  };

/** One for public hosts alone, one for all. */
const agents = new Map<boolean, Promise<Agent>>();

async function createAgent(isPrivateAllowed: boolean): Promise<Agent> {
  const undici = await import('undici');
  return new undici.Agent({ connect: { lookup: lookupFor(isPrivateAllowed) } });
}

/**
 * The answer of the last hop, whatever its status; with `redirect: 'manual'`, of the first. The time-out is
 * the `signal` of `init`.
 */
export async function safePublicFetch(
  url: string | URL,
  init: RequestInit = {},
  options: SafeFetchOptions = {},
): Promise<Response> {
  const { maxRedirects = MAX_REDIRECTS } = options;
  const isPrivateAllowed = options.isPrivateAllowed ?? arePrivateAddressesAllowed();
  const isFollowed = init.redirect !== 'manual';
  let target = await checked(URL.parse(String(url)), options);
  let request = init;
  for (let redirects = 0; ; redirects += 1) {
    const response = await send(target, request, isPrivateAllowed);
    const location = isFollowed && response.headers.get('location');
    if (response.status < 300 || response.status > 399 || !location) return response;
    await response.body?.cancel();
    if (redirects === maxRedirects) throw new UnsafeFetchError('Too many redirects.');
    const next = await checked(URL.parse(location, target), options);
    request = redirected(request, response.status, next.origin === target.origin);
    target = next;
  }
}

async function checked(
  url: URL | null,
  { requireHttps = false, allowedHosts, isPrivateAllowed }: SafeFetchOptions,
): Promise<URL> {
  if (!url || !['http:', 'https:'].includes(url.protocol)) {
    throw new UnsafeFetchError('Enter a valid http(s) URL.');
  }
  if (requireHttps && url.protocol !== 'https:') {
    throw new UnsafeFetchError('URL must use https://.');
  }
  if (allowedHosts && !allowedHosts.some((host) => host.toLowerCase() === url.hostname)) {
    throw new UnsafeFetchError(`URL host must be one of: ${allowedHosts.join(', ')}`);
  }
  // Whether plain http will do is decided above, so the guard is only asked about the host.
  const { ok } = await assertPublicGatewayUrl(
    url.href.replace(/^http:/, 'https:'),
    isPrivateAllowed,
  );
  if (!ok) throw new UnsafeFetchError(NOT_PUBLIC);
  return url;
}

async function send(url: URL, init: RequestInit, isPrivateAllowed: boolean): Promise<Response> {
  const dispatcher = await agents.getOrInsertComputed(isPrivateAllowed, createAgent);
  const options: RequestInit & { dispatcher: Agent } = { ...init, redirect: 'manual', dispatcher };
  try {
    return await fetch(url, options);
  } catch (error) {
    const cause = error instanceof Error ? error.cause : null;
    throw cause instanceof UnsafeFetchError ? cause : error;
  }
}

function redirected(init: RequestInit, status: number, isSameOrigin: boolean): RequestInit {
  const headers = new Headers(init.headers);
  if (!isSameOrigin) for (const name of ['authorization', 'cookie']) headers.delete(name);
  if (status === 307 || status === 308) return { ...init, headers };
  for (const name of CONTENT_HEADERS) headers.delete(`content-${name}`);
  return { ...init, headers, method: 'GET', body: undefined };
}
