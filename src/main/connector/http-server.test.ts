import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../demo/app-store-connect.ts';
import { createCompany } from '../../../demo/company.ts';
import { type GooglePlayService, startGooglePlay } from '../../../demo/google-play.ts';
import type { AnswerData } from './http-server.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'connector-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'connector-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

const company = createCompany({ days: 20 });
let apple: AppStoreConnectService;
let google: GooglePlayService;
let server: Server;
const answer = vi.fn<AnswerData>();
let pairing: typeof import('./pairing.ts');
let port = 0;
let token = '';

beforeAll(async () => {
  const free = createServer().listen(0, '127.0.0.1');
  await once(free, 'listening');
  port = (free.address() as AddressInfo).port;
  free.close();
  vi.stubEnv('ORVANTA_CONNECTOR_PORT', String(port));
  apple = await startAppStoreConnect(company);
  google = await startGooglePlay(company);
  for (const [name, value] of Object.entries({ ...apple.variables, ...google.variables })) {
    vi.stubEnv(name, value);
  }
  pairing = await import('./pairing.ts');
  const { startServer } = await import('./http-server.ts');
  const { answerData } = await import('./data-answers.ts');
  server = startServer(answer.mockImplementation(answerData));
  await once(server, 'listening');
});
afterAll(async () => {
  server.close();
  await Promise.all([apple.close(), google.close()]);
});

type Reply = {
  status: number;
  headers: Record<string, unknown>;
  // biome-ignore lint/suspicious/noExplicitAny: replies are read as a client reads them
  body: any;
};

/** As any program on the machine can ask, with whatever headers it likes. */
function ask(
  method: string,
  place: string,
  { json, ...headers }: Record<string, string> & { json?: string } = {},
): Promise<Reply> {
  const type = json === undefined ? {} : { 'content-type': 'application/json' };
  return new Promise((resolve, reject) => {
    const call = request(
      { host: '127.0.0.1', port, method, path: place, headers: { ...type, ...headers } },
      async (response) => {
        let text = '';
        for await (const part of response) text += part;
        const isJson = String(response.headers['content-type']).startsWith('application/json');
        const body = isJson ? JSON.parse(text) : text;
        resolve({ status: response.statusCode ?? 0, headers: response.headers, body });
      },
    );
    call.on('error', reject);
    call.end(json);
  });
}

const paired = () => ({ authorization: `Bearer ${token}` });
const pair = (code: string) => ask('POST', '/v1/pair', { json: JSON.stringify({ code }) });

test('nothing but its health is told before a program is paired', async () => {
  expect(await ask('GET', '/health')).toMatchObject({
    status: 200,
    body: { status: 'ok', service: 'orvanta-connector', paired: false, credentials: 'none' },
  });
  const guarded = ['/health/', '/v1/connect/metrics', '/v1/pairing/code', '/nowhere'];
  for (const place of guarded) {
    expect(await ask('GET', place), place).toMatchObject({
      status: 401,
      body: { error: { code: 'PAIRING_REQUIRED' } },
    });
  }
  expect((await ask('GET', '/v1/pair')).status).toBe(404);
  expect(answer).not.toHaveBeenCalled();
  expect((await ask('POST', '/v1/pair')).body.error.code).toBe('CODE_REQUIRED');
  expect((await pair('   ')).body.error.code).toBe('CODE_INVALID');
  const reply = await pair(pairing.getCurrentPairingCode() ?? '');
  token = reply.body.data.token;
  expect((await ask('GET', '/health')).body.paired).toBe(true);
  const { body } = await ask('GET', '/v1/pairing/code', paired());
  expect(body.data.code).toBe(pairing.getCurrentPairingCode());
  for (const authorization of [`bearer ${token}`, token, `Bearer ${token}x`, 'Bearer ']) {
    expect((await ask('GET', '/v1/pairing/code', { authorization })).status).toBe(401);
  }
  for (let attempt = 0; attempt < 8; attempt += 1) await pair('AAAA-AAAA');
  expect(await pair('AAAA-AAAA')).toMatchObject({
    status: 429,
    body: { error: { code: 'RATE_LIMITED' } },
  });
});

test.each([
  ['127.0.0.1:PORT', 200],
  ['localhost:PORT', 200],
  ['LOCALHOST:PORT', 421],
  ['127.0.0.1', 421],
  ['orvanta.evil.example:PORT', 421],
])('a request for the host %s is answered %i', async (host, status) => {
  const reply = await ask('GET', '/health', { host: host.replace('PORT', String(port)) });
  expect(reply.status).toBe(status);
});

test('pages of known origins may read replies, refusals too, and ask before', async () => {
  const origin = 'http://localhost:3000';
  const before = await ask('OPTIONS', '/v1/connect/metrics', { origin });
  expect(before).toMatchObject({
    status: 204,
    body: '',
    headers: {
      'access-control-allow-origin': origin,
      'access-control-allow-headers': 'Authorization,Content-Type',
      'access-control-allow-private-network': 'true',
      vary: 'Origin',
    },
  });
  const refused = await ask('GET', '/v1/connect/metrics', { origin });
  expect(refused.status).toBe(401);
  expect(refused.headers['access-control-allow-origin']).toBe(origin);
  for (const other of ['http://localhost:3001', 'null', 'https://evil.example']) {
    const foreign = await ask('OPTIONS', '/v1/connect/metrics', { origin: other });
    expect(foreign.status).toBe(204);
    expect(foreign.headers).not.toHaveProperty('access-control-allow-origin');
  }
});

test('without accounts, lookups and syncs say what is missing', async () => {
  const lookup = await ask('GET', '/v1/connect/apps', paired());
  expect(lookup).toMatchObject({ status: 400, body: { error: { code: 'REQUEST_FAILED' } } });
  const sync = await ask('POST', '/v1/sync/asc-metrics', { ...paired(), json: '{"days":3}' });
  expect(sync).toMatchObject({ status: 400, body: { error: { code: 'SYNC_FAILED' } } });
  expect(sync.body.error.message).toBe(lookup.body.error.message);
  expect((await ask('POST', '/v1/sync', { ...paired(), json: '{"days":' })).status).toBe(400);
});

test('paired programs look up the stores, sync and read what is stored', async () => {
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT } = await import(
    '#main/databases/connector-store.ts'
  );
  const blob = {
    appStoreConnect: apple.credentials,
    googlePlay: { serviceAccountJson: google.serviceAccountJson },
  };
  const text = Buffer.from(JSON.stringify(blob)).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
  const read = async (place: string) => (await ask('GET', place, paired())).body.data;

  const [app] = company.apps;
  const apps = await read('/v1/connect/apps?limit=2&cursor=&bundleId=a&bundleId=b');
  expect(apps.data).toHaveLength(2);
  const missing = await ask('GET', '/v1/connect/apps/12%2F3', paired());
  expect(missing).toMatchObject({ status: 404, body: { error: { code: 'NOT_FOUND' } } });

  const days = { ...paired(), json: '{"days":"5"}' };
  const synced = await ask('POST', '/v1/sync/google-play-vitals', days);
  expect(synced.body.data).toMatchObject({ ok: true, days: 5, packages: 1 });
  const vitals = await read(`/v1/connect/google-play/vitals-daily?from=&to=${isoDaysAgo(0)}`);
  expect(vitals).toHaveLength(synced.body.data.rows);
  // Google tells of a day some days later.
  expect(await read('/v1/connect/google-play/vitals-daily?days=1')).toHaveLength(1);

  const place = `/v1/connect/google-play/apps/${app?.packageName}/vitals`;
  const live = await read(`${place}/crash?days=3&metrics=,%20userPerceivedCrashRate%20`);
  expect(live.rows).toHaveLength(3);
  expect(live.rows[0].metrics).toHaveLength(1);
  const [year, month, day] = isoDaysAgo(5).split('-').map(Number);
  const endTime = { year, month, day };
  const own = JSON.stringify({ timelineSpec: { startTime: live.rows[0].startTime, endTime } });
  const headers = { ...paired(), json: own, 'content-length': String(own.length) };
  for (const [method, end] of [
    ['GET', ''],
    ['POST', '/query'],
  ] as const) {
    expect((await ask(method, `${place}/crash${end}`, headers)).body.data.rows).toEqual([]);
  }
  const unknown = await ask('GET', `${place}/speed`, paired());
  expect(unknown).toMatchObject({ status: 400, body: { error: { code: 'INVALID_METRIC_SET' } } });

  await ask('POST', '/v1/sync/asc-analytics', { ...paired(), json: '{"days":4}' });
  const overview = await read('/v1/connect/metrics?days=1');
  const newest = { from: isoDaysAgo(2), to: isoDaysAgo(2) };
  expect(overview).toMatchObject({ ...newest, visits: newest, totals: { downloads: null } });
  expect(overview.apps).toHaveLength(3);
  expect(overview.totals.impressions).toBeGreaterThan(0);
  const may = await read('/v1/connect/metrics/subscriptions?from=2026-05-01&to=2026-05-31');
  expect(may.totals).toMatchObject({ mrr_usd: null, paying_subscribers: null, trial_starts: null });
  expect(await read('/v1/connect/credentials/status')).toEqual({
    source: 'local',
    connected: true,
    hasVendorNumber: true,
    credentialsBackend: 'file',
    syncedApps: 0,
    hasSyncedMetrics: false,
    keyId: apple.credentials.keyId,
    updatedAt: null,
  });
  expect(await read('/v1/connect/apple-ads/profitability?level=ADGROUP')).toMatchObject({
    level: 'keyword',
    rows: [],
    insights: expect.anything(),
  });
});
