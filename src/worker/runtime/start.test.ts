import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { loadLocalSchema } from '#server/database/local-database.ts';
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
      orvanta: { baseUrl: 'http://web.test', headers: () => null },
      onJob: () => undefined,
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
  const limit = 8 * 1024 * 1024;
  expect(await ask('/cofounder/preferences', first.token, unknown(limit))).toMatchObject([413, {}]);
  expect(await ask('/cofounder/preferences', first.token, unknown(limit - 100))).toMatchObject([
    200,
    { data: { ownerEmail: 'ida@example.com' } },
  ]);
  expect(runsJobsInProcess()).toBe(true);
  expect(await getPreRunDataRefresher()?.('apple')).toMatchObject({ outcome: 'not_connected' });

  await first.close();
  await expect(ask('/health')).rejects.toThrow();
  expect([cofounderJobs().kind, getPreRunDataRefresher()]).toEqual(['hosted', null]);

  const second = await start();
  expect(second.token).not.toBe(first.token);
  expect(second.migrations.applied).toEqual([]);
  await second.close();
  rmSync(folder, { recursive: true });
});
