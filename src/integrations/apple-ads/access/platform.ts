/** Requests to the Apple Ads Platform API, each in the name of one ad account. */

import { setTimeout as wait } from 'node:timers/promises';
import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { AppleSearchAdsError, parsePlatformError } from './error.ts';
import {
  type AppleAdsCredentials,
  forgetAccessToken,
  getAppleSearchAdsAccessToken,
} from './token.ts';

type PlatformRequest = { method?: string; body?: unknown; adAccountId?: string | undefined };

export type AppleAdsAdAccount = {
  id: string;
  name?: string;
  /** The organisation above the account. */
  orgId?: string;
  roles?: string[];
};

const REQUEST_TIMEOUT_MS = 60_000;
const MAX_RATE_LIMIT_RETRIES = 4;
const MAX_BACKOFF_SECONDS = 60;
const AD_ACCOUNT_TTL_MS = 60 * 60_000;

export async function platformFetch(
  credentials: AppleAdsCredentials,
  path: string,
  options: PlatformRequest & { skipContext?: boolean } = {},
): Promise<LooseRecord> {
  const { skipContext = false, ...request } = options;
  const token = await getAppleSearchAdsAccessToken(credentials);
  const adAccountId = skipContext
    ? undefined
    : await resolveAdAccountId(credentials, request.adAccountId);
  try {
    return await platformRequest(token, path, { ...request, adAccountId });
  } catch (error) {
    const isRefused = error instanceof AppleSearchAdsError && error.statusCode === 401;
    if (isRefused) forgetAccessToken(credentials);
    throw error;
  }
}

async function platformRequest(
  token: string,
  path: string,
  { method = 'GET', body, adAccountId }: PlatformRequest = {},
): Promise<LooseRecord> {
  const url = `${serviceAddress('apple-ads')}${path.startsWith('/') ? '' : '/'}${path}`;
  const headers = {
    Authorization: `Bearer ${token}`,
    Accept: 'application/json',
    'Content-Type': 'application/json',
    ...(adAccountId && { 'X-AP-Context': `adAccountId=${adAccountId}` }),
  };
  for (let attempt = 0; ; attempt += 1) {
    const { response, text } = await send(url, {
      method,
      headers,
      body: body === undefined ? null : JSON.stringify(body),
    });
    if (response.status === 429 && attempt < MAX_RATE_LIMIT_RETRIES) {
      await wait(retryAfterSeconds(response, attempt) * 1000);
      continue;
    }
    const answer = parseRecord(text);
    if (!response.ok) throw parsePlatformError(answer, text, response.status);
    // Some changes are confirmed without a word.
    if (answer || text === '') return answer ?? {};
    throw new AppleSearchAdsError(
      502,
      'ASA_INVALID_RESPONSE',
      'Something else answered in the place of Apple Ads. Check your connection and try again.',
    );
  }
}

async function send(url: string, init: RequestInit): Promise<{ response: Response; text: string }> {
  try {
    const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
    const response = await fetch(url, { ...init, signal });
    return { response, text: await response.text() };
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError') {
      throw new AppleSearchAdsError(504, 'ASA_TIMEOUT', 'Apple Ads Platform API request timed out');
    }
    throw new AppleSearchAdsError(
      500,
      'ASA_REQUEST_FAILED',
      ['Apple Ads Platform API request failed', reasonOf(error)].filter(Boolean).join(': '),
      { cause: error },
    );
  }
}

/** `fetch` itself only says that it failed; its cause says why. */
function reasonOf(error: unknown): string {
  const { message, cause } = error instanceof Error ? error : new Error(String(error));
  return cause instanceof Error && cause.message ? cause.message : message;
}

/** What the service asks for, doubled with every attempt. */
export function retryAfterSeconds(response: Response, attempt: number): number {
  const header = response.headers.get('retry-after') ?? response.headers.get('ratelimit-reset');
  const asked = header?.trim() ? Number(header) : Number.NaN;
  const base = Number.isFinite(asked) && asked >= 0 ? asked : 2 ** attempt;
  return Math.min(Math.max(base, 1) * 2 ** attempt, MAX_BACKOFF_SECONDS);
}

/** The rows of an answer, wherever it keeps them. */
export function unwrapRows(answer: LooseRecord): LooseRecord[] {
  const result = answer.result;
  const lists = [result, asRecord(result)?.rows, asRecord(result)?.result];
  return asArray(lists.find(Array.isArray))
    .map(asRecord)
    .filter((row) => row !== null);
}

const idText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

export function extractAdAccounts(answer: LooseRecord): AppleAdsAdAccount[] {
  const result = asRecord(answer.result);
  return asArray(result ? result.acls : answer.data).flatMap((value) => {
    const element = asRecord(value);
    const account = asRecord(element?.adAccount) ?? element;
    const id = idText(account?.id) || idText(account?.adAccountId);
    if (!element || !account || !id) return [];
    const orgId = idText(account.parentOrgId) || idText(account.orgId);
    return {
      id,
      ...(typeof account.name === 'string' && { name: account.name }),
      ...(orgId && { orgId }),
      ...(Array.isArray(element.roles) && { roles: element.roles.map(String) }),
    };
  });
}

/** What the key may reach, which Apple answers without an account named. */
export function fetchPlatformAcls(credentials: AppleAdsCredentials): Promise<LooseRecord> {
  return platformFetch(credentials, '/v1/acls', { skipContext: true });
}

const chosenAccounts = new Map<string, { id: string; expiresAt: number }>();

/**
 * The ad account that requests act on. Users save either the account's id or that of the organisation
 * above it.
 */
export async function resolveAdAccountId(
  credentials: AppleAdsCredentials,
  explicitId?: string,
): Promise<string> {
  const explicit = explicitId?.trim();
  if (explicit) return explicit;
  const orgId = credentials.orgId.trim();
  const cacheKey = `${credentials.clientId}:${orgId}`;
  const cached = chosenAccounts.get(cacheKey);
  if (cached && cached.expiresAt > Date.now()) return cached.id;

  let accounts: AppleAdsAdAccount[];
  try {
    accounts = extractAdAccounts(await fetchPlatformAcls(credentials));
  } catch (error) {
    const status = error instanceof AppleSearchAdsError ? error.statusCode : 0;
    if (status === 401 || status === 403) throw error;
    return orgId;
  }
  const below = accounts.filter((account) => account.orgId === orgId);
  const match =
    accounts.find((account) => account.id === orgId) ??
    (below.length === 1 ? below[0] : undefined) ??
    (accounts.length === 1 ? accounts[0] : undefined);
  const id = match?.id ?? orgId;
  chosenAccounts.set(cacheKey, { id, expiresAt: Date.now() + AD_ACCOUNT_TTL_MS });
  return id;
}
