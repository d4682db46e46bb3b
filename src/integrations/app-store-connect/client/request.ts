/** JSON:API requests to App Store Connect: signed, timed, and repeated when that can't do harm. */

import { setTimeout as wait } from 'node:timers/promises';
import { serviceAddress } from '#node/service-addresses.ts';
import { AppStoreConnectError } from './error.ts';
import { type AscCredentials, getJwtToken } from './token.ts';

export type AscResource = {
  id: string;
  type: string;
  attributes?: Record<string, unknown>;
  relationships?: Record<string, { data?: AscReference | AscReference[] | null }>;
};

export type AscReference = { id: string; type: string };

export type AscDocument<Data = unknown> = {
  data?: Data;
  included?: AscResource[];
  links?: { next?: string };
  errors?: unknown;
};

export type AscQuery = Record<string, string | number | boolean | null | undefined>;

export type AscRequest = { method?: string; query?: AscQuery; body?: Record<string, unknown> };

const REQUEST_TIMEOUT_MS = 20_000;
const ASC_READ_ATTEMPTS = 3;
const RETRY_BASE_MS = 500;

/** Nobody waits longer than this for one answer: a service that asks for more gets no second try. */
const MAX_RETRY_WAIT_MS = 30_000;

/** The address of a path: `/v2/…` as it stands, everything else below version 1. */
export function ascUrl(path: string, query: AscQuery = {}): URL {
  const base = serviceAddress('app-store-connect');
  const url = new URL(path.startsWith('/v2/') ? `${base}${path}` : `${base}/v1${path}`);
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined && value !== null && value !== '') {
      url.searchParams.set(name, String(value));
    }
  }
  return url;
}

export async function ascFetch<Data = unknown>(
  credentials: AscCredentials,
  path: string,
  { method = 'GET', query, body }: AscRequest = {},
): Promise<AscDocument<Data>> {
  const url = ascUrl(path, query);
  const attempts = method === 'GET' ? ASC_READ_ATTEMPTS : 1;
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await ascFetchOnce<Data>(credentials, url, method, body);
    } catch (error) {
      if (attempt === attempts || !isRetryableAscError(error)) throw error;
      await wait(ascRetryDelayMs(attempt, error));
    }
  }
}

/** For resources that this client has no function for. */
export { ascFetch as ascRawFetch };

async function ascFetchOnce<Data>(
  credentials: AscCredentials,
  url: URL,
  method: string,
  body?: Record<string, unknown>,
): Promise<AscDocument<Data>> {
  try {
    const response = await fetch(url, {
      method,
      headers: {
        Authorization: `Bearer ${getJwtToken(credentials)}`,
        Accept: 'application/json',
        ...(body && { 'Content-Type': 'application/json' }),
      },
      body: body ? JSON.stringify(body) : null,
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    const text = await response.text();
    const document: AscDocument<Data> = text === '' ? {} : JSON.parse(text);
    if (response.ok) return document;
    throw new AppStoreConnectError(
      response.status,
      firstErrorText(document.errors, 'code') ?? 'ASC_API_ERROR',
      describeAscErrors(document.errors) ?? `App Store Connect API error (${response.status})`,
      retryAfterMs(response.headers),
    );
  } catch (error) {
    throw asAscError(error, 'App Store Connect request');
  }
}

/** What went wrong below the level of answers: no answer in time, none at all, or no readable one. */
export function asAscError(
  error: unknown,
  request: string,
  failing: string = request,
): AppStoreConnectError {
  if (error instanceof AppStoreConnectError) return error;
  if (error instanceof Error && (error.name === 'TimeoutError' || error.name === 'AbortError')) {
    return new AppStoreConnectError(504, 'ASC_TIMEOUT', `${request} timed out`);
  }
  return new AppStoreConnectError(500, 'ASC_REQUEST_FAILED', `${failing} failed`);
}

export function isRetryableAscError(error: unknown): error is AppStoreConnectError {
  if (!(error instanceof AppStoreConnectError)) return false;
  const { statusCode, retryAfterMs: asked = 0 } = error;
  const passes = statusCode === 408 || statusCode === 429 || statusCode >= 500;
  return passes && asked <= MAX_RETRY_WAIT_MS;
}

export function ascRetryDelayMs(attempt: number, error: AppStoreConnectError): number {
  return error.retryAfterMs ?? RETRY_BASE_MS * 2 ** (attempt - 1);
}

/** The header holds seconds or a date. */
export function retryAfterMs(headers: Headers): number | undefined {
  const value = headers.get('retry-after')?.trim();
  if (!value) return undefined;
  const ms = /^\d+$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isNaN(ms) ? undefined : Math.max(ms, 0);
}

/** The details of all errors, the associated ones too, each text once. */
export function describeAscErrors(errors: unknown): string | null {
  if (!Array.isArray(errors)) return null;
  const all = errors.flatMap((error) => [
    error,
    ...Object.values(error?.meta?.associatedErrors ?? {}).flat(),
  ]);
  const texts = all.map((error) => textOf(error, 'detail') ?? textOf(error, 'title'));
  return [...new Set(texts.filter((text) => text !== null))].join(' ') || null;
}

export function firstErrorText(errors: unknown, member: 'code' | 'detail'): string | null {
  return Array.isArray(errors) ? textOf(errors[0], member) : null;
}

function textOf(error: unknown, member: string): string | null {
  const value = (error as Record<string, unknown> | null | undefined)?.[member];
  return typeof value === 'string' ? value.trim() || null : null;
}
