/**
 * The main process's side of the bridge: answers the requests of pages and pushes to them. A page
 * whose connection drops keeps its place for a while: what it is owed is sent when it comes back.
 */

import type { WSEvents } from 'hono/ws';
import type { FromPage, PageSettings, ToPage } from '#bridge/wire.ts';
import { DISK_FULL, tellsOfFullDisk } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { handOn, unreadIn, withUnread } from '#node/unread-json.ts';

const log = createLogger('bridge');

const RETURN_MS = 10_000;

/** The page closed the connection itself: its window was closed or shows another page now. */
const LEFT_CODES = new Set([1000, 1001]);

export type Page = {
  /** The path of its window, such as `/`. */
  window: string;
  push: (channel: string, payload: unknown) => void;
  onGone: (listener: () => void) => void;
};

type RequestHandler = (page: Page, args: unknown[]) => unknown;
type MessageListener = (page: Page, args: unknown[]) => void;

export type BridgeServer = {
  handle: (channel: string, handler: RequestHandler) => void;
  listen: (channel: string, listener: MessageListener) => void;
  /** Says that something here pushes on the channel, so that pages can subscribe to it. */
  offer: (channel: string) => void;
  /** Sends to every page. */
  push: (channel: string, payload: unknown) => void;
  /** The page that the user used last. */
  activePage: () => Page | null;
  /** Of the page's methods, those that something here answers. */
  answered: (settings: PageSettings) => PageSettings;
  connect: (window: string, pageId: string) => WSEvents;
};

type Deliver = (data: string | Uint8Array<ArrayBuffer>) => void;

type ConnectedPage = Page & {
  send: (message: ToPage) => void;
  sendPiece: (id: number, piece: Buffer) => void;
  attach: (deliver: Deliver) => void;
  detach: () => void;
  leave: () => void;
  /** By the requests' ids. */
  inProgress: Map<number, AbortController>;
  /** Of bodies whose requests are still to come. */
  pieces: Map<number, Buffer[]>;
};

export function createBridgeServer(): BridgeServer {
  const handlers = new Map<string, RequestHandler>();
  const listeners = new Map<string, MessageListener>();
  const offered = new Set<string>();
  const pages = new Map<string, ConnectedPage>();
  let active: ConnectedPage | null = null;

  async function answer(page: ConnectedPage, request: Extract<FromPage, { kind: 'request' }>) {
    const { id, channel, hasSignal = false } = request;
    const controller = new AbortController();
    page.inProgress.set(id, controller);
    try {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      const args = argumentsOf(page, request);
      const given = hasSignal ? [...args, controller.signal] : args;
      const result = (await handler(page, given)) ?? null;
      const unread = unreadIn(result);
      if (!unread) return page.send({ kind: 'reply', id, result });
      const { rest, pieces } = unread;
      await handOn(pieces, (piece) => page.sendPiece(id, piece));
      page.send({ kind: 'reply', id, result: rest, pieces: pieces.length });
    } catch (error) {
      log.debug(`${channel} failed`, error);
      page.send({ kind: 'failure', id, ...failureOf(error) });
    } finally {
      page.inProgress.delete(id);
    }
  }

  function receive(page: ConnectedPage, text: string): void {
    const message = parse(text);
    if (!message) {
      log.warn('a page sent what is no message of the bridge', { window: page.window });
      return;
    }
    active = page;
    if (message.kind === 'request') {
      answer(page, message);
    } else if (message.kind === 'cancel') {
      page.inProgress.get(message.id)?.abort();
    } else if (message.kind === 'resume') {
      for (const id of message.waiting) {
        if (page.inProgress.has(id)) continue;
        page.pieces.delete(id);
        page.send({ kind: 'failure', id, ...failureOf(interrupted()) });
      }
    } else {
      try {
        listeners.get(message.channel)?.(page, message.args);
      } catch (error) {
        log.error(`a message on ${message.channel} failed`, error);
      }
    }
  }

  return {
    handle: (channel, handler) => {
      if (handlers.has(channel)) throw new Error(`'${channel}' has a handler already`);
      handlers.set(channel, handler);
    },
    listen: (channel, listener) => {
      if (listeners.has(channel)) throw new Error(`'${channel}' has a listener already`);
      listeners.set(channel, listener);
    },
    offer: (channel) => offered.add(channel),
    push: (channel, payload) => {
      for (const page of pages.values()) page.push(channel, payload);
    },
    activePage: () => active ?? [...pages.values()].at(-1) ?? null,
    answered: (settings) => ({
      ...settings,
      requests: onlyWith(handlers, settings.requests),
      messages: onlyWith(listeners, settings.messages),
      subscriptions: onlyWith(offered, settings.subscriptions),
    }),
    connect: (window, pageId) => {
      const page =
        pages.get(pageId) ??
        createPage(window, () => {
          pages.delete(pageId);
          if (active === page) active = null;
        });
      pages.set(pageId, page);
      return {
        onOpen: (_, socket) => page.attach((data) => socket.send(data)),
        onMessage: ({ data }) => {
          if (data instanceof ArrayBuffer) receivePiece(page, Buffer.from(data));
          else receive(page, String(data));
        },
        onClose: (event) => (LEFT_CODES.has(event.code) ? page.leave() : page.detach()),
      };
    },
  };
}

function createPage(window: string, onLeft: () => void): ConnectedPage {
  const goneListeners: (() => void)[] = [];
  const inProgress = new Map<number, AbortController>();
  const unsent: Parameters<Deliver>[0][] = [];
  let deliver: Deliver | null = null;
  let leaving: NodeJS.Timeout | undefined;
  let hasLeft = false;

  const sendData: Deliver = (data) => {
    if (deliver) deliver(data);
    else if (!hasLeft) unsent.push(data);
  };
  const send = (message: ToPage) => sendData(JSON.stringify(message));
  const leave = () => {
    clearTimeout(leaving);
    deliver = null;
    if (hasLeft) return;
    hasLeft = true;
    unsent.length = 0;
    onLeft();
    for (const controller of inProgress.values()) controller.abort();
    for (const listener of goneListeners) listener();
  };
  return {
    window,
    inProgress,
    pieces: new Map(),
    send,
    sendPiece: (id, piece) => {
      const start = Buffer.alloc(4);
      start.writeUInt32LE(id);
      sendData(Buffer.concat([start, piece]));
    },
    leave,
    push: (channel, payload) => send({ kind: 'push', channel, payload }),
    onGone: (listener) => {
      goneListeners.push(listener);
    },
    attach: (to) => {
      clearTimeout(leaving);
      deliver = to;
      for (const data of unsent.splice(0)) to(data);
    },
    detach: () => {
      deliver = null;
      leaving = setTimeout(leave, RETURN_MS);
      leaving.unref();
    },
  };
}

function receivePiece({ pieces }: ConnectedPage, data: Buffer): void {
  const id = data.readUInt32LE();
  const before = pieces.get(id) ?? [];
  before.push(data.subarray(4));
  pieces.set(id, before);
}

function argumentsOf(page: ConnectedPage, request: Extract<FromPage, { kind: 'request' }>) {
  const { id, args, pieces: count } = request;
  if (!count) return args;
  const pieces = page.pieces.get(id) ?? [];
  page.pieces.delete(id);
  if (pieces.length !== count) throw interrupted();
  const [first, ...others] = args;
  return [withUnread(Object(first), 'body', pieces), ...others];
}

const interrupted = () =>
  Object.assign(new Error('The connection was interrupted. Please try again.'), {
    code: 'INTERRUPTED',
  });

function failureOf(error: unknown): { message: string; code: string | null } {
  if (!(error instanceof Error)) return { message: String(error), code: null };
  const code = (error as { code?: unknown }).code;
  const message = tellsOfFullDisk(error) ? DISK_FULL : error.message;
  return { message, code: typeof code === 'string' ? code : null };
}

function onlyWith(known: { has: (channel: string) => boolean }, methods: Record<string, string>) {
  return Object.fromEntries(Object.entries(methods).filter(([, channel]) => known.has(channel)));
}

function parse(text: string): FromPage | null {
  let message: Partial<Record<string, unknown>>;
  try {
    message = Object(JSON.parse(text));
  } catch {
    return null;
  }
  const isCall = typeof message.channel === 'string' && Array.isArray(message.args);
  const isMessage =
    (message.kind === 'request' && isCall && Number.isSafeInteger(message.id)) ||
    (message.kind === 'message' && isCall) ||
    message.kind === 'cancel' ||
    (message.kind === 'resume' && Array.isArray(message.waiting));
  return isMessage ? (message as FromPage) : null;
}
