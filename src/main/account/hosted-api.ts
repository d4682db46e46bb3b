/**
 * Calls to the hosted service: those that pages send through the main process, with the user's token,
 * and the main process's own, with the session that the auth client keeps.
 */

import {
  ACTIVE_WORKSPACE_KEY,
  type ApiProxyResult,
  type AuthenticatedRequest,
  type HostedService,
  type HostedServiceRequests,
  type StoreListingRequest,
  sessionStorageKey,
} from '#bridge/hosted-service.ts';
import type { RoutingChange } from '#bridge/sync.ts';
import {
  type KeywordDensity,
  type KeywordTrend,
  keywordRoutes,
  type RankedApps,
} from '#common/api/keywords.ts';
import { requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import { routingRoutes } from '#common/api/store-accounts.ts';
import { type StoreListing, userAppRoutes } from '#common/api/user-apps.ts';
import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { parseStorePlatform, type StorePlatform, storeDevice } from '#common/store-platform.ts';
import { MINUTE_MS } from '#common/times.ts';
import { lostChange } from '#node/request.ts';
import { requestFailure } from '#node/request-failure.ts';
import type { AuthStorage } from './auth-storage.ts';

/** What answers a part of the APIs on this machine. */
export type OwnAnswers = {
  handles: (request: AuthenticatedRequest) => boolean;
  request: (request: AuthenticatedRequest) => Promise<ApiProxyResult>;
};

type HostedApiOptions = {
  hostedService: HostedService;
  authStorage: AuthStorage;
  /** Each is asked in turn; what none of them handles is the hosted service's. */
  ownAnswers?: readonly OwnAnswers[];
};

type Query<Method extends keyof HostedServiceRequests> = Parameters<
  HostedServiceRequests[Method]
>[0];

const ACCEPT_JSON = { Accept: 'application/json' };
const JSON_BODY = { 'Content-Type': 'application/json' };

export type HostedApi = ReturnType<typeof createHostedApi>;

export function createHostedApi({ hostedService, authStorage, ownAnswers = [] }: HostedApiOptions) {
  const activeWorkspace = () => authStorage.authStorageGet(ACTIVE_WORKSPACE_KEY);

  /** Whom a call is made for, and in which workspace: the one in use unless `workspaceId` is given. */
  async function authHeaders(
    accessToken: string,
    extra: Record<string, string> = {},
    workspaceId?: string | null,
  ): Promise<Record<string, string>> {
    const workspace = workspaceId === undefined ? await activeWorkspace() : workspaceId;
    return {
      ...extra,
      Authorization: `Bearer ${accessToken}`,
      ...(workspace && { 'X-Workspace-Id': workspace }),
    };
  }

  async function sessionHeaders() {
    const session = await authStorage.authStorageGet(sessionStorageKey(hostedService));
    const token = parseRecord(session ?? '')?.access_token;
    return typeof token === 'string' && token ? authHeaders(token, ACCEPT_JSON) : ACCEPT_JSON;
  }

  async function callAuthenticatedWebApi(request: AuthenticatedRequest): Promise<ApiProxyResult> {
    const { method, path, body, accessToken, apiBase, workspaceId } = request;
    const base = apiBase === 'api' ? hostedService.coreApi : hostedService.webApi;
    const isRead = method.toUpperCase() === 'GET';
    const hasBody = body !== undefined && !isRead;
    const { response, text } = await send(base + withSlash(path), {
      method,
      headers: await authHeaders(
        accessToken,
        { ...ACCEPT_JSON, ...(hasBody && JSON_BODY) },
        workspaceId,
      ),
      cache: 'no-store',
      body: hasBody ? JSON.stringify(body) : null,
      signal: AbortSignal.timeout(isRead ? resolveWebApiTimeoutMs(path) : LONGEST_CHANGE_MS),
    });
    const data = parseBody(text);
    if (data === undefined) throw new Error(invalidJson(response));
    return { ok: response.ok, status: response.status, data };
  }

  /** Never rejects for the co-founder on this machine: what keeps it from starting is a reply. */
  async function callAuthenticatedApi(request: AuthenticatedRequest): Promise<ApiProxyResult> {
    const own = ownAnswers.find(({ handles }) => handles(request));
    if (!own) return callAuthenticatedWebApi(request);
    try {
      return await own.request(request);
    } catch (error) {
      const message = errorMessage(error) || 'The local co-founder could not start.';
      const data = { error: { code: 'LOCAL_COFOUNDER_UNAVAILABLE', message } };
      return { ok: false, status: 503, data };
    }
  }

  async function fetchWebApi(path: string, timeoutMs = resolveWebApiTimeoutMs(path)) {
    return send(hostedService.webApi + withSlash(path), {
      headers: await sessionHeaders(),
      signal: AbortSignal.timeout(timeoutMs),
    });
  }

  async function fetchWebApiRaw(path: string): Promise<ApiProxyResult> {
    const { response, text } = await fetchWebApi(path);
    const { ok, status } = response;
    if (status === 401) {
      const error = { code: 'AUTH_REQUIRED', message: describeWebApiError(401) };
      return { ok, status, data: { error } };
    }
    const data = parseBody(text) ?? { error: { message: invalidJson(response) } };
    return { ok, status, data };
  }

  async function fetchWebApiJson(path: string, timeoutMs?: number): Promise<LooseRecord> {
    const { response, text } = await fetchWebApi(path, timeoutMs);
    const body = parseRecord(text) ?? {};
    if (!response.ok) throw new Error(describeWebApiError(response.status, serverMessage(body)));
    return body;
  }

  const read = async <Input extends object, Reply>(
    route: Route<Input, Reply>,
    input: NoInfer<Input>,
  ) => (await fetchWebApiJson(requestOf(route, input).path)).data as Reply | undefined;

  return {
    authHeaders,
    callAuthenticatedApi,
    callAuthenticatedWebApi,
    fetchWebApiRaw,
    fetchWebApiJson,

    async getKeywordTrends(query: Query<'getKeywordTrends'>): Promise<KeywordTrend | null> {
      const { appId, keyword, country, days = 30, platform } = query;
      const asked = { appId, keyword, country, days, ...storeParameters(platform) };
      return (await read(keywordRoutes.getTrend, asked)) ?? null;
    },

    async getKeywordRanks(query: Query<'getKeywordRanks'>): Promise<RankedApps | null> {
      const { keyword, country, platform } = query;
      const device = storeDevice(parseStorePlatform(platform));
      const asked = { keyword, country, device, ...storeParameters(platform) };
      return (await read(keywordRoutes.getRankedApps, asked)) ?? null;
    },

    async getKeywordRanksHistory(
      query: Query<'getKeywordRanksHistory'>,
    ): Promise<KeywordDensity[]> {
      const { keyword, country, days = 30, platform } = query;
      const asked = { keyword, country, days, ...storeParameters(platform) };
      return (await read(keywordRoutes.getHistory, asked))?.history ?? [];
    },

    async syncRoutingPreferenceToCloud(choice: RoutingChange & { accessToken: string }) {
      const { accessToken, provider, capability, mode, scopeId } = choice;
      const preference = { provider, capability, mode, scope_id: scopeId || null };
      const { method, path, body } = requestOf(routingRoutes.savePreference, preference);
      const { response, text } = await send(hostedService.coreApi + path, {
        method,
        headers: await authHeaders(accessToken, JSON_BODY),
        body: JSON.stringify(body),
      });
      if (response.ok) return;
      const reason = serverMessage(parseRecord(text));
      throw new Error(reason ?? `Routing sync failed (${response.status})`);
    },

    async syncStoreListing(request: StoreListingRequest): Promise<{ listing?: StoreListing }> {
      const { rowId, country = 'us', refresh, device, session } = request;
      const workspace = await activeWorkspace();
      const { path } = requestOf(userAppRoutes.getStoreListing, {
        rowId,
        country: country.toLowerCase(),
        refresh: refresh ? 1 : 0,
        ...(device && { device }),
      });
      const { response, text } = await send(hostedService.webApi + path, {
        headers: {
          ...ACCEPT_JSON,
          Cookie: buildSessionCookieHeader(sessionStorageKey(hostedService), session),
          ...(workspace && { 'X-Workspace-Id': workspace }),
        },
      });
      const body = parseBody(text);
      if (response.ok) return asRecord(body) ?? {};
      // The store has no such app there.
      if (response.status === 404) return {};
      throw new Error(
        serverMessage(asRecord(body)) ?? `Store listing sync failed (${response.status})`,
      );
    },
  };
}

/** Whom a token names. Its signature is the hosted service's to check. */
export function identityFromToken(accessToken: string): { id: string; email: string } {
  const claims = Buffer.from(accessToken.split('.')[1] ?? '', 'base64url').toString('utf8');
  const { sub, email } = parseRecord(claims) ?? {};
  if (typeof sub !== 'string' || typeof email !== 'string' || !sub || !email) {
    throw new Error('Sign in again to use the local co-founder.');
  }
  return { id: sub, email: normalizeEmail(email) };
}

/** Some answers are gathered while the caller waits. */
export function resolveWebApiTimeoutMs(path: string): number {
  if (path.includes('/country-rankings')) {
    return path.includes('includeReviews=1') ? 120_000 : 60_000;
  }
  if (path.includes('/keywords') && path.includes('discover=1')) return 60_000;
  if (path.includes('/intelligence')) return 60_000;
  return path.includes('/similar') ? 20_000 : 30_000;
}

/** The cookie size from which the hosted web app expects a session in pieces. */
const MAX_COOKIE_CHUNK = 3180;

/** The session as the hosted web app reads it from its own cookies. */
export function buildSessionCookieHeader(name: string, session: object): string {
  const value = `base64-${Buffer.from(JSON.stringify(session)).toString('base64url')}`;
  if (value.length <= MAX_COOKIE_CHUNK) return `${name}=${value}`;
  const chunks = value.match(new RegExp(`.{1,${MAX_COOKIE_CHUNK}}`, 'g')) ?? [];
  return chunks.map((chunk, index) => `${name}.${index}=${chunk}`).join('; ');
}

/** A question to the co-founder is answered once its model has thought. */
const LONGEST_CHANGE_MS = 5 * MINUTE_MS;

async function send(url: string, init: RequestInit): Promise<{ response: Response; text: string }> {
  try {
    const response = await fetch(url, init);
    return { response, text: await response.text() };
  } catch (error) {
    const isChange = !['GET', undefined].includes(init.method?.toUpperCase());
    if (isChange && lostChange('Orvanta', error).isOutcomeUnknown) {
      throw new Error(
        'No answer came from Orvanta, so this may have been done all the same. Look before you try again.',
        { cause: error },
      );
    }
    if (error instanceof Error && error.name === 'TimeoutError') {
      const late = new Error('Orvanta took too long to answer. Please try again.', {
        cause: error,
      });
      throw Object.assign(late, { code: 'TIMEOUT' });
    }
    throw new Error(
      url.includes('/cofounder/')
        ? "Couldn't reach the Co-founder API — the request never completed. Try again in a moment."
        : `Orvanta could not be reached: ${requestFailure(error)}`,
      { cause: error },
    );
  }
}

const withSlash = (path: string) => (path.startsWith('/') ? path : `/${path}`);

function storeParameters(named: string): { platform: StorePlatform; lang?: 'en' } {
  const platform = parseStorePlatform(named);
  return platform === 'google' ? { platform, lang: 'en' } : { platform };
}

/** An empty body is an empty record; undefined for what isn't JSON. */
export function parseBody(text: string): unknown {
  if (text === '') return {};
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const invalidJson = ({ status }: Response) => `Invalid JSON from Orvanta API (${status})`;

function serverMessage(body: LooseRecord | null): string | null {
  const message = asRecord(body?.error)?.message;
  return typeof message === 'string' && message ? message : null;
}

function describeWebApiError(status: number, message: string | null = null): string {
  if (status === 401) return 'Sign in to Orvanta to see this.';
  if (message) return message;
  if (status === 403) return 'Your account has no access to this.';
  if (status === 404) return 'Orvanta has no data for this yet.';
  if (status === 429) return 'Orvanta got too many requests. Please try again in a minute.';
  return `Orvanta could not answer (${status}). Please try again later.`;
}
