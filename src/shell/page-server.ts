/**
 * One HTTP server on a free loopback port: the pages, the bridge's socket and the media files.
 * Pages that ask before the application is ready wait for it.
 */

import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createAdaptorServer, type HttpBindings, upgradeWebSocket } from '@hono/node-server';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono, type MiddlewareHandler } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { WebSocketServer } from 'ws';
import { connectPage } from '#bridge/page-client.ts';
import type { PageSettings } from '#bridge/wire.ts';
import { createLogger } from '#node/logger.ts';
import { isSameText } from '#node/same-text.ts';
import { createAccess, isOwnHost, PAGE_HOST, type PageAccess } from './access.ts';
import type { BridgeServer } from './bridge-server.ts';
import { contentPolicy } from './content-policy.ts';

const log = createLogger('pages');

const LARGEST_MESSAGE_BYTES = 64 * 1024 * 1024;

export type PageSource = {
  /** The HTML behind a path, or null where there is no page. */
  html: (path: string) => Promise<string | null>;
  /** Scripts, styles and pictures. */
  files: MiddlewareHandler;
  /** Set on the inline scripts of the development server. */
  nonce?: string;
};

export type MediaFile = { path: string; mimeType: string };

export type ReadyApplication = {
  settings: PageSettings;
  /** Addresses that pages may call. */
  services: readonly string[];
};

export type PageServer = {
  port: number;
  access: PageAccess;
  http: Server;
  /** Lets the pages in. */
  open: (application: ReadyApplication) => void;
  /** The shell's browser asks for its page before it has the cookie: that request waits. */
  expectCookie: (isSet: Promise<void>) => void;
  serveMedia: (find: (id: string) => Promise<MediaFile | null>) => void;
  /** Answers a further start of the application, known by the secret. */
  serveActivation: (secret: string, activate: () => string) => void;
  close: () => Promise<void>;
};

export async function startPageServer(
  bridge: BridgeServer,
  pages: () => Promise<PageSource>,
): Promise<PageServer> {
  const application = Promise.withResolvers<ReadyApplication>();
  let cookieOnItsWay: Promise<void> | null = null;
  let activation: { secret: string; activate: () => string } | null = null;
  let findMedia: (id: string) => Promise<MediaFile | null> = async () => null;

  const app = new Hono<{ Bindings: HttpBindings }>();
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: LARGEST_MESSAGE_BYTES,
    perMessageDeflate: false,
  });
  const http = createAdaptorServer({
    fetch: app.fetch,
    websocket: { server: sockets },
  }) as Server;
  const port = await listen(http);
  const access = createAccess(port);

  app.onError((error, c) => {
    log.error(`${c.req.method} ${c.req.path} failed`, error);
    return c.text('The page could not be served: see the log.', 500);
  });
  app.use(async (c, next) =>
    isOwnHost(c.req.header('host'), port) ? next() : c.text('Unknown host.', 403),
  );
  app.use(async (c, next) => {
    await next();
    c.header('X-Content-Type-Options', 'nosniff');
    c.header('Referrer-Policy', 'no-referrer');
    c.header('Cross-Origin-Resource-Policy', 'same-origin');
  });
  app.post('/activate', (c) =>
    activation && isSameText(c.req.header('authorization') ?? '', activation.secret)
      ? c.text(activation.activate())
      : c.text('Unknown key.', 403),
  );

  app.use(async (c, next) => {
    const key = c.req.query('key');
    if (key !== undefined && access.redeem(key)) {
      setCookie(c, access.cookieName, access.cookieValue, { httpOnly: true, sameSite: 'Strict' });
      return c.redirect(c.req.path);
    }
    if (access.admits(getCookie(c, access.cookieName))) return next();
    if (cookieOnItsWay) {
      await cookieOnItsWay;
      return c.redirect(c.req.path);
    }
    return c.text(
      'This address has been used, or belongs to an earlier start. Run `npm start` again for a fresh one.',
      403,
    );
  });

  app.get('/bridge/*', async (c, next) => {
    const origin = c.req.header('origin');
    const host = origin?.startsWith('http://') ? origin.slice('http://'.length) : undefined;
    if (!isOwnHost(host, port)) return c.text('Unknown origin.', 403);
    const connect = upgradeWebSocket(() =>
      bridge.connect(c.req.path.slice('/bridge'.length), c.req.query('page') ?? ''),
    );
    return connect(c, next);
  });

  app.get('/bridge.js', async (c) => {
    const settings = bridge.answered((await application.promise).settings);
    c.header('Content-Type', 'text/javascript; charset=utf-8');
    c.header('Cache-Control', 'no-store');
    return c.body(`(${connectPage})(${JSON.stringify(settings)});`);
  });

  app.get('/media/asset/:id', async (c, next) => {
    const file = await findMedia(c.req.param('id'));
    if (!file) return c.notFound();
    const response = await serveStatic({ path: file.path })(c, next);
    response?.headers.set('Content-Type', file.mimeType);
    return response ?? c.notFound();
  });

  app.use(async (c, next) => {
    const { services } = await application.promise;
    const source = await pages();
    const asksForPage = c.req.header('accept')?.includes('text/html');
    const html = asksForPage ? await source.html(c.req.path) : null;
    if (html === null) return source.files(c, next);
    c.header('Content-Security-Policy', contentPolicy({ services, nonce: source.nonce }));
    c.header('Permissions-Policy', 'camera=(), geolocation=(), microphone=(self)');
    c.header('Cache-Control', 'no-store');
    return c.html(html.replace('<head>', '<head><script src="/bridge.js"></script>'));
  });

  return {
    port,
    access,
    http,
    serveActivation: (secret, activate) => {
      activation = { secret, activate };
    },
    open: application.resolve,
    expectCookie: (isSet) => {
      cookieOnItsWay = isSet;
      // A request sent just before may still be read just after.
      const settle = () => setTimeout(() => (cookieOnItsWay = null), 1000).unref();
      isSet.then(settle, settle);
    },
    serveMedia: (find) => {
      findMedia = find;
    },
    close: () => {
      for (const socket of sockets.clients) socket.close(1001);
      return new Promise((resolve) => {
        http.close(() => resolve());
        http.closeAllConnections();
      });
    },
  };
}

/** The address that the page server gives a window's page, for browsers outside the shell. */
export function addressWithKey(server: PageServer, path: string): string {
  return `http://${PAGE_HOST}:${server.port}${path}?key=${server.access.newKey()}`;
}

function listen(http: Server): Promise<number> {
  return new Promise((resolve, reject) => {
    http.once('error', reject);
    http.listen(0, '127.0.0.1', () => resolve((http.address() as AddressInfo).port));
  });
}
