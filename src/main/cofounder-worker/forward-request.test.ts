import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import { forwardRequest } from './forward-request.ts';
import type { RunningWorker } from './worker-process.ts';

const server = createServer(async (request, response) => {
  const body = Buffer.concat(await request.toArray()).toString('utf8');
  response.end(JSON.stringify({ method: request.method, body }));
});
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
afterAll(() => server.close());

test.each([
  ['DELETE', {}, '{}'],
  ['DELETE', undefined, ''],
  ['POST', { name: 'Änne' }, '{"name":"Änne"}'],
])('a %s with %j arrives whole', async (method, body, received) => {
  const { port } = server.address() as AddressInfo;
  const worker = { url: `http://127.0.0.1:${port}`, token: 'a', tokenHeader: 'x-token' };
  const request = { method, path: '/x', ...(body && { body }) };
  const reply = await forwardRequest(worker as RunningWorker, request as never);
  expect(reply).toEqual({ ok: true, status: 200, data: { method, body: received } });
});
