import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { startLocalServiceProcess } from './local-service.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'local-service-'));
  vi.stubEnv('ORVANTA_USER_DATA', folder);
  vi.stubEnv('ORVANTA_KEYCHAIN', 'file');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Its process starts once the window has been drawn. */
async function startService() {
  const window = Promise.withResolvers<void>();
  const { hostedService, stop } = await startLocalServiceProcess(
    { origins: [], callbackUrl: 'http://127.0.0.1/', after: window.promise },
    {} as MainProcessQuestions,
  );
  const ask = () => fetch(`${hostedService.databaseUrl}/rest/v1/user_apps`);
  const port = Number(new URL(hostedService.databaseUrl).port);
  return { ask, port, windowDrawn: window.resolve, stop };
}

test('who calls before the process has started is answered by it', async () => {
  const { ask, windowDrawn, stop } = await startService();
  const early = ask();
  const tooEarly = await Promise.race([early, wait(100)]);
  expect(tooEarly).toBeUndefined();
  windowDrawn();
  expect((await early).status).toBe(401);
  await stop();
});

test('whoever called early is not left waiting by a service that ends while it starts', async () => {
  const { ask, windowDrawn, stop } = await startService();
  const early = Promise.all([ask(), ask()]);
  const refused = expect(early).rejects.toThrow('fetch failed');
  await wait(100);
  windowDrawn();
  await wait(20);
  await stop();
  await refused;
});

test('no other program gets the address while a service that crashed starts again', async () => {
  const { ask, port, windowDrawn, stop } = await startService();
  windowDrawn();
  await ask();
  execFileSync('pkill', ['-KILL', '-P', String(process.pid), '-f', 'local-service']);
  await wait(300);
  // Refused, or answered once it runs again.
  await ask().catch(() => undefined);
  const [error] = await once(createServer().listen(port, '127.0.0.1'), 'error');
  expect(error.code).toBe('EADDRINUSE');
  expect((await vi.waitFor(ask, { timeout: 10_000, interval: 100 })).status).toBe(401);
  await stop();
});
