/**
 * Where the in-app analytics come from: the hosted service, or a server of the user's own. Its admin
 * token stays in the keychain, so pages send their calls through here.
 */

import path from 'node:path';
import type { AnalyticsSourceConfig, ApplicationRequests } from '#bridge/application.ts';
import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import { errorMessage } from '#common/error-message.ts';
import { parseRecord } from '#common/parse-record.ts';
import { deleteSecret, readSecret, saveSecret } from '#main/secrets/provider-secrets.ts';
import { keepDamagedFile } from '#node/damaged-files.ts';
import { userDataFolder } from '#node/folders.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';
import { type RequestFailure, requestBytes } from '#node/request.ts';
import { KeychainClosed } from '#shell/keychain.ts';

type StoredSource = Pick<AnalyticsSourceConfig, 'mode' | 'baseUrl'>;
type SourceUpdate = Parameters<ApplicationRequests['analyticsSourceUpdate']>[0];
type SelfHostCall = { method: string; path: string; body?: unknown };

const TOKEN = ['analytics', 'admin_token'] as const;

/** Far more than any page shows; more than this would hold up the window. */
const MAX_BYTES = 8 * 2 ** 20;

const NO_JSON = "The server didn't return JSON. Is this an Orvanta Analytics server?";

export type AnalyticsSource = ReturnType<typeof createAnalyticsSource>;

export function createAnalyticsSource(file = path.join(userDataFolder(), 'analytics-source.json')) {
  function stored(): StoredSource {
    const text = readPrivateFile(file);
    if (text === null) return { mode: 'cloud', baseUrl: null };
    const settings = parseRecord(text);
    if (!settings) {
      keepDamagedFile(
        file,
        (copy) =>
          `The settings of your analytics server were damaged and are kept as ${copy}: please connect the server again.`,
      );
    }
    return {
      mode: settings?.mode === 'self-host' ? 'self-host' : 'cloud',
      baseUrl: typeof settings?.baseUrl === 'string' ? settings.baseUrl : null,
    };
  }

  const store = (source: StoredSource) => writePrivateFile(file, JSON.stringify(source));

  async function getAnalyticsSource(): Promise<AnalyticsSourceConfig> {
    const source = stored();
    // A locked keychain still holds the token, without which no server was ever connected.
    const hasToken = await savedToken().then(Boolean, () => source.baseUrl !== null);
    return { ...source, hasToken };
  }

  async function connectServer({ baseUrl: typed, adminToken }: SourceUpdate): Promise<void> {
    const current = stored().baseUrl;
    const baseUrl = normalizeServerAddress(typed?.trim() || current || '');
    const newToken = adminToken?.trim();
    // The saved token belongs to the server that it was entered for.
    const isSameServer = URL.parse(current ?? '')?.origin === new URL(baseUrl).origin;
    const token = newToken || (isSameServer ? await savedToken() : null);
    if (!token) throw new Error("Enter the server's admin token.");
    await checkServer(baseUrl, token);
    if (newToken) await saveSecret(...TOKEN, newToken);
    store({ mode: 'self-host', baseUrl });
  }

  return {
    getAnalyticsSource,

    async updateAnalyticsSource(update: SourceUpdate): Promise<AnalyticsSourceConfig> {
      if (update.mode === 'self-host') await connectServer(update);
      else store({ mode: 'cloud', baseUrl: stored().baseUrl });
      return getAnalyticsSource();
    },

    async analyticsSourceClear(): Promise<AnalyticsSourceConfig> {
      await deleteSecret(...TOKEN);
      store({ mode: 'cloud', baseUrl: null });
      return getAnalyticsSource();
    },

    /** Never rejects: pages read failures from the reply. */
    async callSelfHostAnalytics(call: SelfHostCall): Promise<ApiProxyResult> {
      const { baseUrl } = stored();
      try {
        const token = baseUrl && (await savedToken());
        if (!token) return failure(412, 'NOT_CONFIGURED', 'Connect your analytics server first.');
        return await send(baseUrl, token, call);
      } catch (error) {
        if (error instanceof KeychainClosed) return failure(412, error.code, error.message);
        return failure(503, 'UNREACHABLE', errorMessage(error));
      }
    },
  };
}

/** Fails while the keychain is locked. */
const savedToken = () => readSecret(...TOKEN);

function normalizeServerAddress(typed: string): string {
  const address = URL.parse(/^[a-z]+:\/\//i.test(typed) ? typed : `https://${typed}`);
  if (!address?.hostname) throw new Error("Enter the server's address.");
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(address.hostname);
  if (address.protocol !== 'https:' && !(isLocal && address.protocol === 'http:')) {
    throw new Error("Enter an address that begins with https: the server's token travels with it.");
  }
  return `${address.origin}${address.pathname.replace(/\/+$/, '')}`;
}

async function checkServer(baseUrl: string, token: string): Promise<void> {
  let reply: ApiProxyResult;
  try {
    reply = await send(baseUrl, token, { method: 'GET', path: '/v1/apps' });
  } catch (error) {
    throw new Error(`Couldn't reach ${baseUrl}: ${errorMessage(error)}`, { cause: error });
  }
  if (reply.status === 401) throw new Error('The server rejected the admin token.');
  if (reply.ok) return;
  throw new Error(reply.status < 300 ? NO_JSON : `The server answered ${reply.status}.`);
}

async function send(baseUrl: string, token: string, call: SelfHostCall): Promise<ApiProxyResult> {
  const { method, path: wanted, body } = call;
  const url = new URL(baseUrl + wanted);
  // Compared as it will be sent: "/v1/../" leads elsewhere.
  if (!wanted.startsWith('/v1/') || !url.href.startsWith(`${baseUrl}/v1/`)) {
    throw new Error('Only /v1/ paths can be called.');
  }
  const service = { name: 'Your analytics server', address: baseUrl };
  try {
    const { bytes } = await requestBytes(service, wanted, {
      method,
      headers: { Authorization: `Bearer ${token}` },
      body,
      maxBytes: MAX_BYTES,
      // The pages ask again by themselves.
      patience: () => null,
      toError: (refused) => new Unanswered(refused),
    });
    return { ok: true, status: 200, data: bytes.length > 0 ? JSON.parse(bytes.toString()) : null };
  } catch (error) {
    if (error instanceof SyntaxError) return failure(200, 'INVALID_RESPONSE', NO_JSON);
    const { status = null, kind, body: data } = error instanceof Unanswered ? error.failure : {};
    if (status === null || kind === 'unreadable') throw error;
    return data ? { ok: false, status, data } : failure(status, 'INVALID_RESPONSE', NO_JSON);
  }
}

class Unanswered extends Error {
  readonly failure: RequestFailure;

  constructor(failure: RequestFailure) {
    super(failure.message, { cause: failure.cause });
    this.failure = failure;
  }
}

const failure = (status: number, code: string, message: string): ApiProxyResult => ({
  ok: false,
  status,
  data: { error: { code, message } },
});
