/**
 * The application's windows. With a display each is a browser window without the browser's controls;
 * without one, a window is an address that any browser on the machine can open.
 */

import { SHELL_CHANNELS } from '#bridge/wire.ts';
import { createLogger } from '#node/logger.ts';
import { PAGE_HOST } from './access.ts';
import type { BridgeServer } from './bridge-server.ts';
import { type Browser, type BrowserOptions, startBrowser } from './browser.ts';
import { addressWithKey, type PageServer } from './page-server.ts';

const log = createLogger('windows');

export type Bounds = { left: number; top: number; width: number; height: number };

export type WindowOptions = {
  /** Tells the windows apart: the path of the window's page, such as `/`. */
  path: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Drawn until the page draws itself, as `#rrggbb`. */
  background: string;
  /** A hidden window is minimised. */
  show: boolean;
};

export type ShellWindow = {
  /** Brings the window to the front, wherever it was. */
  show: () => Promise<void>;
  hide: () => Promise<void>;
  setBounds: (bounds: Partial<Bounds>) => Promise<void>;
  close: () => Promise<void>;
  isOpen: () => boolean;
  onClosed: (listener: () => void) => void;
};

export type Windows = {
  open: (options: WindowOptions) => ShellWindow;
  /** The address for a browser of the user's own, where the shell opens no windows. */
  address: ((path: string) => string) | null;
  /** Called when no window is left, also when somebody ended the browser. */
  onNoneLeft: (listener: () => void) => void;
  close: () => Promise<void>;
};

export function hasDisplay(): boolean {
  if (process.env.ORVANTA_DISPLAY === 'none') return false;
  if (process.platform !== 'linux') return true;
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

export function addressWindows(server: PageServer): Windows {
  const nothing = async () => undefined;
  return {
    open: () => ({
      show: nothing,
      hide: nothing,
      setBounds: nothing,
      close: nothing,
      isOpen: () => true,
      onClosed: () => undefined,
    }),
    address: (path) => addressWithKey(server, path),
    onNoneLeft: () => undefined,
    close: nothing,
  };
}

type Target = { targetId: string; type: string; url: string; openerId?: string };
type OpenWindow = {
  options: WindowOptions;
  browser: Browser | null;
  targetId: string | null;
  closed: () => void;
};

export function browserWindows(
  server: PageServer,
  bridge: BridgeServer,
  options: Omit<BrowserOptions, 'port'>,
): Windows {
  const open = new Map<string, OpenWindow>();
  const noneLeft: (() => void)[] = [];
  let running: Promise<Browser> | null = null;

  async function openIn(window: OpenWindow): Promise<void> {
    const { path, width, height } = window.options;
    const current = running && (await running.catch(() => null));
    if (current && !current.hasEnded()) {
      if (open.size > 1) {
        window.browser = current;
        return current.openWindow({ path, width, height });
      }
      // A browser ends after its last window, and would take a new one along.
      await current.close();
    }
    running = start(window);
    await running;
  }

  async function start(first: OpenWindow): Promise<Browser> {
    const { promise: cookieIsSet, resolve, reject } = Promise.withResolvers<void>();
    server.expectCookie(cookieIsSet);
    try {
      const browser = await startBrowser({ ...options, port: server.port }, first.options);
      first.browser = browser;
      watch(browser);
      await browser.send('Storage.setCookies', { cookies: [cookieFor(server)] });
      resolve();
      await setPermissions(browser);
      return browser;
    } catch (error) {
      reject(error);
      throw error;
    }
  }

  function watch(browser: Browser): void {
    browser.events.on('Target.targetCreated', ({ targetInfo }: { targetInfo: Target }) => {
      if (targetInfo.type !== 'page' || targetInfo.url.startsWith('devtools:')) return;
      const window = open.get(pathOf(targetInfo.url));
      if (!window || window.targetId || targetInfo.openerId) {
        browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(hasClosed);
        return;
      }
      window.targetId = targetInfo.targetId;
      appear(browser, window).catch(hasClosed);
    });
    browser.events.on('Target.targetDestroyed', ({ targetId }: { targetId: string }) => {
      for (const window of open.values()) if (window.targetId === targetId) forget(window);
    });
    browser.ended.then(() => {
      for (const window of [...open.values()]) if (window.browser === browser) forget(window);
    });
    browser.send('Target.setDiscoverTargets', { discover: true }).catch(hasClosed);
  }

  function forget(window: OpenWindow): void {
    if (!open.delete(window.options.path)) return;
    window.closed();
    if (open.size === 0) for (const listener of noneLeft) listener();
  }

  async function setBounds(window: OpenWindow, bounds: object): Promise<void> {
    const browser = await running;
    if (!browser || !window.targetId) return;
    const { windowId } = await browser.send<{ windowId: number }>('Browser.getWindowForTarget', {
      targetId: window.targetId,
    });
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  }

  bridge.listen(SHELL_CHANNELS.resized, (page, [width, height]) => {
    const window = open.get(page.window);
    if (!window || typeof width !== 'number' || typeof height !== 'number') return;
    const { minWidth, minHeight } = window.options;
    if (width >= minWidth && height >= minHeight) return;
    const bounds = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    setBounds(window, bounds).catch(hasClosed);
  });

  return {
    address: null,
    onNoneLeft: (listener) => noneLeft.push(listener),
    close: async () => {
      const browser = await running?.catch(() => null);
      await browser?.close();
    },
    open: (windowOptions) => {
      const closedListeners: (() => void)[] = [];
      const window: OpenWindow = {
        options: windowOptions,
        browser: null,
        targetId: null,
        closed: () => {
          for (const listener of closedListeners) listener();
        },
      };
      open.set(windowOptions.path, window);
      openIn(window).catch((error) => {
        log.error('the window could not be opened', error);
        forget(window);
      });
      return {
        isOpen: () => open.get(windowOptions.path) === window,
        onClosed: (listener) => closedListeners.push(listener),
        setBounds: (bounds) => setBounds(window, bounds),
        hide: () => setBounds(window, { windowState: 'minimized' }),
        show: async () => {
          await setBounds(window, { windowState: 'normal' });
          const browser = await running;
          if (window.targetId) {
            await browser?.send('Target.activateTarget', { targetId: window.targetId });
          }
        },
        close: async () => {
          const browser = await running;
          if (window.targetId) {
            await browser?.send('Target.closeTarget', { targetId: window.targetId });
          }
        },
      };
    },
  };

  async function appear(browser: Browser, { options: look, targetId }: OpenWindow) {
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(look.background.slice(at, at + 2), 16));
    const color = { r, g, b, a: 1 };
    await browser.send('Emulation.setDefaultBackgroundColorOverride', { color }, sessionId);
    if (!look.show) {
      const window = open.get(look.path);
      if (window) await setBounds(window, { windowState: 'minimized' });
    }
  }
}

const hasClosed = (error: unknown) => log.debug('the window closed meanwhile', error);

function pathOf(url: string): string {
  const address = URL.parse(url);
  return address?.host === PAGE_HOST ? address.pathname : '';
}

function cookieFor({ access }: PageServer) {
  return {
    name: access.cookieName,
    value: access.cookieValue,
    url: `http://${PAGE_HOST}/`,
    httpOnly: true,
    sameSite: 'Strict',
  };
}

/** Speech needs the microphone; nothing needs the others, so nobody is asked about them. */
async function setPermissions(browser: Browser): Promise<void> {
  const settings = {
    microphone: 'granted',
    camera: 'denied',
    notifications: 'denied',
    geolocation: 'denied',
  };
  for (const [name, setting] of Object.entries(settings)) {
    await browser.send('Browser.setPermission', {
      permission: { name },
      setting,
      origin: `http://${PAGE_HOST}`,
    });
  }
}
