import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sessionStorageKey } from '#bridge/hosted-service.ts';
import { createTokenSource } from './saved-session.ts';

const ownerEmail = 'maya@lanternrow.example';
const inSeconds = (seconds: number) => Math.floor(Date.now() / 1000) + seconds;

function sessionOf(name: string, expiresAt: number) {
  const claims = { sub: 'u', email: ownerEmail, exp: expiresAt, name };
  return {
    access_token: `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.AA`,
    refresh_token: 'again',
    expires_at: expiresAt,
    expires_in: 3600,
    token_type: 'bearer',
    user: { id: 'u', email: ownerEmail },
  };
}

const renewed = sessionOf('new', inSeconds(3600));
const asked: string[] = [];
let status = 200;
const server = createServer(async (request, response) => {
  asked.push(`${request.method} ${request.url} ${request.headers.apikey}`);
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(status === 200 ? renewed : { code: 400, msg: 'gone' }));
});
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => server.close());

function source(session: object | null) {
  const { port } = server.address() as AddressInfo;
  const hostedService = { databaseUrl: `http://127.0.0.1:${port}`, databaseKey: 'key' };
  const entries = new Map<string, string | null>();
  if (session) entries.set(sessionStorageKey(hostedService), JSON.stringify(session));
  const authStorage = {
    authStorageGet: async (key: string) => entries.get(key) ?? null,
    authStorageSet: async (key: string, value: string | null) => {
      entries.set(key, value);
    },
  };
  return createTokenSource({ authStorage, hostedService });
}

test('an old token is renewed once, however many ask, and stays where pages find it', async () => {
  const valid = sessionOf('old', inSeconds(600));
  expect(await source(valid)({ ownerEmail })).toBe(valid.access_token);
  expect(asked).toEqual([]);

  const accessToken = source(sessionOf('old', inSeconds(-5)));
  const answers = await Promise.all([accessToken({ ownerEmail }), accessToken({ ownerEmail })]);
  expect(answers).toEqual([renewed.access_token, renewed.access_token]);
  expect(await accessToken({ ownerEmail })).toBe(renewed.access_token);
  expect(asked).toEqual(['POST /auth/v1/token?grant_type=refresh_token key']);
});

test('nobody else gets a token, and a session that ended gives none', async () => {
  const valid = source(sessionOf('old', inSeconds(600)));
  await expect(valid({ ownerEmail: 'noor@example.com' })).rejects.toThrow('Sign in as noor@');
  await expect(source(null)({ ownerEmail })).rejects.toThrow('Sign in to Orvanta again.');
  status = 400;
  const ended = source(sessionOf('old', inSeconds(-5)));
  await expect(ended({ ownerEmail })).rejects.toThrow("couldn't be renewed");
  // It is still there for the pages, which ask the user to sign in again once they are refused too.
  await expect(ended({ ownerEmail })).rejects.toThrow("couldn't be renewed");
});
