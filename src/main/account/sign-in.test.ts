import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { takeNotices } from '#node/notices.ts';
import { createAuthStorage } from './auth-storage.ts';
import { createSignIn } from './sign-in.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'sign-in-'));

beforeAll(() => {
  vi.stubEnv('ORVANTA_USER_DATA', folder);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');
});
afterAll(() => vi.unstubAllEnvs());

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return port;
}

/** Signs in with a browser that goes where `visits` says; returns the results and the pages seen. */
async function signIn(visits: string[], signInUrl = 'https://auth.example.com/auth/v1') {
  const callbackUrl = `http://127.0.0.1:${await freePort()}/auth/callback`;
  const pages: string[] = [];
  const opened: string[] = [];
  const runOAuthLogin = createSignIn({
    hostedService: { signIn: signInUrl, callbackUrl },
    timeoutMs: 3000,
    openLink: async (url) => {
      opened.push(url);
      for (const visit of visits.splice(0)) {
        const reply = await fetch(new URL(visit, callbackUrl));
        pages.push(`${reply.status} ${await reply.text()}`);
      }
    },
  });
  return { runOAuthLogin, pages, opened, callbackUrl };
}

const authorize = 'https://auth.example.com/auth/v1/authorize?provider=github';

test('the code comes back to the page that asked, and nothing else ends the sign-in', async () => {
  const { runOAuthLogin, pages } = await signIn(['/favicon.ico', '?code=abc']);
  expect(await runOAuthLogin(authorize)).toEqual({ code: 'abc' });
  await vi.waitFor(() => expect(pages).toHaveLength(2));
  expect(pages[0]).toBe('404 Not found');
  expect(pages[1]).toContain('<title>Orvanta · Signed in</title>');
});

test('a refusal of the provider is told, also beside a code', async () => {
  const { runOAuthLogin, pages } = await signIn([
    '?code=abc&error=denied&error_description=No+access',
  ]);
  expect(await runOAuthLogin(authorize)).toEqual({ code: 'abc', error: 'No access' });
  await vi.waitFor(() => expect(pages[0]).toContain('Sign-in failed'));
});

test('a second sign-in replaces the first', async () => {
  const { runOAuthLogin, opened, callbackUrl } = await signIn([]);
  const first = runOAuthLogin(authorize);
  await vi.waitFor(() => expect(opened).toHaveLength(1));
  const second = runOAuthLogin(authorize);
  expect(await first).toEqual({ error: 'cancelled' });
  await vi.waitFor(() => expect(opened).toHaveLength(2));
  await fetch(`${callbackUrl}?code=two`);
  expect(await second).toEqual({ code: 'two' });
});

const refused = 'Refusing to open a non-Supabase URL';

test.each([
  ['no address', 'https://auth.example.com', 'Invalid authorize URL'],
  ['http://auth.example.com/authorize', 'http://auth.example.com', refused],
  ['https://auth.example.com.evil.net/authorize', 'https://auth.example.com', refused],
  ['file:///etc/passwd', 'https://auth.example.com', refused],
  ['http://127.0.0.1:9/authorize', 'http://127.0.0.1:8', refused],
])('%s is not opened for the sign-in at %s', async (url, service, error) => {
  const { runOAuthLogin, opened } = await signIn([], service);
  expect(await runOAuthLogin(url)).toEqual({ error });
  expect(opened).toEqual([]);
});

test('a taken port is named', async () => {
  const { runOAuthLogin, callbackUrl } = await signIn([]);
  const { port } = new URL(callbackUrl);
  const other = createServer().listen(Number(port), '127.0.0.1');
  await once(other, 'listening');
  expect(await runOAuthLogin(authorize)).toEqual({
    error: `Auth port ${port} is in use. Close the other window and retry.`,
  });
  other.close();
});

test('a session outlasts a restart unreadable, and a damaged one is kept aside', async () => {
  const file = path.join(folder, 'auth.sealed');
  const first = createAuthStorage(file);
  await first.authStorageSet('sb-x-auth-token', 'SESSION');
  await first.authStorageSet('gone', 'x');
  await first.authStorageSet('gone', null);
  const second = createAuthStorage(file);
  expect(await second.authStorageGet('sb-x-auth-token')).toBe('SESSION');
  expect(await second.authStorageGet('gone')).toBeNull();
  expect(Buffer.from(readFileSync(file, 'utf8'), 'base64').toString()).not.toContain('SESSION');

  writeFileSync(file, readFileSync(file, 'utf8').slice(0, 40));
  expect(await createAuthStorage(file).authStorageGet('sb-x-auth-token')).toBeNull();
  const kept = readdirSync(folder).find((name) => name.startsWith('auth.sealed.damaged-')) ?? '?';
  expect(takeNotices()).toEqual([expect.stringContaining(kept)]);
});
