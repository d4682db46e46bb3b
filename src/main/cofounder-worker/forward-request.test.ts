import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test, vi } from 'vitest';
import { createBridgeServer } from '#shell/bridge-server.ts';
import { forwardRequest } from './forward-request.ts';
import type { RunningWorker } from './worker-process.ts';

const server = createServer(async (request, response) => {
  const body = Buffer.concat(await request.toArray()).toString('utf8');
  response.end(JSON.stringify({ method: request.method, body }));
});
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
afterAll(() => server.close());

function forward(request: object) {
  const { port } = server.address() as AddressInfo;
  const worker = { url: `http://127.0.0.1:${port}`, token: 'a', tokenHeader: 'x-token' };
  return forwardRequest(worker as RunningWorker, request as never);
}

test.each([
  ['DELETE', {}, '{}'],
  ['DELETE', undefined, ''],
  ['POST', { name: 'Änne' }, '{"name":"Änne"}'],
])('a %s with %j arrives whole', async (method, body, received) => {
  const reply = await forward({ method, path: '/x', ...(body && { body }) });
  expect(reply).toEqual({ ok: true, status: 200, data: { method, body: received } });
});

test('a large body and its large answer pass through the bridge without being parsed', async () => {
  const bridge = createBridgeServer();
  bridge.handle('forward', (_, [request]) => forward(Object(request)));
  const sent: (string | Buffer)[] = [];
  const page = bridge.connect('/', 'one');
  page.onOpen?.(new Event('open'), { send: (data: Buffer) => sent.push(data) } as never);
  const receive = (data: unknown) => page.onMessage?.({ data } as never, {} as never);
  const ask = (id: number, pieces: number) => {
    const args = [{ method: 'POST', path: '/x' }];
    receive(JSON.stringify({ kind: 'request', id, channel: 'forward', args, pieces }));
  };

  const body = Buffer.from(JSON.stringify({ names: 'Änne 🎉 '.repeat(40_000) }));
  const parse = vi.spyOn(JSON, 'parse');
  for (let from = 0; from < body.length; from += 99_999) {
    const piece = Buffer.concat([Buffer.from([7, 0, 0, 0]), body.subarray(from, from + 99_999)]);
    receive(new Uint8Array(piece).buffer);
  }
  ask(7, Math.ceil(body.length / 99_999));
  await vi.waitUntil(() => typeof sent.at(-1) === 'string');
  expect(parse).toHaveBeenCalledOnce();
  const pieces = sent.filter((data) => typeof data !== 'string');
  expect(JSON.parse(String(sent.at(-1)))).toEqual({
    kind: 'reply',
    id: 7,
    result: { ok: true, status: 200 },
    pieces: pieces.length,
  });
  expect(pieces.every((piece) => piece.readUInt32LE() === 7)).toBe(true);
  const answer = Buffer.concat(pieces.map((piece) => piece.subarray(4))).toString('utf8');
  expect(JSON.parse(answer)).toEqual({ method: 'POST', body: String(body) });

  ask(8, 1);
  await vi.waitUntil(() => String(sent.at(-1)).includes('"id":8'));
  expect(sent.at(-1)).toContain('INTERRUPTED');
  const { data } = await forward({ method: 'POST', path: '/x', body: JSON.parse(String(body)) });
  expect(data).toEqual({ method: 'POST', body: String(body) });
});
