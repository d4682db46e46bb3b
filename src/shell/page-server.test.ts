import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import type { Context } from 'hono';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pageAddressOf } from '#bridge/media.ts';
import { createBridgeServer } from './bridge-server.ts';
import { PAGE_HOST } from './browser-launch.ts';
import { type Door, type PageServer, startPageServer } from './page-server.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'page-server-'));
let server: PageServer;

const start = (door?: Door) => {
  const pages = async () => ({
    html: async () => '<html><head></head></html>',
    files: async (c: Context) => c.notFound(),
  });
  return startPageServer(createBridgeServer(), pages, door);
};
beforeEach(async () => {
  server = await start();
});
afterEach(() => server.close());

/** Asks as the application's own page does. */
async function ask(place: string, headers: Record<string, string> = {}) {
  const { port, access } = server;
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const own = { host: access.host };
    const cookie = `${access.cookieName}=${access.cookieValue}`;
    request({ port, path: place, headers: { ...own, cookie, ...headers } }, resolve)
      .on('error', reject)
      .end();
  });
  const { statusCode: status, headers: given } = response;
  return { status, headers: given, body: await text(response) };
}

test('a browser that asks before the pages can be served gets its answer', async () => {
  const callers: Socket[] = [];
  const early = createServer({ pauseOnConnect: true }, (caller) => callers.push(caller));
  await once(early.listen(0, '127.0.0.1'), 'listening');
  const { port } = early.address() as AddressInfo;
  const answer = fetch(`http://127.0.0.1:${port}/`);
  await vi.waitUntil(() => callers.length > 0);
  const late = await start({ server: early, callers });
  expect((await answer).status).toBeGreaterThan(0);
  await late.close();
});

test('media files are served in parts, and to the own pages only', async () => {
  const file = path.join(folder, 'clip');
  writeFileSync(file, '0123456789');
  server.serveMedia(async (id) => (id === 'clip' ? { path: file, mimeType: 'video/mp4' } : null));
  const place = pageAddressOf('orvanta-media://asset/clip');
  const whole = await ask(place);
  expect(whole).toMatchObject({ status: 200, body: '0123456789' });
  expect(whole.headers).toMatchObject({ 'content-type': 'video/mp4', 'accept-ranges': 'bytes' });

  const parts: [string, number, string, string][] = [
    ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
    ['bytes=7-', 206, '789', 'bytes 7-9/10'],
    ['bytes=-2', 206, '89', 'bytes 8-9/10'],
    ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
    ['bytes=10-', 416, '', 'bytes */10'],
  ];
  for (const [range, status, body, contentRange] of parts) {
    const part = await ask(place, { range });
    expect(part, range).toMatchObject({ status, body });
    expect(part.headers['content-range'], range).toBe(contentRange);
  }
  expect((await ask('/media/asset/other')).status).toBe(404);
  expect((await ask(place, { cookie: '' })).status).toBe(403);
});

test('what the window asked for before it had its cookie is answered, however late it is read', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const early = { host: PAGE_HOST, cookie: '' };
  server.expectCookie(Promise.resolve());
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await ask('/', early)).status).toBe(302);
  server.open('Not today.');
  expect((await ask('/', { host: PAGE_HOST })).status).toBe(503);
  expect((await ask('/', early)).status).toBe(403);
  vi.useRealTimers();
});

test('a page waits for the application, and learns why it cannot start', async () => {
  const page = ask('/', { accept: 'text/html' });
  const script = ask('/bridge.js');
  server.open('The disk is <full>.');
  expect(await page).toMatchObject({
    status: 503,
    body: expect.stringContaining('The disk is &lt;full&gt;.'),
  });
  expect((await script).status).toBe(404);
});

test('a window whose routes do not load says so, in place of staying empty', async () => {
  vi.doMock('./page-routes.ts', () => {
    throw new Error('The file is being replaced.');
  });
  vi.resetModules();
  const { startPageServer: startAnew } = await import('./page-server.ts');
  const broken = await startAnew(createBridgeServer(), () => Promise.reject());
  const answer = await fetch(`http://127.0.0.1:${broken.port}/`);
  expect(answer.status).toBe(500);
  expect(await answer.text()).toContain('start it again');
  await broken.close();
  vi.doUnmock('./page-routes.ts');
});
