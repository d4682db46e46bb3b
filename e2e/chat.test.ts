import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance, workersOf } from './harness.ts';
import { accessTokenOf } from './sign-in.ts';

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

const accessToken = accessTokenOf(company.ownerEmail);
const appId = company.apps[0]?.appleId ?? '';

async function cofounder(method: 'GET' | 'POST', body?: object) {
  const request = { method, path: '/cofounder/ask', body, accessToken, apiBase: 'api' } as const;
  const { data } = await instance.call('callAuthenticatedApi', request);
  const { data: result, error } = data as Record<'data' | 'error', Record<string, unknown>>;
  return result ?? error;
}

const ask = (question: string, seenTurnId?: unknown) =>
  cofounder('POST', { appId, question, seenTurnId, sourceChannel: 'desktop' });

test('after a sync the co-founder answers with the figures of the store', async () => {
  for (const secret of outside.secrets) await instance.call('saveSecret', secret);
  const apps = company.apps.map((app) => ({
    id: crypto.randomUUID(),
    platform: 'ios',
    app_id: Number(app.appleId),
    store_app_id: app.appleId,
    app_name: app.name,
    is_live: true,
  }));
  await instance.call('cofounderRuntimeSeed', {
    accessToken,
    seed: { fullName: company.owner, apps },
  });
  await instance.call('runLocalSync', { provider: 'app_store_connect', capability: 'analytics' });
  const lastSync = async () => (await instance.call('getDesktopOverview')).syncRuns[0]?.status;
  await expect.poll(lastSync, { interval: 10 }).toBe('success');

  // Asked at once, while the worker still takes the figures over.
  const { answer } = await ask('How did my apps do last week?');
  let downloads = 0;
  for (const app of company.apps) {
    const week = await instance.call('getStoreAnalytics', { days: 7, appId: app.appleId });
    const [count, paid] = [week.downloads?.value ?? 0, week.proceeds?.value ?? 0];
    downloads += count;
    const proceeds = paid.toLocaleString('en', { style: 'currency', currency: 'USD' });
    expect(answer).toContain(
      `**${app.name}**: ${count.toLocaleString('en')} downloads and ${proceeds}`,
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
  await expect.poll(() => deepseek.requests.length).toBe(1);
  const [worker] = workersOf(instance, 'orvanta-cofounder');
  process.kill(Number(worker), 'SIGKILL');
  expect(await question).toMatchObject({
    message: 'The local co-founder stopped before it answered. Please try again.',
  });
  const { threadId, offersAction } = await ask('What should I change?');
  expect(offersAction).toBe(true);

  await instance.stop();
  instance = await start();
  expect(await ask('Do it', threadId)).toMatchObject({
    proposedActions: [{ type: 'asc_metadata_update' }],
  });
  expect(await cofounder('GET')).toMatchObject({
    threads: [
      { question: 'Do it' },
      { question: 'What should I change?' },
      { question: 'How did my apps do last week?' },
    ],
  });
});
