import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { type RevenueCatService, startRevenueCat } from '../demo/revenuecat.ts';
import { type Instance, startInstance, workersOf } from './harness.ts';
import { accessTokenOf } from './sign-in.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-cofounder-'));
let revenueCat: RevenueCatService;

beforeAll(async () => {
  revenueCat = await startRevenueCat(createCompany(), 5);
});
afterAll(async () => {
  await revenueCat.close();
  rmSync(folder, { recursive: true, force: true });
});

const start = () => startInstance({ folder, environment: revenueCat.variables });

const accessToken = accessTokenOf('ida@example.com');

const timezone = async ({ call }: Instance, change?: string) => {
  const { data } = await call('callAuthenticatedApi', {
    method: change ? 'PUT' : 'GET',
    path: '/cofounder/preferences',
    body: change ? { timezone: change } : undefined,
    accessToken,
    apiBase: 'api',
  });
  return (data as { data?: { timezone: string } }).data?.timezone;
};

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('the co-founder gets the figures of each sync, and ends with the application', async () => {
  const instance = await start();
  const { call } = instance;
  await call('cofounderRuntimeUpdate', { mode: 'local' });
  await call('cofounderRuntimeSeed', { accessToken, seed: { fullName: 'Ida', apps: [] } });
  expect((await call('cofounderRuntimeImport', accessToken)).rows).toBe(0);
  await call('addRevenueCatKey', revenueCat.projects[0]?.secretKey ?? '');
  await call('runLocalSync', { provider: 'revenuecat', capability: 'revenue' });
  const importedRows = async () => (await call('getCofounderRuntimeStatus')).lastImport?.rows;
  await expect.poll(importedRows).toBeGreaterThan(0);

  expect(await timezone(instance, 'Asia/Tokyo')).toBe('Asia/Tokyo');
  const value = 'Änne said “yes” 🎉'.repeat(100);
  const facts = Array.from({ length: 200 }, (_, index) => ({ key: `Fact ${index}`, value }));
  const transfer = (method: string, way: string, body?: object) =>
    call('callAuthenticatedApi', {
      method,
      path: `/cofounder/memory/${way}`,
      body,
      accessToken,
      apiBase: 'api',
    });
  await transfer('POST', 'import', { facts, mode: 'active' });
  const exported = await transfer('GET', 'export');
  const { content } = (exported.data as { data: { content: string } }).data;
  expect(content.split(value)).toHaveLength(201);

  const workers = workersOf(instance, 'orvanta-cofounder');
  expect(workers).toHaveLength(1);
  expect(await instance.stop()).toBe(0);
  expect(workers.filter(isAlive)).toEqual([]);
});

test('a killed application takes its worker along, and the next one goes on with its data', async () => {
  const killed = await start();
  expect(await timezone(killed)).toBe('Asia/Tokyo');
  const workers = workersOf(killed, 'orvanta-cofounder');
  expect(workers).toHaveLength(1);
  killed.process.kill('SIGKILL');
  const next = await start();
  expect(await timezone(next)).toBe('Asia/Tokyo');
  expect(workers.filter(isAlive)).toEqual([]);
  await killed.stop();
  await next.stop();
});
