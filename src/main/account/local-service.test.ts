import { mkdtempSync, rmSync } from 'node:fs';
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
  return { ask, windowDrawn: window.resolve, stop };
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
