/** What the page server answers: the pages, the bridge's socket and script, and the media files. */

import type { RequestListener, Server } from 'node:http';
import { finished } from 'node:stream/promises';
import { createAdaptorServer, type HttpBindings, upgradeWebSocket } from '@hono/node-server';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { html } from 'hono/html';
import { WebSocketServer } from 'ws';
import { MEDIA_PATH } from '#bridge/media.ts';
import { connectPage } from '#bridge/page-client.ts';
import { MEDIA_UPLOAD_PATH } from '#bridge/ugc.ts';
import { createLogger } from '#node/logger.ts';
import { isSameText } from '#node/same-text.ts';
import { PAGE_HOST } from './browser-launch.ts';
import { contentPolicy } from './content-policy.ts';
import type { Served } from './page-server.ts';

const log = createLogger('pages');

const LARGEST_MESSAGE_BYTES = 64 * 1024 * 1024;

/** Also takes the server's sockets; its requests come through the returned function. */
export function answerWith(http: Server, served: Served): RequestListener {
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: LARGEST_MESSAGE_BYTES,
    perMessageDeflate: false,
  });
  served.closeSockets = () => {
    for (const socket of sockets.clients) socket.close(1001);
  };
  let listener: RequestListener = () => undefined;
  createAdaptorServer({
    fetch: routes(served).fetch,
    websocket: { server: sockets },
    createServer: ((_: object, answer: RequestListener) => {
      listener = answer;
      return http;
    }) as never,
  });
  return listener;
}

function routes(served: Served) {
  const { access, bridge, application } = served;
  const app = new Hono<{ Bindings: HttpBindings }>();

  app.onError((error, c) => {
    log.error(`${c.req.method} ${c.req.path} failed`, error);
    return c.text('The page could not be served: see the log.', 500);
  });
  app.use(async (c, next) =>
    access.isOwnHost(c.req.header('host')) ? next() : c.text('Unknown host.', 403),
  );
  app.use(async (c, next) => {
    await next();
    c.header('X-Content-Type-Options', 'nosniff');
    c.header('Referrer-Policy', 'no-referrer');
    c.header('Cross-Origin-Resource-Policy', 'same-origin');
  });
  app.post('/activate', (c) => {
    const { activation } = served;
    if (!activation || !isSameText(c.req.header('authorization') ?? '', activation.secret)) {
      return c.text('Unknown key.', 403);
    }
    const answer = activation.activate();
    return answer === null ? c.text('Quitting.', 503) : c.text(answer);
  });

  app.use(async (c, next) => {
    const key = c.req.query('key');
    if (key !== undefined && access.redeem(key)) {
      setCookie(c, access.cookieName, access.cookieValue, { httpOnly: true, sameSite: 'Strict' });
      return c.redirect(c.req.path);
    }
    if (access.admits(getCookie(c, access.cookieName))) {
      // On a busy machine a request that was sent before it had the cookie is read long after.
      if (c.req.header('host') === PAGE_HOST) served.cookieOnItsWay = null;
      return next();
    }
    if (served.cookieOnItsWay) {
      await served.cookieOnItsWay;
      return c.redirect(c.req.path);
    }
    return c.text(
      'This address has been used, or belongs to an earlier start. Run `npm start` again for a fresh one.',
      403,
    );
  });

  const isOwnOrigin = (origin = '') =>
    origin.startsWith('http://') && access.isOwnHost(origin.slice('http://'.length));

  app.get('/bridge/*', async (c, next) => {
    if (!isOwnOrigin(c.req.header('origin'))) return c.text('Unknown origin.', 403);
    const connect = upgradeWebSocket(() =>
      bridge.connect(c.req.path.slice('/bridge'.length), c.req.query('page') ?? ''),
    );
    return connect(c, next);
  });

  app.get('/bridge.js', async (c) => {
    const ready = await application;
    if (typeof ready === 'string') return c.notFound();
    c.header('Content-Type', 'text/javascript; charset=utf-8');
    c.header('Cache-Control', 'no-store');
    return c.body(`(${connectPage})(${JSON.stringify(bridge.answered(ready.settings))});`);
  });

  app.post(MEDIA_UPLOAD_PATH, async (c) => {
    if (!isOwnOrigin(c.req.header('origin'))) return c.text('Unknown origin.', 403);
    if (!served.takeMedia) return c.notFound();
    const { name = '', folderId = null } = c.req.query();
    const { incoming } = c.env;
    const reply = await served.takeMedia({
      name,
      folderId,
      contentType: c.req.header('content-type') ?? '',
      sizeBytes: Number(c.req.header('content-length')) || null,
      body: incoming.iterator({ destroyOnReturn: false }),
    });
    // A browser reads no refusal before it has sent the whole file.
    if (!incoming.readableEnded) await finished(incoming.resume()).catch(() => undefined);
    return c.json(reply);
  });

  app.get(`${MEDIA_PATH}:id`, async (c, next) => {
    const file = await served.findMedia(c.req.param('id'));
    if (!file) return c.notFound();
    const response = await serveStatic({ path: file.path })(c, next);
    if (!response) return c.notFound();
    response.headers.set('Content-Type', file.mimeType);
    response.headers.set('Accept-Ranges', 'bytes');
    response.headers.set('Cache-Control', 'private, max-age=3600');
    // These files come from elsewhere: opened by itself, one must not act as a page of the application.
    response.headers.set('Content-Security-Policy', 'sandbox');
    return response;
  });

  app.use(async (c, next) => {
    const ready = await application;
    if (typeof ready === 'string') return c.html(failurePage(ready), 503);
    const source = await served.pages();
    const asksForPage = c.req.header('accept')?.includes('text/html');
    const page = asksForPage ? await source.html(c.req.path) : null;
    if (page === null) return source.files(c, next);
    const { services } = ready;
    c.header('Content-Security-Policy', contentPolicy({ services, nonce: source.nonce }));
    c.header('Permissions-Policy', 'camera=(), geolocation=(), microphone=(self)');
    c.header('Cache-Control', 'no-store');
    return c.html(page.replace('<head>', '<head><script src="/bridge.js"></script>'));
  });
  return app;
}

const failurePage = (sentence: string) => html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <title>Orvanta Desktop</title>
    <style>
      body { margin: 0; min-height: 100vh; display: grid; place-content: center; gap: 12px;
        padding: 0 15vw; font: 14px/1.5 system-ui, sans-serif; color: #f4f4f6; background: #030304 }
      h1 { margin: 0; font-size: 18px }
      p { margin: 0; color: #a1a1ac; white-space: pre-wrap }
    </style>
  </head>
  <body>
    <h1>Orvanta Desktop could not start</h1>
    <p role="alert">${sentence}</p>
  </body>
</html>`;
