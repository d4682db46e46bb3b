import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createAnalyticsSource } from './analytics-source.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'analytics-'));
let answer = { status: 200, body: '[]' };
const tokens: (string | undefined)[] = [];

async function analyticsServer() {
  const server = createServer((request, response) => {
    tokens.push(request.headers.authorization);
    response.writeHead(answer.status).end(answer.body);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

let first: Awaited<ReturnType<typeof analyticsServer>>;
let second: Awaited<ReturnType<typeof analyticsServer>>;

beforeAll(async () => {
  vi.stubEnv('ORVANTA_USER_DATA', folder);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
  first = await analyticsServer();
  second = await analyticsServer();
});
afterAll(() => {
  first.server.close();
  second.server.close();
});

test('a server is checked first, keeps its token to itself and is reached through here', async () => {
  const source = createAnalyticsSource();
  expect(await source.callSelfHostAnalytics({ method: 'GET', path: '/v1/apps' })).toMatchObject({
    status: 412,
  });
  const connect = (baseUrl?: string, adminToken?: string) =>
    source.updateAnalyticsSource({ mode: 'self-host', baseUrl, adminToken });

  await expect(connect(first.address)).rejects.toThrow("Enter the server's admin token.");
  for (const [status, body, message] of [
    [401, '{}', 'The server rejected the admin token.'],
    [403, '{}', 'The server answered 403.'],
    [200, '<html>', "The server didn't return JSON."],
  ] as const) {
    answer = { status, body };
    await expect(connect(first.address, 'secret')).rejects.toThrow(message);
  }
  await expect(connect('http://example.com', 'secret')).rejects.toThrow('begins with https');
  const untouched = { mode: 'cloud', baseUrl: null, hasToken: false };
  expect(await source.getAnalyticsSource()).toEqual(untouched);

  answer = { status: 200, body: '' };
  const connected = { mode: 'self-host', baseUrl: first.address, hasToken: true };
  expect(await connect(`${first.address}/ `, ' secret ')).toEqual(connected);
  await source.updateAnalyticsSource({ mode: 'cloud' });
  expect(await connect()).toEqual(connected);

  tokens.length = 0;
  await expect(connect(second.address)).rejects.toThrow("Enter the server's admin token.");
  expect(tokens).toEqual([]);

  const get = (path: string) => source.callSelfHostAnalytics({ method: 'GET', path });
  expect(await get('/v1/apps')).toEqual({ ok: true, status: 200, data: null });
  expect(await get('/v1/%2e%2e/admin')).toMatchObject({
    status: 503,
    data: { error: { code: 'UNREACHABLE', message: 'Only /v1/ paths can be called.' } },
  });
  expect(tokens).toEqual(['Bearer secret']);
  answer = { status: 200, body: '<html>Sign in</html>' };
  expect(await get('/v1/apps')).toMatchObject({
    ok: false,
    data: { error: { code: 'INVALID_RESPONSE' } },
  });
  answer = { status: 200, body: `"${'x'.repeat(9 * 2 ** 20)}"` };
  expect(await get('/v1/apps')).toMatchObject({
    ok: false,
    data: { error: { message: "Your analytics server gave an answer that can't be read." } },
  });
  expect(await source.analyticsSourceClear()).toEqual(untouched);
});

test.runIf(process.platform === 'linux')(
  'a locked keychain is not a server that was never connected',
  async () => {
    answer = { status: 200, body: '[]' };
    const server = { mode: 'self-host', baseUrl: first.address } as const;
    await createAnalyticsSource().updateAnalyticsSource({ ...server, adminToken: 'secret' });
    // As after a start without the keychain that holds the saved keys.
    writeFileSync(path.join(folder, 'secrets.in-keychain'), '');
    vi.resetModules();
    const source = (await import('./analytics-source.ts')).createAnalyticsSource();
    expect(await source.getAnalyticsSource()).toEqual({ ...server, hasToken: true });
    const reply = await source.callSelfHostAnalytics({ method: 'GET', path: '/v1/apps' });
    expect(reply).toMatchObject({ ok: false, data: { error: { code: 'KEYCHAIN_CLOSED' } } });
    await expect(source.updateAnalyticsSource(server)).rejects.toThrow("system's keychain");
  },
);
