import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BridgeRequests } from '#bridge/contract.ts';
import { isoDaysAgo } from '#common/days.ts';
import { createCompany } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance } from './harness.ts';

const company = createCompany({ days: 20 });
const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-chat-'));
let outside: OutsideServices;
let instance: Instance;

const start = () => startInstance({ folder, environment: outside.variables });

beforeAll(async () => {
  outside = await startOutsideServices({ company });
  instance = await start();
});
afterAll(async () => {
  await instance?.stop();
  await outside?.close();
  rmSync(folder, { recursive: true, force: true });
});

/** Calls the bridge as a page does. */
function call<Method extends keyof BridgeRequests>(
  method: Method,
  ...args: Parameters<BridgeRequests[Method]>
): ReturnType<BridgeRequests[Method]> {
  const reply = instance.page.evaluate(
    ([name, given]) => {
      const bridge = Object(window.orvantaDesktop) as Record<
        string,
        (...all: unknown[]) => unknown
      >;
      return bridge[name]?.(...given);
    },
    [method, args] as [string, unknown[]],
  );
  return reply as ReturnType<BridgeRequests[Method]>;
}

const claims = { sub: '00000000-0000-4000-8000-000000000001', email: company.ownerEmail };
const accessToken = `.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.`;
const appId = company.apps[0]?.appleId ?? '';

async function cofounder(method: 'GET' | 'POST', body?: object) {
  const request = { method, path: '/cofounder/ask', body, accessToken, apiBase: 'api' } as const;
  const { data } = await call('callAuthenticatedApi', request);
  const { data: result, error } = data as Record<'data' | 'error', Record<string, unknown>>;
  return result ?? error;
}

const ask = (question: string) => cofounder('POST', { appId, question, sourceChannel: 'desktop' });

test('after a sync the co-founder answers with the figures of the store', async () => {
  for (const secret of outside.secrets) await call('saveSecret', secret);
  const apps = company.apps.map((app) => ({
    id: crypto.randomUUID(),
    platform: 'ios',
    app_id: Number(app.appleId),
    store_app_id: app.appleId,
    app_name: app.name,
    is_live: true,
  }));
  await call('cofounderRuntimeSeed', { accessToken, seed: { fullName: company.owner, apps } });
  await call('runLocalSync', { provider: 'app_store_connect', capability: 'analytics' });
  const lastSync = async () => (await call('getDesktopOverview')).syncRuns[0]?.status;
  await expect.poll(lastSync, { timeout: 60_000, interval: 10 }).toBe('success');

  // Asked at once, while the worker still takes the figures over.
  const { answer } = await ask('How did my apps do last week?');
  const window = { from: isoDaysAgo(7), to: isoDaysAgo(0) };
  let downloads = 0;
  for (const app of company.apps) {
    const { totals } = await call('getStoreAnalytics', { ...window, appId: app.appleId });
    downloads += totals.downloads;
    const proceeds = totals.proceeds.toLocaleString('en', { style: 'currency', currency: 'USD' });
    expect(answer).toContain(
      `**${app.name}**: ${totals.downloads.toLocaleString('en')} downloads and ${proceeds}`,
    );
  }
  expect(answer).toContain(`your apps had ${downloads.toLocaleString('en')} downloads`);
  expect(answer).toContain(`App Store Connect Sales reports, up to ${company.lastDay}`);
});

test('a killed worker fails the question alone, and the conversation outlives the application', async () => {
  const { deepseek } = outside.models;
  deepseek.requests.length = 0;
  deepseek.fail({ delayMs: 60_000 });
  const question = ask('What should I change?');
  await expect.poll(() => deepseek.requests.length, { timeout: 20_000 }).toBe(1);
  const [worker] = execFileSync('ps', ['-eo', 'pid=,ppid=,comm='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(
      ([, parent, name]) =>
        name?.startsWith('orvanta-cofound') && Number(parent) === instance.process.pid,
    );
  process.kill(Number(worker?.[0]), 'SIGKILL');
  expect(await question).toMatchObject({
    message: 'The local co-founder stopped before it answered. Please try again.',
  });
  expect(await ask('What should I change?')).toMatchObject({ offersAction: true });

  await instance.stop();
  instance = await start();
  expect(await ask('Do it')).toMatchObject({ proposedActions: [{ type: 'asc_metadata_update' }] });
  expect(await cofounder('GET')).toMatchObject({
    threads: [
      { question: 'Do it' },
      { question: 'What should I change?' },
      { question: 'How did my apps do last week?' },
    ],
  });
});
