import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { LocalConnectorServer } from './connector-lifecycle.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'connector-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'connector-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

let createLocalConnectorServer: typeof import('./connector-lifecycle.ts').createLocalConnectorServer;
let firstPort = 0;
const endings: (() => unknown)[] = [];

beforeAll(async () => {
  ({ createLocalConnectorServer } = await import('./connector-lifecycle.ts'));
});
afterEach(async () => {
  for (const end of endings.splice(0).reverse()) await end();
});

async function listen(server: Server, port: number): Promise<number> {
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

/** A connector that begins its search where this many ports in a row are free. */
async function newConnector(ports = 4): Promise<LocalConnectorServer> {
  for (;;) {
    const servers = Array.from({ length: ports }, () => createServer());
    try {
      firstPort = await listen(servers[0] as Server, 0);
      for (const [place, server] of servers.entries()) {
        if (place > 0) await listen(server, firstPort + place);
      }
      break;
    } catch {
      // One of them is taken: elsewhere, then.
    } finally {
      for (const server of servers) server.close();
    }
  }
  vi.stubEnv('ORVANTA_CONNECTOR_PORT', String(firstPort));
  const connector = createLocalConnectorServer(() => Promise.reject());
  endings.push(connector.stop);
  return connector;
}

async function holdPort(port: number, answer: string) {
  const server = createHttpServer((_, response) => response.end(answer));
  await listen(server, port);
  endings.push(() => server.close());
  return server;
}

/** Another process, whose health is that of the given record. */
async function startForeign(port: number, health: object, user?: number) {
  const program = `require('node:http').createServer((_, response) =>
    response.end(${JSON.stringify(JSON.stringify(health))})).listen(${port}, '127.0.0.1', () => console.log('up'))`;
  const child = spawn(process.execPath, ['-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
    ...(user !== undefined && { uid: user }),
  });
  endings.push(() => child.kill());
  await once(child.stdout, 'data');
  return child;
}

const STUB = { status: 'ok', service: 'orvanta-connector', version: '0.0.3' };

test('it runs on the first port that is free, and pairs there', async () => {
  const connector = await newConnector();
  expect(connector.getStatus()).toMatchObject({ state: 'stopped', pairingCode: '----' });
  await holdPort(firstPort, '{"service":"something else"}');
  await holdPort(firstPort + 1, 'Welcome!');
  const status = await connector.start();
  expect(status).toMatchObject({
    state: 'running',
    url: `http://127.0.0.1:${firstPort + 2}`,
    paired: false,
    version: '0.1.0',
    error: null,
  });
  const pair = (code: string) =>
    fetch(`${status.url}/v1/pair`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ code }),
    });
  for (let attempt = 0; attempt < 5; attempt += 1) await pair('AAAA-AAAA');
  await connector.syncFromServer();
  const { pairingCode } = connector.getStatus();
  expect(pairingCode).not.toBe(status.pairingCode);
  expect((await pair(pairingCode)).status).toBe(200);
  await connector.syncFromServer();
  const paired = connector.getStatus();
  expect(paired.paired).toBe(true);
  expect(paired.pairingCode).not.toBe(pairingCode);
  expect(connector.refreshPairingCode().pairingCode).not.toBe(paired.pairingCode);

  await connector.stop();
  expect(connector.getStatus()).toMatchObject({ state: 'stopped', url: null });
  await expect(fetch(`${status.url}/health`)).rejects.toThrow();
});

test('a connector of another process is used, its code is not known here, and its end is noticed', async () => {
  const connector = await newConnector();
  const other = await startForeign(firstPort, {
    ...STUB,
    version: '0.2.0',
    contractVersion: '1',
    paired: true,
  });
  expect(await connector.start()).toMatchObject({
    state: 'running',
    port: firstPort,
    version: '0.2.0',
    paired: true,
    pairingCode: '••••-••••',
  });
  expect(connector.refreshPairingCode().pairingCode).toBe('••••-••••');

  other.kill();
  await once(other, 'exit');
  await connector.syncFromServer();
  expect(connector.getStatus()).toMatchObject({
    state: 'running',
    version: '0.1.0',
  });
  expect(connector.getStatus().pairingCode).not.toContain('•');
});

test.runIf(process.getuid?.() === 0)("another user's connector gets no token", async () => {
  const connector = await newConnector();
  const health = { ...STUB, contractVersion: '1', paired: true };
  await startForeign(firstPort, health, 65_534);
  expect(await connector.start()).toMatchObject({ state: 'running', port: firstPort + 1 });
});

test('an outdated connector is reported, and only it is ended for a restart', async () => {
  const connector = await newConnector();
  const other = await startForeign(firstPort, { service: 'a database' });
  const stub = await startForeign(firstPort + 2, STUB);
  expect(await connector.start()).toMatchObject({
    state: 'error',
    port: firstPort + 2,
    error: expect.stringContaining('outdated Orvanta Desktop connector stub'),
  });
  const ended = once(stub, 'exit');
  expect(await connector.restart(true)).toMatchObject({ state: 'running', port: firstPort + 1 });
  await ended;
  expect(other.exitCode ?? other.signalCode).toBeNull();
});

test('without a free port it says so', async () => {
  const connector = await newConnector(20);
  for (let place = 0; place < 20; place += 1) await holdPort(firstPort + place, '{}');
  expect(await connector.start()).toMatchObject({
    state: 'error',
    error: 'No available local connector port found',
  });
});
