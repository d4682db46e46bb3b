import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { Hono } from 'hono';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { HostedService } from '#bridge/hosted-service.ts';
import type { ServerEnv } from '#server/http.ts';
import { type DemoService, startService } from '../../../demo/service.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'agents-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'agents-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

let server: Server;
let connectorUrl: string;
let cloud: DemoService;

beforeAll(async () => {
  vi.stubEnv('ORVANTA_CONNECTOR_PORT', String(await freePort()));
  server = await startConnector();
  connectorUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const answers = new Hono<{ Bindings: HttpBindings }>();
  answers.get('/v1/routing/preferences', (c) =>
    c.json({ data: [{ provider: 'google_play', capability: 'vitals', mode: 'cloud' }] }),
  );
  answers.get('/v1/connect/google-play/vitals-daily', (c) =>
    c.req.header('x-api-key') === 'orv_key'
      ? c.json({ data: { asked: c.req.query() } })
      : c.json({ error: { code: 'KEY', message: 'No such key.' } }, 401),
  );
  cloud = await startService(answers, () => ({}));
});
afterAll(async () => {
  server.close();
  await cloud.close();
});

async function freePort(): Promise<number> {
  const { createServer } = await import('node:net');
  const free = createServer().listen(0, '127.0.0.1');
  await once(free, 'listening');
  const { port } = free.address() as AddressInfo;
  free.close();
  return port;
}

async function startConnector(): Promise<Server> {
  const { startServer } = await import('../connector/http-server.ts');
  const { answerData } = await import('../connector/data-answers.ts');
  const started = startServer(answerData);
  await once(started, 'listening');
  return started;
}

/** What the settings hand out now. */
async function copiedServer(apiKey: string | null = null) {
  const { buildMcpSetup } = await import('#main/connector/coding-agent-setup.ts');
  const { config } = buildMcpSetup({
    apiKey,
    runningConnector: connectorUrl,
    hostedService: { isLocal: apiKey === null, coreApi: `${cloud.address}/v1` } as HostedService,
  });
  return config.mcpServers.orvanta;
}

/** As a coding agent starts it. */
async function startAgent({ command, args, env }: Awaited<ReturnType<typeof copiedServer>>) {
  const client = new Client({ name: 'agent', version: '1' });
  const home = { HOME: process.env.HOME ?? '' };
  await client.connect(new StdioClientTransport({ command, args, env: { ...env, ...home } }));
  return {
    tools: async () => (await client.listTools()).tools,
    /** The tool's answer, or the sentence with which it was refused. */
    ask: async (name: string, parameters: Record<string, unknown> = {}) => {
      const { isError, content } = await client.callTool({ name, arguments: parameters });
      const [{ text }] = content as [{ text: string }];
      return isError || name === 'pair_connector' ? text : JSON.parse(text);
    },
    end: () => client.close(),
  };
}

test('every read of the connector is a tool with its parameters', async () => {
  const { addDataRoutes } = await import('../connector/data-answers.ts');
  const { TOOLS } = await import('./tools.ts');
  const connector = new Hono<ServerEnv>();
  addDataRoutes(connector);
  const reads = connector.routes.filter(({ method }) => method === 'GET').map((one) => one.path);
  expect(TOOLS.map((tool) => `/v1${tool.path}`).sort()).toEqual(reads.sort());
  for (const { path: place, parameters } of TOOLS) {
    const named = [...place.matchAll(/:(\w+)/g)].map(([, name]) => name);
    expect(Object.keys(parameters)).toEqual(expect.arrayContaining(named));
  }
});

test('an agent pairs once with the code, and its next start needs none', async () => {
  const { getCurrentPairingCode } = await import('../connector/pairing.ts');
  const configuration = await copiedServer();
  const first = await startAgent(configuration);
  expect(await first.tools()).toContainEqual(expect.objectContaining({ name: 'asc_list_apps' }));
  expect(await first.ask('asc_get_metrics')).toContain('Settings → Pairing');
  expect(await first.ask('pair_connector', { code: 'AAAA-AAAA' })).toBe(
    'Pairing code is invalid or expired.',
  );
  expect(await first.ask('pair_connector', { code: getCurrentPairingCode() })).toContain('Paired');
  const asked = { appId: '12/3', from: '2026-01-05', to: '2026-01-06' };
  expect(await first.ask('asc_get_app_metrics', asked)).toMatchObject(asked);
  await first.end();

  const next = await startAgent(configuration);
  expect(await next.ask('asc_list_metric_apps')).toEqual([]);
  expect(await next.ask('asc_list_apps')).toContain('No App Store Connect credentials');
  await next.end();
});

test('what is routed to the cloud is asked there, and the rest here', async () => {
  const agent = await startAgent(await copiedServer(' orv_key '));
  expect(await agent.ask('google_play_get_daily_vitals', { from: '2026-01-05' })).toEqual({
    asked: { from: '2026-01-05' },
  });
  expect(await agent.ask('asc_list_metric_apps')).toEqual([]);
  cloud.fail({ on: 'routing', status: 503 });
  expect(await agent.ask('google_play_get_daily_vitals')).toEqual([]);
  await agent.end();
});

test('without the application, the agent asks for it', async () => {
  const agent = await startAgent(await copiedServer());
  server.close();
  server.closeAllConnections();
  expect(await agent.ask('asc_list_metric_apps')).toContain('Start Orvanta Desktop');
  await agent.end();
});
