import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { startLocalServiceProcess } from './local-service.ts';

test('who calls before the process has started is answered by it', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'local-service-'));
  vi.stubEnv('ORVANTA_USER_DATA', folder);
  vi.stubEnv('ORVANTA_KEYCHAIN', 'file');
  const window = Promise.withResolvers<void>();
  const { hostedService, stop } = await startLocalServiceProcess(
    { origins: [], callbackUrl: 'http://127.0.0.1/', after: window.promise },
    {} as MainProcessQuestions,
  );
  const early = fetch(`${hostedService.databaseUrl}/rest/v1/user_apps`);
  const tooEarly = await Promise.race([early, new Promise((end) => setTimeout(end, 100))]);
  expect(tooEarly).toBeUndefined();
  window.resolve();
  expect((await early).status).toBe(401);
  await stop();
  rmSync(folder, { recursive: true });
});
