/**
 * Start-up and shutdown of the application. The window comes first and waits for its page while the
 * services load; this is the one place that knows their order.
 */

import type { ChildProcess } from 'node:child_process';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { SHELL_CHANNELS } from '#bridge/wire.ts';
import { errorMessage } from '#common/error-message.ts';
import { userDataFolder } from '#node/folders.ts';
import { createLogger } from '#node/logger.ts';
import { loadEnvironmentFiles } from '#server/config/environment-files.ts';
import { type BridgeServer, createBridgeServer } from '#shell/bridge-server.ts';
import { hasDisplay } from '#shell/browser-launch.ts';
import { findBrowser } from '#shell/browser-program.ts';
import { createDesktop, type Desktop } from '#shell/desktop.ts';
import { type PageServer, type PageSource, startPageServer } from '#shell/page-server.ts';
import { type Quit, quitWith } from '#shell/quit.ts';
import { becomeFirstInstance } from '#shell/single-instance.ts';
import { addressWindows, browserWindows, type Windows } from '#shell/windows.ts';
import type { EarlyBrowser } from './early-browser.ts';
import { loadAhead, prepareFormats } from './load-ahead.ts';
import { createMainWindow, MAIN_PATH, type MainWindow } from './main-window.ts';
import type { RunningServices } from './services.ts';

const log = createLogger('app');

/** What the shell offers to the application's services. */
export type Shell = {
  bridge: BridgeServer;
  desktop: Desktop;
  pages: PageServer;
  mainWindow: MainWindow;
  /** Settles once a page has drawn its first view. */
  pageLoaded: Promise<void>;
  /** The same for the shell's own window: what is busy when it starts lets it go first. */
  windowDrawn: Promise<unknown>;
  quit: Quit;
  /** As the user's own programs know it, without what the application's own files add. */
  userEnvironment: NodeJS.ProcessEnv;
};

/** Work that nobody watches must go on without a window. */
const WINDOW_MS = 5000;

/** The first picture has its figures by then. */
const QUIET_AFTER_MS = 1000;

type StartOptions = {
  /** Where the pages come from; the built ones unless said otherwise. */
  pages?: (server: PageServer) => Promise<PageSource>;
  /** From before the variables of files were added. */
  userEnvironment?: NodeJS.ProcessEnv;
  early?: EarlyBrowser | null;
};

export async function startApplication({
  pages,
  userEnvironment = { ...process.env },
  early = null,
}: StartOptions): Promise<void> {
  loadEnvironmentFiles(process.cwd(), process.env);
  const folder = userDataFolder();
  const instance = await becomeFirstInstance(folder, early?.lock);
  if (typeof instance === 'string') {
    console.log(instance);
    return;
  }
  // Whatever nobody thought of catching must not take the user's work along.
  process.on('uncaughtException', (error) => log.error('unexpected', { error: error.stack }));
  // The terminal may be gone: there is nobody left to tell.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);

  let services: RunningServices | null = null;
  let isQuitting = false;
  const quit = quitWith(() => {
    isQuitting = true;
    return [
      // Their pages may still have something to save, and nobody looks on while work in the background ends.
      { name: 'closing the windows', run: windows.close },
      ...(services?.quitSteps ?? []),
      { name: 'closing the page server', run: server.close },
      // Held until the end: a lock that nobody refers to is given back.
      { name: 'making room for the next start', run: instance.release },
    ];
  });
  const bridge = createBridgeServer();
  const server: PageServer = await startPageServer(bridge, () => source, early?.door);
  const windows = openWindows(server, bridge, folder, early?.browser);
  const mainWindow = createMainWindow(windows);
  windows.onNoneLeft(async () => {
    if (!(await services?.isInTray())) quit();
  });
  windows.onFailed((reason) => {
    log.warn(`${reason} Until then, open the address below.`);
    console.log(addressLine(server));
  });
  mainWindow.show();

  // Everything else is loaded while the browser comes up.
  const pageLoaded = Promise.withResolvers<void>();
  bridge.listen(SHELL_CHANNELS.loaded, ({ window }) => {
    log.debug('the page is usable', { window });
    pageLoaded.resolve();
  });
  instance.answer(server, () => {
    if (isQuitting) return null;
    mainWindow.show();
    return windows.areDrawn ? 'Orvanta Desktop is running already.' : addressLine(server);
  });
  const windowDrawn = windows.areDrawn
    ? Promise.race([pageLoaded.promise, wait(WINDOW_MS)])
    : Promise.resolve();
  const source = pages ? pages(server) : builtPages();
  // Looked at below, once the services have started.
  source.catch(() => undefined);
  try {
    const { startServices } = await import('./services.ts');
    const desktop = createDesktop(bridge);
    services = await startServices({
      bridge,
      desktop,
      pages: server,
      mainWindow,
      pageLoaded: pageLoaded.promise,
      windowDrawn,
      quit,
      userEnvironment,
    });
    await source;
    server.open(services.application);
  } catch (error) {
    const sentence = errorMessage(error);
    console.error(sentence);
    server.open(sentence);
    process.exitCode = 1;
    // An open window shows the sentence, and the application ends with it.
    if (!windows.areDrawn || !mainWindow.isOpen()) await quit();
  }
  if (!windows.areDrawn) console.log(addressLine(server));
  pageLoaded.promise
    .then(() => wait(QUIET_AFTER_MS))
    .then(prepareFormats)
    .then(() => loadAhead(import.meta.resolve('./services.ts')))
    .catch((error) => log.warn(`not all could be loaded ahead: ${errorMessage(error)}`));
  await windowDrawn;
}

async function builtPages(): Promise<PageSource> {
  const { buildPages } = await import('./page-build.ts');
  return buildPages();
}

function openWindows(
  server: PageServer,
  bridge: BridgeServer,
  folder: string,
  launched?: ChildProcess,
): Windows {
  if (!hasDisplay()) return addressWindows();
  const program = findBrowser();
  if (program) {
    const profileFolder = path.join(folder, 'browser');
    return browserWindows(server, bridge, { program, profileFolder }, launched);
  }
  const reason = process.env.ORVANTA_BROWSER?.trim()
    ? 'ORVANTA_BROWSER names no program: correct it'
    : 'no Chromium, Chrome or Edge was found to draw the window: install one';
  log.warn(`${reason}, or open the address below`);
  return addressWindows();
}

/** Other programs look for this line, and people click on it. */
function addressLine(server: PageServer): string {
  return `Orvanta Desktop: ${server.newAddress(MAIN_PATH)}`;
}
