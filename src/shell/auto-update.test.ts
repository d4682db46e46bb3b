import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { getInstallId, sendLaunchHeartbeat } from './auto-update.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'launch-'));
afterEach(() => vi.unstubAllEnvs());

test('a launch is reported only on demand, under an id that stays', async () => {
  vi.stubEnv('ORVANTA_USER_DATA', folder);
  writeFileSync(path.join(folder, 'install-id'), ' \n');
  const reports: { url: string | undefined; body: string }[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    reports.push({ url: request.url, body });
    response.end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const webApi = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api`;

  vi.stubEnv('ORVANTA_TELEMETRY_FORCE', 'true');
  await sendLaunchHeartbeat({ webApi });
  expect(reports).toEqual([]);

  vi.stubEnv('ORVANTA_TELEMETRY_FORCE', '1');
  await sendLaunchHeartbeat({ webApi });
  expect(reports[0]?.url).toBe('/api/desktop/heartbeat');
  expect(JSON.parse(reports[0]?.body ?? '')).toMatchObject({
    event: 'app_opened',
    installId: getInstallId(),
    version: expect.stringMatching(/^\d/),
  });
  server.close();
  await once(server, 'close');
  await sendLaunchHeartbeat({ webApi });
});
