import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { ACTIVE_WORKSPACE_KEY, type HostedService } from '#bridge/hosted-service.ts';
import {
  buildSessionCookieHeader,
  createHostedApi,
  type HostedApi,
  identityFromToken,
  type OwnAnswers,
  resolveWebApiTimeoutMs,
} from './hosted-api.ts';
import { configuredHostedService } from './hosted-service.ts';

type Seen = { method?: string; url?: string; headers: IncomingHttpHeaders; body: string };

const seen: Seen[] = [];
let answer: { status: number; body: string; isCut?: boolean };
let service: HostedService;
const server = createServer(async (request, response) => {
  let body = '';
  for await (const part of request) body += part;
  seen.push({ method: request.method, url: request.url, headers: request.headers, body });
  if (answer.isCut) request.socket.destroy();
  else response.writeHead(answer.status).end(answer.body);
});

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  service = configuredHostedService({
    SUPABASE_URL: base,
    SUPABASE_PUBLISHABLE_KEY: 'public',
    ORVANTA_WEB_API_URL: `${base}/api/`,
    ORVANTA_CORE_API_URL: `${base}/core`,
  }) as HostedService;
});
beforeEach(() => {
  seen.length = 0;
  answer = { status: 200, body: '{"data":{"history":[1]}}' };
});
afterAll(() => server.close());

function hostedApi(entries: Record<string, string> = {}, ownAnswers?: OwnAnswers[]) {
  const authStorage = {
    authStorageGet: async (key: string) => entries[key] ?? null,
    authStorageSet: async () => undefined,
  };
  return createHostedApi({ hostedService: service, authStorage, ownAnswers });
}

const call = { method: 'POST', path: 'apps?x=1', accessToken: 'T', apiBase: 'web' } as const;

test('a forwarded call carries the token and the workspace, and replies whatever came', async () => {
  const api = hostedApi({ [ACTIVE_WORKSPACE_KEY]: 'w1' });
  answer = { status: 403, body: '{"error":{"message":"No"}}' };
  expect(await api.callAuthenticatedApi({ ...call, body: { a: 1 } })).toEqual({
    ok: false,
    status: 403,
    data: { error: { message: 'No' } },
  });
  expect(seen[0]).toMatchObject({ method: 'POST', url: '/api/apps?x=1', body: '{"a":1}' });
  expect(seen[0]?.headers).toMatchObject({ authorization: 'Bearer T', 'x-workspace-id': 'w1' });

  answer = { status: 204, body: '' };
  const own = { ...call, apiBase: 'api', workspaceId: null } as const;
  expect(await api.callAuthenticatedApi(own)).toEqual({ ok: true, status: 204, data: {} });
  expect(seen[1]?.url).toBe('/core/v1/apps?x=1');
  expect(seen[1]?.headers).not.toHaveProperty('x-workspace-id');

  answer = { status: 502, body: '<html>' };
  await expect(api.callAuthenticatedApi(call)).rejects.toThrow(
    'Invalid JSON from Orvanta API (502)',
  );
});

test('a request that never arrives fails with a sentence of its own for the co-founder', async () => {
  const away = { ...service, coreApi: 'http://127.0.0.1:2/v1' };
  const authStorage = { authStorageGet: async () => null, authStorageSet: async () => undefined };
  const api = createHostedApi({ hostedService: away, authStorage });
  const ask = (path: string) => api.callAuthenticatedApi({ ...call, path, apiBase: 'api' });
  await expect(ask('/cofounder/runs')).rejects.toThrow("Couldn't reach the Co-founder API");
  await expect(ask('/social/posts')).rejects.toThrow('Orvanta could not be reached: ');
});

test('a change whose answer is lost may have been made, and a read has failed', async () => {
  const api = hostedApi();
  const lost = { status: 200, body: '{"data":{}}', isCut: true };
  answer = lost;
  await expect(api.callAuthenticatedApi(call)).rejects.toThrow('may have been done all the same');
  await expect(api.callAuthenticatedApi({ ...call, method: 'GET' })).rejects.toThrow(
    'Orvanta could not be reached: ',
  );
});

test('a co-founder on this machine that cannot start is a reply', async () => {
  const api = hostedApi({}, [
    {
      handles: ({ path }) => path.startsWith('cofounder'),
      request: async () => {
        throw new Error('No disk space');
      },
    },
  ]);
  expect(await api.callAuthenticatedApi({ ...call, path: 'cofounder/ask' })).toEqual({
    ok: false,
    status: 503,
    data: { error: { code: 'LOCAL_COFOUNDER_UNAVAILABLE', message: 'No disk space' } },
  });
  expect((await api.callAuthenticatedApi(call)).ok).toBe(true);
});

const keyword = { keyword: 'photo editor', country: 'de', platform: 'google' };

test.each<[string, (api: HostedApi) => Promise<unknown>, string, unknown]>([
  [
    'trends',
    (api) => api.getKeywordTrends({ ...keyword, appId: 'a/b' }),
    '/api/orvanta/apps/a%2Fb/keywords/trends?keyword=photo+editor&country=de&days=30&platform=google&lang=en',
    { history: [1] },
  ],
  [
    'ranks',
    (api) => api.getKeywordRanks({ ...keyword, platform: 'apple' }),
    '/api/keywords/ranks?keyword=photo+editor&country=de&device=iphone&platform=apple',
    { history: [1] },
  ],
  [
    'rank history',
    (api) => api.getKeywordRanksHistory({ ...keyword, days: 7 }),
    '/api/orvanta/keywords/ranks/history?keyword=photo+editor&country=de&days=7&platform=google&lang=en',
    [1],
  ],
])('the keyword %s', async (_, read, url, expected) => {
  const sessionKey = 'sb-127-auth-token';
  const api = hostedApi({ [sessionKey]: '{"access_token":"S"}' });
  expect(await read(api)).toEqual(expected);
  expect(seen[0]).toMatchObject({ url, headers: { authorization: 'Bearer S' } });
  answer = { status: 401, body: '' };
  await expect(read(api)).rejects.toThrow('Sign in to Orvanta to see this.');
});

test('a routing choice and a store listing fail with the server’s own words', async () => {
  const api = hostedApi();
  const choice = { provider: 'fal', capability: 'ugc', mode: 'local', accessToken: 'T' } as const;
  await api.syncRoutingPreferenceToCloud(choice);
  expect(seen[0]).toMatchObject({ method: 'PUT', url: '/core/v1/routing/preferences' });
  expect(JSON.parse(seen[0]?.body ?? '')).toMatchObject({ scope_id: null });
  answer = { status: 500, body: 'down' };
  await expect(api.syncRoutingPreferenceToCloud(choice)).rejects.toThrow(
    'Routing sync failed (500)',
  );

  answer = { status: 409, body: '{"error":{"message":"Busy"}}' };
  const listing = { rowId: 'r 1', country: 'DE', refresh: true, session: { a: 1 } };
  await expect(api.syncStoreListing(listing)).rejects.toThrow('Busy');
  answer = { status: 404, body: '' };
  expect(await api.syncStoreListing(listing)).toEqual({});
  expect(seen[2]?.url).toBe('/api/user-apps/r%201/store-listing?country=de&refresh=1');
  expect(seen[2]?.headers.cookie).toMatch(/^sb-127-auth-token=base64-\w+$/);
});

test('a session cookie is cut where it gets too long', () => {
  expect(buildSessionCookieHeader('n', { t: 'x' })).toBe('n=base64-eyJ0IjoieCJ9');
  const session = { t: 'x'.repeat(7000) };
  const pieces = buildSessionCookieHeader('n', session)
    .split('; ')
    .map((piece) => piece.split('='));
  expect(pieces.map(([name]) => name)).toEqual(['n.0', 'n.1', 'n.2']);
  expect(pieces[0]?.[1]).toHaveLength(3180);
  const value = pieces.map(([, text]) => text).join('');
  expect(JSON.parse(Buffer.from(value.slice(7), 'base64url').toString())).toEqual(session);
});

test.each([
  ['/apps/1/country-rankings?includeReviews=1', 120],
  ['/apps/1/country-rankings', 60],
  ['/keywords?discover=1', 60],
  ['/apps/1/intelligence', 60],
  ['/apps/1/similar', 20],
  ['/keywords', 30],
])('%s may take %i s', (path, seconds) => {
  expect(resolveWebApiTimeoutMs(path)).toBe(seconds * 1000);
});

test('a token names its user', () => {
  const token = (claims: object) =>
    `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.y`;
  expect(identityFromToken(token({ sub: 'u', email: 'A@B.c' }))).toEqual({
    id: 'u',
    email: 'a@b.c',
  });
  for (const bad of [token({ sub: 'u' }), 'nothing', '']) {
    expect(() => identityFromToken(bad)).toThrow('Sign in again to use the local co-founder.');
  }
});
