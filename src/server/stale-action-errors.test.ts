import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from './database/test-database.ts';
import {
  clearStaleActionErrorsForProvider,
  reconcileStaleActionErrors,
} from './stale-action-errors.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';

beforeEach(async () => {
  await clear();
  await block('linear_issue', 'proposed');
  await block('github_issue', 'proposed');
  await block('linear_issue', 'approved');
  await block('linear_issue', 'proposed', 'someone@else.example');
});

async function block(type: string, status: string, owner = ownerEmail) {
  await client.from('cofounder_actions').insert({
    owner_email: owner,
    app_id: '1',
    fingerprint: crypto.randomUUID(),
    action_type: type,
    payload: { type },
    status,
    last_error: 'not connected',
  });
}

async function blocked(): Promise<string[]> {
  const { data } = await client
    .from('cofounder_actions')
    .select('action_type, status, owner_email')
    .not('last_error', 'is', null)
    .eq('owner_email', ownerEmail);
  return (data ?? []).map((row) => `${row.status} ${row.action_type}`).sort();
}

test('a connected integration frees the proposals that waited for it', async () => {
  expect(await clearStaleActionErrorsForProvider(ownerEmail, 'telegram')).toBe(0);
  expect(await clearStaleActionErrorsForProvider(ownerEmail, 'linear')).toBe(1);
  expect(await blocked()).toEqual(['approved linear_issue', 'proposed github_issue']);
});

test('working integrations free theirs, once a minute', async () => {
  const connect = (provider: string, row: object = {}) =>
    client.from('cofounder_integrations').insert({ owner_email: ownerEmail, provider, ...row });
  await connect('linear');
  await connect('github', { last_error: 'revoked' });
  await connect('slack', { enabled: false });
  await reconcileStaleActionErrors(ownerEmail);
  expect(await blocked()).toEqual(['approved linear_issue', 'proposed github_issue']);

  await client.from('cofounder_integrations').update({ last_error: null }).eq('provider', 'github');
  await reconcileStaleActionErrors(ownerEmail);
  expect(await blocked()).toHaveLength(2);
  vi.useFakeTimers({ now: Date.now() + 61_000, toFake: ['Date'] });
  await reconcileStaleActionErrors(ownerEmail);
  vi.useRealTimers();
  expect(await blocked()).toEqual(['approved linear_issue']);
});
