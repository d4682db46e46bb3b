/**
 * The server of the pages, on a free loopback port. It listens before most of the application is
 * loaded, because the browser must know the port to start; requests wait until somebody can answer.
 */

import { once } from 'node:events';
import type { RequestListener, Server } from 'node:http';
import type { AddressInfo, Server as DoorServer, Socket } from 'node:net';
import type { MiddlewareHandler } from 'hono';
import type { UgcLocalReply } from '#bridge/ugc.ts';
import type { PageSettings } from '#bridge/wire.ts';
import { createAccess, type PageAccess } from './access.ts';
import type { BridgeServer } from './bridge-server.ts';

export type PageSource = {
  /** The HTML behind a path, or null where there is no page. */
  html: (path: string) => Promise<string | null>;
  /** Scripts, styles and pictures. */
  files: MiddlewareHandler;
  /** Set on the inline scripts of the development server. */
  nonce?: string;
};

type MediaFile = { path: string; mimeType: string };

/** A file that a page sends, as it comes in. */
export type MediaUpload = {
  name: string;
  contentType: string;
  folderId: string | null;
  /** As announced; null when the page doesn't say. */
  sizeBytes: number | null;
  body: AsyncIterable<Uint8Array>;
};

type TakeMedia = (upload: MediaUpload) => Promise<UgcLocalReply>;

export type ReadyApplication = {
  settings: PageSettings;
  /** Addresses that pages may call. */
  services: readonly string[];
};

/** Returns what the other start prints, or null to make it wait until this one has ended. */
export type Activate = () => string | null;

/** What the routes answer with: some of it is known only after the server listens. */
export type Served = {
  access: PageAccess;
  bridge: BridgeServer;
  pages: () => Promise<PageSource>;
  /** Pages that ask before the application is ready wait for it. A text says why it can't start. */
  application: Promise<ReadyApplication | string>;
  cookieOnItsWay: Promise<void> | null;
  activation: { secret: string; activate: Activate } | null;
  findMedia: (id: string) => Promise<MediaFile | null>;
  takeMedia: TakeMedia | null;
  /** Tells the connected pages that the application quits. */
  closeSockets: () => void;
};

export type PageServer = {
  port: number;
  access: PageAccess;
  http: Server;
  /** The address of a window's page for a browser outside the shell: good for one visit. */
  newAddress: (path: string) => string;
  /** Lets the pages in, or shows them the sentence that says why the application can't start. */
  open: (application: ReadyApplication | string) => void;
  /** The shell's browser asks for its page before it has the cookie: that request waits. */
  expectCookie: (isSet: Promise<void>) => void;
  serveMedia: (find: Served['findMedia']) => void;
  acceptMedia: (take: TakeMedia) => void;
  /** Answers a further start of the application, known by the secret. */
  serveActivation: (secret: string, activate: Activate) => void;
  close: () => Promise<void>;
};

/** Listens before the page server has loaded. */
export type Door = {
  server: DoorServer;
  /** Who has called meanwhile; nobody has read from them. */
  callers: readonly Socket[];
};

/** Its files may be replaced while it starts. */
const NOT_LOADED = 'Orvanta Desktop could not load its pages: end it, then start it again.';

export async function startPageServer(
  bridge: BridgeServer,
  pages: () => Promise<PageSource>,
  door?: Door,
): Promise<PageServer> {
  // An import would run the module's getters, and with them load all of its web clients first.
  const { createServer } = process.getBuiltinModule('node:http');
  let answer: Promise<RequestListener> | null = null;
  const loadRoutes = () => {
    answer ??= import('./page-routes.ts').then(({ answerWith }) => answerWith(http, served));
    return answer;
  };
  const http = createServer(async (request, response) => {
    const answerRequest = await loadRoutes().catch(() => null);
    if (answerRequest) return answerRequest(request, response);
    response.writeHead(500, { 'Content-Type': 'text/plain; charset=utf-8' }).end(NOT_LOADED);
  });
  if (door) http.listen(door.server);
  else http.listen(0, '127.0.0.1');
  await once(http, 'listening');
  for (const caller of door?.callers ?? []) {
    http.emit('connection', caller);
    caller.resume();
  }

  const { port } = http.address() as AddressInfo;
  const application = Promise.withResolvers<ReadyApplication | string>();
  const access = createAccess(port);
  const served: Served = {
    access,
    bridge,
    pages,
    application: application.promise,
    cookieOnItsWay: null,
    activation: null,
    findMedia: async () => null,
    takeMedia: null,
    closeSockets: () => undefined,
  };
  return {
    port,
    access,
    http,
    newAddress: (path) => `http://${access.host}${path}?key=${access.newKey()}`,
    open: (ready) => {
      application.resolve(ready);
      // The browser is still coming up.
      void loadRoutes();
    },
    expectCookie: (isSet) => {
      served.cookieOnItsWay = isSet;
      isSet.catch(() => {
        if (served.cookieOnItsWay === isSet) served.cookieOnItsWay = null;
      });
    },
    serveMedia: (find) => {
      served.findMedia = find;
    },
    acceptMedia: (take) => {
      served.takeMedia = take;
    },
    serveActivation: (secret, activate) => {
      served.activation = { secret, activate };
    },
    close: async () => {
      const closed = once(http, 'close');
      served.closeSockets();
      http.close();
      http.closeAllConnections();
      await closed;
    },
  };
}
