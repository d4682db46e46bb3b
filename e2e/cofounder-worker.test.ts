import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { type RevenueCatService, startRevenueCat } from '../demo/revenuecat.ts';
import { type Instance, startInstance } from './harness.ts';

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

const claims = { sub: '00000000-0000-4000-8000-000000000001', email: 'ida@example.com' };
const accessToken = `.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.`;

const timezone = async ({ page }: Instance, change?: string) => {
  const answer = await page.evaluate(
    ([token, wanted]) =>
      window.orvantaDesktop?.callAuthenticatedApi?.({
        method: wanted ? 'PUT' : 'GET',
        path: '/cofounder/preferences',
        body: wanted ? { timezone: wanted } : undefined,
        accessToken: token ?? '',
        apiBase: 'api',
      }),
    [accessToken, change] as const,
  );
  const body = answer?.data as { data?: { timezone: string } } | undefined;
  return body?.data?.timezone;
};

/** The ids of the workers that the application started. */
const workersOf = ({ process }: Instance) =>
  execFileSync('ps', ['-o', 'pid=,comm=', '--ppid', String(process.pid)], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes('orvanta-cofound'))
    .map((line) => Number.parseInt(line, 10));

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

test('the co-founder gets the figures of each sync, and ends with the application', async () => {
  const instance = await start();
  const key = revenueCat.projects[0]?.secretKey ?? '';
  const imports = await instance.page.evaluate(
    async ([token, secretKey]) => {
      const bridge = window.orvantaDesktop;
      await bridge?.cofounderRuntimeUpdate?.({ mode: 'local' });
      await bridge?.cofounderRuntimeSeed?.({
        accessToken: token,
        seed: { fullName: 'Ida', apps: [] },
      });
      const before = await bridge?.cofounderRuntimeImport?.(token);
      await bridge?.addRevenueCatKey?.(secretKey);
      await bridge?.runLocalSync?.({ provider: 'revenuecat', capability: 'revenue' });
      return { before };
    },
    [accessToken, key] as const,
  );
  expect(imports.before?.rows).toBe(0);
  const status = () =>
    instance.page.evaluate(() => window.orvantaDesktop?.getCofounderRuntimeStatus?.());
  await expect
    .poll(async () => (await status())?.lastImport?.rows, { timeout: 20_000 })
    .toBeGreaterThan(0);

  expect(await timezone(instance, 'Asia/Tokyo')).toBe('Asia/Tokyo');
  const workers = workersOf(instance);
  expect(workers).toHaveLength(1);
  expect(await instance.stop()).toBe(0);
  expect(workers.filter(isAlive)).toEqual([]);
});

test('a killed application takes its worker along, and the next one goes on with its data', async () => {
  const killed = await start();
  expect(await timezone(killed)).toBe('Asia/Tokyo');
  const workers = workersOf(killed);
  expect(workers).toHaveLength(1);
  killed.process.kill('SIGKILL');
  const next = await start();
  expect(await timezone(next)).toBe('Asia/Tokyo');
  expect(workers.filter(isAlive)).toEqual([]);
  await killed.stop();
  await next.stop();
});
