/**
 * Start-up and shutdown of the application. The window comes first and waits for its page while the
 * services load; this is the one place that knows their order.
 */

import path from 'node:path';
import { SHELL_CHANNELS } from '#bridge/wire.ts';
import { userDataFolder } from '#node/folders.ts';
import { createLogger } from '#node/logger.ts';
import { loadEnvironmentFiles } from '#server/config/environment-files.ts';
import { type BridgeServer, createBridgeServer } from '#shell/bridge-server.ts';
import { findBrowser } from '#shell/browser-program.ts';
import { createDesktop, type Desktop } from '#shell/desktop.ts';
import { type PageServer, type PageSource, startPageServer } from '#shell/page-server.ts';
import { type Quit, type QuitStep, quitWith } from '#shell/quit.ts';
import { activateFirstInstance, becomeFirstInstance } from '#shell/single-instance.ts';
import { addressWindows, browserWindows, hasDisplay, type Windows } from '#shell/windows.ts';
import { createMainWindow, type MainWindow } from './main-window.ts';

const log = createLogger('app');

/** What the shell offers to the application's services. */
export type Shell = {
  bridge: BridgeServer;
  desktop: Desktop;
  pages: PageServer;
  mainWindow: MainWindow;
  quit: Quit;
};

export type StartOptions = {
  /** Where the pages come from; the built ones unless said otherwise. */
  pages?: (server: PageServer) => Promise<PageSource>;
};

export async function startApplication({ pages }: StartOptions = {}): Promise<void> {
  loadEnvironmentFiles(process.cwd(), process.env);
  const folder = userDataFolder();
  const instance = becomeFirstInstance(folder);
  if (!instance) {
    console.log(await activateFirstInstance(folder));
    return;
  }

  const quitSteps: QuitStep[] = [];
  const quit = quitWith(() => quitSteps);
  const bridge = createBridgeServer();
  const server: PageServer = await startPageServer(bridge, () => source);
  bridge.listen(SHELL_CHANNELS.loaded, ({ window }) => log.debug('the page is usable', { window }));
  const source = pages ? pages(server) : builtPages();
  const windows = openWindows(server, bridge, folder);
  const mainWindow = createMainWindow(windows);
  instance.answer(server, () => {
    mainWindow.show();
    return windows.address ? addressLine(windows) : 'Orvanta Desktop is running already.';
  });
  quitSteps.push(
    { name: 'closing the windows', run: windows.close },
    { name: 'closing the page server', run: server.close },
    // Held until the end: a lock that nobody refers to is given back.
    { name: 'making room for the next start', run: instance.release },
  );
  mainWindow.show();

  // Loaded only now: the browser comes up meanwhile.
  const { startServices } = await import('./services.ts');
  const shell: Shell = { bridge, desktop: createDesktop(bridge), pages: server, mainWindow, quit };
  const services = await startServices(shell);
  quitSteps.unshift(...services.quitSteps);
  await source;
  server.open(services.application);
  windows.onNoneLeft(async () => {
    if (!(await services.isInTray())) quit();
  });
  if (windows.address) console.log(addressLine(windows));
}

async function builtPages(): Promise<PageSource> {
  const { buildPages } = await import('./page-build.ts');
  return buildPages();
}

function openWindows(server: PageServer, bridge: BridgeServer, folder: string): Windows {
  if (!hasDisplay()) return addressWindows(server);
  const program = findBrowser();
  if (program) {
    const profileFolder = path.join(folder, 'browser');
    return browserWindows(server, bridge, { program, profileFolder });
  }
  log.warn(
    'no Chromium, Chrome or Edge was found to draw the window: install one, or open the address below',
  );
  return addressWindows(server);
}

/** Other programs look for this line, and people click on it. */
function addressLine(windows: Windows): string {
  return `Orvanta Desktop: ${windows.address?.('/')}`;
}
