import { gzipSync } from 'node:zlib';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type DemoService, type Failure, startService } from '../../demo/service.ts';
import { askedOnce, gunzipped, type RequestOptions, requestBytes, requestJson } from './request.ts';

const MEGABYTE = 2 ** 20;
let service: DemoService;
let received: { method: string; type?: string; body: string }[] = [];

beforeAll(async () => {
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/zeros', () => {
    const body = gzipSync(Buffer.alloc(8 * MEGABYTE));
    return new Response(body, { headers: { 'content-encoding': 'gzip' } });
  });
  app.get('/empty', (c) => c.body(null, 204));
  app.all('*', async (c) => {
    const type = c.req.header('content-type');
    received.push({ method: c.req.method, ...(type && { type }), body: await c.req.text() });
    return c.json({ ok: true });
  });
  service = await startService(app, (status) => ({ error: `status ${status}` }));
});
afterEach(() => {
  service.recover();
  service.requests.length = 0;
  received = [];
  vi.useRealTimers();
});
afterAll(() => service.close());

const ask = (options: RequestOptions = {}, path = '/items') =>
  requestJson({ name: 'Acme', address: service.address }, path, options);

const write = { method: 'POST', body: { a: 1 } };
const byCode: RequestOptions = { kindOf: ({ code }) => (code === 40100 ? 'rate_limit' : null) };
const page = '<html><title>Welcome to our hotel</title></html>';

test.each<[Failure[], RequestOptions, number, string | null]>([
  [[{ status: 503 }, { status: 429 }], {}, 3, null],
  [[{ cut: true }, { status: 408 }], {}, 3, null],
  [[{ status: 500, times: 9 }], {}, 3, 'unavailable'],
  [[{ status: 429, retryAfter: 3600 }], {}, 1, 'rate_limit'],
  [[{ status: 404 }], {}, 1, 'not_found'],
  [[{ status: 501 }], {}, 1, 'rejected'],
  [[{ status: 429 }], write, 2, null],
  [[{ status: 503 }], write, 1, 'unavailable'],
  [[{ cut: true }], write, 1, 'unreachable'],
  [[{ status: 503 }], { ...write, isRead: true }, 2, null],
  [[{ status: 429 }], { ...write, patience: () => null }, 1, 'rate_limit'],
  [[{ delayMs: 400 }], { timeoutMs: 100 }, 1, 'timeout'],
  [[{ status: 200, body: page }], {}, 1, 'intercepted'],
  [[{ status: 502, body: page }], {}, 2, null],
  [[{ status: 200, body: '{"code":40100}' }], byCode, 2, null],
  [[{ status: 400, body: '{"code":40100}' }], byCode, 2, null],
  [[{ status: 400, body: '{"code":7}' }], byCode, 1, 'rejected'],
])('%j with %j asks %i times and ends as %s', async (failures, options, sent, kind) => {
  for (const failure of failures) service.fail(failure);
  const answer = await ask(options).catch((error) => error);
  if (kind === null) expect(answer).toEqual({ ok: true });
  else expect(answer).toMatchObject({ name: 'ServiceError', service: 'Acme', kind });
  expect(service.requests).toHaveLength(sent);
});

test.each<[Failure, RequestOptions, boolean]>([
  [{ cut: true }, write, true],
  [{ delayMs: 400 }, { ...write, timeoutMs: 100 }, true],
  [{ status: 502 }, write, true],
  [{ status: 422 }, write, false],
  [{ status: 429, times: 9 }, { ...write, patience: () => null }, false],
  [{ cut: true, times: 9 }, {}, false],
  [{ cut: true }, { ...write, ...askedOnce }, false],
])('after %j to %j the outcome is unknown: %s', async (failure, options, isOutcomeUnknown) => {
  service.fail(failure);
  await expect(ask(options)).rejects.toMatchObject({
    isOutcomeUnknown,
    message: isOutcomeUnknown
      ? "It isn't known whether this was done. Look at Acme before you try again."
      : expect.not.stringContaining('known'),
  });
});

test('a service that can not be reached is named', async () => {
  const nobody = { name: 'Acme', address: 'http://127.0.0.1:2' };
  for (const request of [{ patience: () => null }, write]) {
    await expect(requestJson(nobody, '/', request)).rejects.toMatchObject({
      message: expect.stringContaining('Acme could not be reached.'),
      isOutcomeUnknown: false,
    });
  }
});

test('what is given is sent, lists as repeated parameters', async () => {
  const query = { expand: ['a', '', 'b'], limit: 0, sort: '', cursor: null, x: 2 };
  await ask({ query }, '/items?x=1');
  expect(service.requests).toEqual(['GET /items?expand=a&expand=b&limit=0&x=2']);
  await ask(write);
  await ask({ method: 'POST', body: new URLSearchParams({ a: '1' }) });
  expect(received.filter(({ type }) => type)).toEqual([
    { method: 'POST', type: 'application/json', body: '{"a":1}' },
    { method: 'POST', type: expect.stringContaining('x-www-form-urlencoded'), body: 'a=1' },
  ]);
  expect(await ask({}, '/empty')).toEqual({});
});

test('a client makes its own error, and its keys fail in their own way', async () => {
  service.fail({ status: 403 });
  const toError = ({ status, body }: { status: number | null; body: unknown }) =>
    new Error(`${status} ${JSON.stringify(body)}`);
  await expect(ask({ toError })).rejects.toThrow('403 {"error":"status 403"}');
  const headers = () => Promise.reject(new Error('no such key'));
  await expect(ask({ headers })).rejects.toThrow('no such key');
  expect(service.requests).toHaveLength(1);
});

test('a caller who gives up waits no longer', async () => {
  service.fail({ status: 429, retryAfter: 20 });
  const stop = new AbortController();
  const asked = ask({ signal: stop.signal });
  setTimeout(() => stop.abort(new Error('stopped')), 50);
  await expect(asked).rejects.toThrow('stopped');
  await expect(ask({ signal: stop.signal })).rejects.toThrow('stopped');
  expect(service.requests).toHaveLength(1);
});

test('no answer unpacks without end', async () => {
  const acme = { name: 'Acme', address: service.address };
  const { bytes } = await requestBytes(acme, '/zeros');
  expect(bytes).toHaveLength(8 * MEGABYTE);
  const limited = requestBytes(acme, '/zeros', { maxBytes: MEGABYTE });
  await expect(limited).rejects.toMatchObject({ kind: 'unreadable' });
  expect(gunzipped(gzipSync('text')).toString()).toBe('text');
  expect(gunzipped(Buffer.from('text')).toString()).toBe('text');
  const bomb = Buffer.concat(Array(30).fill(gzipSync(Buffer.alloc(10 * MEGABYTE))));
  expect(() => gunzipped(bomb)).toThrow('far too large');
});

test('a refusal of what is signed with a wrong clock blames the clock', async () => {
  service.fail({ status: 401, times: 2 });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  await expect(ask({ isTimed: true })).rejects.toMatchObject({ kind: 'clock' });
  await expect(ask()).rejects.toMatchObject({ kind: 'auth' });
});
