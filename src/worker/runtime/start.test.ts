import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { PROVIDER_MAP } from '#cofounder/actions/providers.ts';
import { loadLocalSchema } from '#server/database/migrations.ts';
import { cofounderJobs, getPreRunDataRefresher, runsJobsInProcess } from '#server/jobs.ts';
import { startLocalCofounder } from './start.ts';

// Databases open slowly on a busy machine.
vi.setConfig({ testTimeout: 60_000 });

test('the co-founder answers its owner while it runs, and nobody else', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-runtime-'));
  const start = () =>
    startLocalCofounder({
      storage: { kind: 'embedded', dataDir: path.join(folder, 'data') },
      migrations: loadLocalSchema(),
      user: { id: '00000000-0000-4000-8000-000000000001', email: 'ida@example.com' },
      account: {
        databaseUrl: 'http://database.test',
        databaseKey: '',
        isLocal: true,
        accessToken: async () => '',
      },
      orvanta: { baseUrl: 'http://web.test', headers: () => null },
      onJob: () => undefined,
      onScheduler: () => undefined,
      connectorDbPaths: [],
      syncConnectors: async () => ({ results: [] }),
    });
  const first = await start();
  const ask = async (place: string, token?: string, body?: string) => {
    const headers = new Headers({ 'Content-Type': 'application/json' });
    if (token !== undefined) headers.set(first.tokenHeader, token);
    const method = body === undefined ? 'GET' : 'PUT';
    const reply = await fetch(first.url + place, { method, headers, body: body ?? null });
    return [reply.status, await reply.json()];
  };
  const refused = [
    401,
    { error: { code: 'INVALID_LOCAL_TOKEN', message: 'Missing or invalid local token.' } },
  ];
  expect(await ask('/health')).toEqual([200, { ok: true, mode: 'local' }]);
  expect(await ask('/cofounder/preferences')).toEqual(refused);
  expect(await ask('/cofounder/preferences', 'x'.repeat(64))).toEqual(refused);
  expect(await ask('/cofounder/preferences', first.token)).toEqual([200, { data: null }]);
  expect(await ask('/cofounder/PREFERENCES', first.token)).toMatchObject([404, {}]);

  const unknown = (bytes: number) => JSON.stringify({ unknown: 'x'.repeat(bytes) });
  const limit = 32 * 1024 * 1024;
  expect(await ask('/cofounder/preferences', first.token, unknown(limit))).toMatchObject([413, {}]);
  expect(await ask('/cofounder/preferences', first.token, unknown(limit - 100))).toMatchObject([
    200,
    { data: { ownerEmail: 'ida@example.com' } },
  ]);
  expect(runsJobsInProcess()).toBe(true);
  expect(await getPreRunDataRefresher()?.('apple', 'ida@example.com')).toMatchObject({
    outcome: 'not_connected',
  });

  // Approved a moment before the end, so that nobody waits for the answer.
  const execute = vi.fn(async () => {
    await wait(300);
    return { success: true, externalId: 'ENG-3' } as const;
  });
  PROVIDER_MAP.set('linear', { execute });
  await first.db.exec(`
    insert into cofounder_integrations (owner_email, provider) values ('ida@example.com', 'linear');
    insert into cofounder_actions (owner_email, app_id, fingerprint, action_type, payload)
    values ('ida@example.com', '1', 'a', 'linear_issue', '{"type": "linear_issue", "title": "Fix it"}')`);
  const [, { data }] = await ask('/cofounder/actions', first.token);
  const review = fetch(`${first.url}/cofounder/actions/${data.actions[0].id}/review`, {
    method: 'PATCH',
    headers: { 'Content-Type': 'application/json', [first.tokenHeader]: first.token },
    body: JSON.stringify({ decision: 'approved' }),
  }).catch(() => null);
  await vi.waitFor(() => expect(execute).toHaveBeenCalled(), { timeout: 10_000 });

  await first.close();
  expect(await review).toBeNull();
  await expect(ask('/health')).rejects.toThrow();
  expect([cofounderJobs().kind, getPreRunDataRefresher()]).toEqual(['hosted', null]);

  const second = await start();
  expect(second.token).not.toBe(first.token);
  expect(second.migrations.applied).toEqual([]);
  const { rows } = await second.db.query('select status, external_id from cofounder_actions');
  expect(rows).toEqual([{ status: 'applied', external_id: 'ENG-3' }]);
  await second.close();
  rmSync(folder, { recursive: true });
});
