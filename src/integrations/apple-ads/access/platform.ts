/** Requests to the Apple Ads Platform API, each in the name of one ad account. */

import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import type { ServiceFailureKind } from '#common/service-error.ts';
import { HOUR_MS } from '#common/times.ts';
import {
  asksForTooMuch,
  type Patience,
  type RequestFailure,
  requestJson,
  usualPatience,
} from '#node/request.ts';
import { AppleSearchAdsError, parsePlatformError } from './error.ts';
import {
  type AppleAdsCredentials,
  forgetAccessToken,
  getAppleSearchAdsAccessToken,
} from './token.ts';

type PlatformRequest = {
  method?: string;
  body?: unknown;
  adAccountId?: string | undefined;
  /** A POST that only asks. */
  isRead?: boolean;
};

export type AppleAdsAdAccount = {
  id: string;
  name?: string;
  /** The organisation above the account. */
  orgId?: string;
  roles?: string[];
};

const REQUEST_TIMEOUT_MS = 45_000;
const MAX_RATE_LIMIT_RETRIES = 4;
const MAX_BACKOFF_SECONDS = 60;
const AD_ACCOUNT_TTL_MS = HOUR_MS;

const FINAL_FAILURES: ReadonlySet<ServiceFailureKind> = new Set([
  'auth',
  'forbidden',
  'clock',
  'timeout',
  'unreachable',
  'intercepted',
]);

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

function platformRequest(
  token: string,
  path: string,
  { method, body, adAccountId, isRead }: PlatformRequest,
): Promise<LooseRecord> {
  return requestJson('apple-ads', path.startsWith('/') ? path : `/${path}`, {
    ...(method && { method }),
    ...(isRead && { isRead }),
    headers: {
      Authorization: `Bearer ${token}`,
      'Content-Type': 'application/json',
      ...(adAccountId && { 'X-AP-Context': `adAccountId=${adAccountId}` }),
    },
    body,
    timeoutMs: REQUEST_TIMEOUT_MS,
    patience,
    toError,
  });
}

const patience: Patience = (failure, attempt) => {
  if (failure.kind !== 'rate_limit') return usualPatience(failure, attempt);
  if (attempt > MAX_RATE_LIMIT_RETRIES || asksForTooMuch(failure)) return null;
  return retryAfterSeconds(failure, attempt - 1) * 1000;
};

/** What the service asks for, doubled with every attempt, of which the first is 0. */
export function retryAfterSeconds(
  { retryAfterMs }: Pick<RequestFailure, 'retryAfterMs'>,
  attempt: number,
): number {
  const base = retryAfterMs === null ? 2 ** attempt : retryAfterMs / 1000;
  return Math.min(Math.max(base, 1) * 2 ** attempt, MAX_BACKOFF_SECONDS);
}

function toError(failure: RequestFailure): AppleSearchAdsError {
  const { kind, status, body, text, message, isOutcomeUnknown } = failure;
  if (kind === 'timeout') {
    const timedOut = isOutcomeUnknown ? message : 'Apple Ads Platform API request timed out';
    return new AppleSearchAdsError(504, 'ASA_TIMEOUT', timedOut, failure);
  }
  if (kind === 'intercepted' || kind === 'unreadable') {
    return new AppleSearchAdsError(502, 'ASA_INVALID_RESPONSE', message, failure);
  }
  if (status === null) return new AppleSearchAdsError(500, 'ASA_REQUEST_FAILED', message, failure);
  return parsePlatformError(body, text, status, failure);
}

/** The rows of an answer, wherever it keeps them. An answer without them isn't one without rows. */
export function unwrapRows(answer: LooseRecord): LooseRecord[] {
  const { result } = answer;
  const lists = [result, asRecord(result)?.rows, asRecord(result)?.result];
  const rows = lists.find(Array.isArray);
  const saysNone = asRecord(answer.pagination)?.totalCount === 0;
  if (!rows && !saysNone) {
    throw new AppleSearchAdsError(
      502,
      'ASA_INCOMPLETE_RESPONSE',
      'Apple Ads answered without the rows that were asked for. Try again later.',
      { kind: 'unreadable' },
    );
  }
  return asArray(rows)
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
    // What the next request would meet too is said at once.
    const isFinal = error instanceof AppleSearchAdsError && FINAL_FAILURES.has(error.kind);
    if (isFinal) throw error;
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
