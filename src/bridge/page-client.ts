/**
 * The page's side of the bridge. The page server sends the text of this one function ahead of the
 * page's own scripts, so nothing outside its braces exists where it runs.
 */

import type { FromPage, PageSettings, ToPage } from './wire.ts';

export function connectPage(settings: PageSettings): void {
  const GONE = 'Orvanta Desktop has quit. Start it again to go on.';
  const GONE_AFTER_MS = 3000;
  const RETRY_MS = 250;
  /** A notice lies over the page's own header. */
  const NOTICE_MS = 10_000;
  const LARGE_CHARS = 200_000;
  const PIECE_BYTES = 64 * 1024;

  const address = new URL(`/bridge${location.pathname}`, location.href);
  address.protocol = address.protocol.replace('http', 'ws');
  address.searchParams.set('page', crypto.randomUUID());

  type Waiting = {
    resolve: (result: unknown) => void;
    reject: (error: Error) => void;
    pieces: ArrayBuffer[];
  };
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const unsent: (string | Blob)[] = [];
  let socket: WebSocket | null = null;
  let lastId = 0;
  let lostAt: number | null = null;
  let isGone = false;

  function connect(): void {
    const attempt = new WebSocket(address);
    attempt.binaryType = 'arraybuffer';
    attempt.onopen = () => {
      socket = attempt;
      for (const data of unsent.splice(0)) attempt.send(data);
      if (lostAt !== null) transmit({ kind: 'resume', waiting: [...waiting.keys()] });
      lostAt = null;
      isGone = false;
      showNotice(null);
    };
    attempt.onmessage = ({ data }) => {
      if (typeof data === 'string') receive(JSON.parse(data) as ToPage);
      else waiting.get(new DataView(data).getUint32(0, true))?.pieces.push(data.slice(4));
    };
    attempt.onclose = ({ code }) => {
      socket = null;
      lostAt ??= Date.now();
      const hasQuit = code === 1001;
      if (!isGone && (hasQuit || Date.now() - lostAt > GONE_AFTER_MS)) giveUp();
      setTimeout(connect, isGone ? 2000 : RETRY_MS);
    };
  }

  function giveUp(): void {
    isGone = true;
    unsent.length = 0;
    for (const request of waiting.values()) request.reject(new Error(GONE));
    waiting.clear();
    showNotice(GONE);
  }

  function transmit(message: FromPage): void {
    send(JSON.stringify(message));
  }

  function send(data: string | Blob): void {
    if (socket?.readyState === WebSocket.OPEN) socket.send(data);
    else unsent.push(data);
  }

  function receive(message: ToPage): void {
    if (message.kind === 'push') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) listener(message.payload);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'failure') {
      request?.reject(Object.assign(new Error(message.message), { code: message.code }));
    } else {
      request?.resolve(wholeResult(message, request.pieces));
    }
  }

  async function wholeResult(
    { result, pieces: count = 0 }: Extract<ToPage, { kind: 'reply' }>,
    pieces: ArrayBuffer[],
  ): Promise<unknown> {
    if (pieces.length !== count) {
      const interrupted = new Error('The connection was interrupted. Please try again.');
      throw Object.assign(interrupted, { code: 'INTERRUPTED' });
    }
    if (count === 0) return result;
    return { ...Object(result), data: await new Response(new Blob(pieces)).json() };
  }

  /** A large body goes ahead. */
  function sendLargeBody(id: number, args: unknown[]): { args: unknown[]; pieces?: number } {
    const [first, ...others] = args;
    const text = JSON.stringify(Object(first).body) ?? '';
    if (text.length < LARGE_CHARS) return { args };
    const body = new Blob([text]);
    let pieces = 0;
    for (let from = 0; from < body.size; from += PIECE_BYTES) {
      send(new Blob([new Uint32Array([id]), body.slice(from, from + PIECE_BYTES)]));
      pieces += 1;
    }
    return { args: [{ ...Object(first), body: undefined }, ...others], pieces };
  }

  function request(channel: string, args: unknown[]): Promise<unknown> {
    if (isGone) return Promise.reject(new Error(GONE));
    const last = args.at(-1);
    const signal = last instanceof AbortSignal ? last : null;
    if (signal?.aborted) return Promise.reject(signal.reason);
    return new Promise((resolve, reject) => {
      lastId += 1;
      const id = lastId;
      waiting.set(id, { resolve, reject, pieces: [] });
      const given = sendLargeBody(id, signal ? args.slice(0, -1) : args);
      if (!signal) return transmit({ kind: 'request', id, channel, ...given });
      transmit({ kind: 'request', id, channel, ...given, hasSignal: true });
      signal.addEventListener('abort', () => {
        if (!waiting.delete(id)) return;
        transmit({ kind: 'cancel', id });
        reject(signal.reason);
      });
    });
  }

  function subscribe(channel: string, listener: (payload: unknown) => void): () => void {
    // A listener given twice counts twice.
    const own = (payload: unknown) => listener(payload);
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all.add(own));
    return () => all.delete(own);
  }

  function showNotice(text: string | null, link?: string): void {
    document.getElementById('orvanta-notice')?.remove();
    if (text === null) return;
    const bar = document.createElement(link ? 'a' : 'div');
    bar.id = 'orvanta-notice';
    bar.setAttribute('role', 'alert');
    bar.textContent = text;
    bar.style.cssText =
      'position:fixed;inset:0 0 auto;z-index:2147483647;padding:10px;text-align:center;font:14px system-ui,sans-serif;color:#fff;background:#b3261e';
    if (link) {
      bar.setAttribute('href', link);
      bar.setAttribute('target', '_blank');
      bar.setAttribute('rel', 'noopener noreferrer');
      bar.dataset.tab = 'true';
      bar.addEventListener('click', () => bar.remove());
    } else if (text !== GONE) {
      setTimeout(() => bar.remove(), NOTICE_MS);
    }
    document.body.append(bar);
  }

  function openTab(url: string): void {
    const tab = window.open('about:blank', '_blank');
    if (tab) {
      tab.opener = null;
      tab.location.replace(url);
    } else {
      showNotice(`Open ${new URL(url).host}`, url);
    }
  }

  const methods: Record<string, unknown> = { ...settings.values };
  for (const [method, channel] of Object.entries(settings.requests)) {
    methods[method] = (...args: unknown[]) => request(channel, args);
  }
  for (const [method, channel] of Object.entries(settings.messages)) {
    methods[method] = (...args: unknown[]) => transmit({ kind: 'message', channel, args });
  }
  for (const [method, channel] of Object.entries(settings.subscriptions)) {
    methods[method] = (listener: (payload: unknown) => void) => subscribe(channel, listener);
  }
  Object.defineProperty(window, 'orvantaDesktop', { value: Object.freeze(methods) });

  // A page never leaves its address: links to elsewhere go to the system's browser.
  document.addEventListener('click', (event) => {
    const link = (event.target as Element | null)?.closest?.('a[href]');
    if (!(link instanceof HTMLAnchorElement) || link.dataset.tab) return;
    if (!/^https?:$/.test(link.protocol) || link.origin === location.origin) return;
    event.preventDefault();
    request('desktop:open-external', [link.href]).catch((error) => showNotice(error.message));
  });

  // A file dropped where nothing takes it would replace the page.
  for (const name of ['dragover', 'drop'] as const) {
    window.addEventListener(name, (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }

  // Names as in SHELL_CHANNELS.
  subscribe('shell:open-tab', (url) => openTab(url as string));
  subscribe('shell:copy', (text) => {
    navigator.clipboard
      .writeText(text as string)
      .catch(() => showNotice('The clipboard could not be reached. Please try again.'));
  });
  // A page covers itself until it has drawn its first view.
  const tellWhenDrawn = () => {
    if (document.getElementById('boot-splash')) requestAnimationFrame(tellWhenDrawn);
    else transmit({ kind: 'message', channel: 'shell:loaded', args: [] });
  };
  document.addEventListener('DOMContentLoaded', tellWhenDrawn);
  let resizing: ReturnType<typeof setTimeout> | undefined;
  window.addEventListener('resize', () => {
    clearTimeout(resizing);
    resizing = setTimeout(() => {
      const args = [window.outerWidth, window.outerHeight];
      transmit({ kind: 'message', channel: 'shell:resized', args });
    }, 200);
  });

  connect();
}
