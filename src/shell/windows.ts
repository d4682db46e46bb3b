/**
 * The application's windows. With a screen each is a browser window without the browser's controls;
 * without one, a window is an address that any browser on the machine can open.
 */

import type { ChildProcess } from 'node:child_process';
import { ON_TOP_SIZE, SHELL_CHANNELS } from '#bridge/wire.ts';
import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import type { BridgeServer } from './bridge-server.ts';
import { type Browser, type BrowserOptions, startBrowser } from './browser.ts';
import { PAGE_HOST } from './browser-launch.ts';
import { createFileDialogs, type FileDialogs, type ShownPage } from './file-dialogs.ts';
import type { PageServer } from './page-server.ts';

const log = createLogger('windows');

type Bounds = { left: number; top: number; width: number; height: number };

type WindowOptions = {
  /** Tells the windows apart: the path of the window's page, such as `/`. */
  path: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Drawn until the page draws itself, as `#rrggbb`. */
  background: string;
};

export type ShellWindow = {
  /** Brings the window to the front, wherever it was. */
  show: () => Promise<void>;
  setBounds: (bounds: Partial<Bounds>) => Promise<void>;
  close: () => Promise<void>;
  isOpen: () => boolean;
  onClosed: (listener: () => void) => void;
  /** Null where the shell draws no windows. */
  dialogs: FileDialogs | null;
};

export type Windows = {
  open: (options: WindowOptions) => ShellWindow;
  /** Whether the shell draws them: otherwise pages show in a browser of the user's own. */
  areDrawn: boolean;
  /** Called when no window is left, also when somebody ended the browser. */
  onNoneLeft: (listener: () => void) => void;
  /** Called with the reason when a window can't be drawn. */
  onFailed: (listener: (reason: string) => void) => void;
  close: () => Promise<void>;
};

export function addressWindows(): Windows {
  const nothing = async () => undefined;
  return {
    open: () => ({
      show: nothing,
      setBounds: nothing,
      close: nothing,
      isOpen: () => true,
      onClosed: () => undefined,
      dialogs: null,
    }),
    areDrawn: false,
    onNoneLeft: () => undefined,
    onFailed: () => undefined,
    close: nothing,
  };
}

type Target = { targetId: string; type: string; url: string; openerId?: string };
type OpenWindow = {
  options: WindowOptions;
  browser: Browser | null;
  targetId: string | null;
  /** Settles once the window's page is there. */
  page: PromiseWithResolvers<ShownPage>;
  closed: () => void;
};

export function browserWindows(
  server: PageServer,
  bridge: BridgeServer,
  options: Omit<BrowserOptions, 'port' | 'cookie'>,
  /** Runs already, with the first window that will be opened. */
  launched?: ChildProcess,
): Windows {
  const open = new Map<string, OpenWindow>();
  const noneLeft: (() => void)[] = [];
  const failed: ((reason: string) => void)[] = [];
  let running: Promise<Browser> | null = null;
  let begun = launched;
  let isClosing = false;

  async function openIn(window: OpenWindow): Promise<void> {
    // Somebody calls for the window from the tray while the application ends.
    if (isClosing) return;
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
      const { port } = server;
      const cookie = cookieFor(server);
      const starting = startBrowser({ ...options, port, cookie }, first.options, begun);
      begun = undefined;
      const browser = await starting;
      resolve();
      first.browser = browser;
      watch(browser);
      await setPermissions(browser);
      return browser;
    } catch (error) {
      reject(error);
      throw error;
    }
  }

  /**
   * Pages neither open other pages nor leave their address, and the user opens no others here. Without an
   * address is what is still on its way, and a page's own small window that stays on top.
   */
  function inspect(browser: Browser, { type, url, targetId, openerId }: Target): void {
    const hasAddress = !['', 'about:blank'].includes(url);
    if (type !== 'page' || !hasAddress || url.startsWith('devtools:')) return;
    // One that is closing still tells of its windows while the next one starts.
    const own = [...open.values()].filter((window) => window.browser === browser);
    const known = own.find((window) => window.targetId === targetId);
    const wanted = own.find((window) => window.options.path === pathOf(url));
    if (known) {
      if (!wanted && /^(https?|file):/.test(url)) returnToPage(known).catch(hasClosed);
    } else if (wanted && !wanted.targetId && !openerId) {
      wanted.targetId = targetId;
      appear(browser, wanted).catch(hasClosed);
    } else {
      browser.send('Target.closeTarget', { targetId }).catch(hasClosed);
    }
  }

  async function returnToPage(window: OpenWindow): Promise<void> {
    const { browser, sessionId } = await window.page.promise;
    const url = `http://${PAGE_HOST}${window.options.path}`;
    await browser.send('Page.navigate', { url }, sessionId);
  }

  function watch(browser: Browser): void {
    for (const event of ['Target.targetCreated', 'Target.targetInfoChanged']) {
      browser.events.on(event, ({ targetInfo }: { targetInfo: Target }) =>
        inspect(browser, targetInfo),
      );
    }
    browser.events.on('Target.targetCreated', ({ targetInfo }: { targetInfo: Target }) => {
      if (targetInfo.openerId) shrink(browser, targetInfo.targetId).catch(hasClosed);
    });
    browser.events.on('Target.targetDestroyed', ({ targetId }: { targetId: string }) => {
      for (const window of open.values()) if (window.targetId === targetId) hasClosedNow(window);
    });
    browser.ended.then(() => {
      for (const window of [...open.values()]) if (window.browser === browser) hasClosedNow(window);
    });
    browser.send('Target.setDiscoverTargets', { discover: true }).catch(hasClosed);
  }

  /** The browser places a window on top by the size that its page asked for, and gives it another. */
  async function shrink(browser: Browser, targetId: string): Promise<void> {
    const { windowId, bounds } = await placeOf(browser, { targetId });
    const { left, top } = bounds;
    const wanted = { left, top, ...ON_TOP_SIZE };
    await browser.send('Browser.setWindowBounds', { windowId, bounds: wanted });
  }

  function forget(window: OpenWindow): boolean {
    if (open.get(window.options.path) !== window) return false;
    open.delete(window.options.path);
    window.page.reject(new Error('The window has been closed.'));
    window.closed();
    return true;
  }

  function hasClosedNow(window: OpenWindow): void {
    if (forget(window) && open.size === 0) for (const listener of noneLeft) listener();
  }

  async function setBounds(window: OpenWindow, bounds: object): Promise<void> {
    const { browser } = await window.page.promise;
    const { windowId } = await placeOf(browser, window);
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  }

  async function show(window: OpenWindow): Promise<void> {
    const { browser, sessionId } = await window.page.promise;
    const { windowId, bounds } = await placeOf(browser, window);
    if (bounds.windowState === 'minimized') {
      const restored = { windowState: 'normal' };
      await browser.send('Browser.setWindowBounds', { windowId, bounds: restored });
    }
    await browser.send('Page.bringToFront', {}, sessionId);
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
    areDrawn: true,
    onNoneLeft: (listener) => noneLeft.push(listener),
    onFailed: (listener) => failed.push(listener),
    close: async () => {
      isClosing = true;
      const browser = await running?.catch(() => null);
      await browser?.close();
    },
    open: (windowOptions) => {
      const closedListeners: (() => void)[] = [];
      const window: OpenWindow = {
        options: windowOptions,
        browser: null,
        targetId: null,
        page: Promise.withResolvers(),
        closed: () => {
          for (const listener of closedListeners) listener();
        },
      };
      window.page.promise.catch(hasClosed);
      open.set(windowOptions.path, window);
      openIn(window).catch((error) => {
        if (forget(window)) for (const listener of failed) listener(errorMessage(error));
      });
      return {
        isOpen: () => open.get(windowOptions.path) === window,
        onClosed: (listener) => closedListeners.push(listener),
        setBounds: (bounds) => setBounds(window, bounds),
        show: () => show(window),
        close: async () => {
          const { browser } = await window.page.promise;
          await browser.send('Target.closeTarget', { targetId: window.targetId });
        },
        dialogs: createFileDialogs(() => window.page.promise),
      };
    },
  };

  async function appear(browser: Browser, window: OpenWindow): Promise<void> {
    const { background } = window.options;
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId: window.targetId,
      flatten: true,
    });
    window.page.resolve({ browser, sessionId });
    const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(background.slice(at, at + 2), 16));
    const color = { r, g, b, a: 1 };
    await browser.send('Emulation.setDefaultBackgroundColorOverride', { color }, sessionId);
  }
}

type Place = { windowId: number; bounds: Bounds & { windowState: string } };

const placeOf = (browser: Browser, { targetId }: Pick<OpenWindow, 'targetId'>) =>
  browser.send<Place>('Browser.getWindowForTarget', { targetId });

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
