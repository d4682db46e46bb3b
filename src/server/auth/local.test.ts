import { Hono } from 'hono';
import { afterEach, expect, test } from 'vitest';
import { ok, type ServerEnv } from '../http.ts';
import { authenticateLocalRequest, LOCAL_TOKEN_HEADER, setLocalIdentity } from './local.ts';

const user = { id: 'user-1', email: 'owner@a.test' };
const app = new Hono<ServerEnv>();
app.get('/', (c) => {
  const outcome = authenticateLocalRequest(c);
  if (typeof outcome !== 'boolean') return outcome;
  return ok(c, { isLocal: outcome, workspace: c.get('workspace') ?? null });
});

async function ask(...tokens: string[]) {
  const headers = tokens.map((token): [string, string] => [LOCAL_TOKEN_HEADER, token]);
  const reply = await app.request('/', { headers });
  return { status: reply.status, body: await reply.json() };
}

afterEach(() => setLocalIdentity(null));

test('the current token makes the signed-in user the owner', async () => {
  setLocalIdentity({ user, token: 'token' });
  const { body } = await ask('token', 'other');
  expect(body.data).toMatchObject({
    isLocal: true,
    workspace: { workspaceId: null, ownerEmail: user.email, role: 'owner', storeAppIds: null },
  });
});

test.each([[[]], [['']], [['tokem']], [['other', 'token']]])('%j is refused', async (tokens) => {
  setLocalIdentity({ user, token: 'token' });
  expect(await ask(...tokens)).toEqual({
    status: 401,
    body: { error: { code: 'INVALID_LOCAL_TOKEN', message: 'Missing or invalid local token.' } },
  });
});

test('without a local identity the request is not a local one', async () => {
  expect((await ask('token')).body.data).toEqual({ isLocal: false, workspace: null });
});
