/**
 * How the browser is called that draws the windows. It takes longer to start than all else, and begins before
 * the rest of the application has loaded: so this file needs little.
 */

import { type ChildProcess, spawn } from 'node:child_process';
import { sandboxArguments } from './browser-program.ts';

/** Inside the shell's windows, where no page leads anywhere else. */
export const PAGE_HOST = 'orvanta.localhost';

export type LaunchOptions = {
  program: string;
  profileFolder: string;
  /** Where the pages are served. */
  port: number;
};

export type AppWindow = { path: string; width: number; height: number };

export function hasDisplay(): boolean {
  if (process.env.ORVANTA_DISPLAY === 'none') return false;
  if (process.platform !== 'linux') return true;
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** Starts the browser, whose control channel are two further pipes. */
export function launchBrowser(options: LaunchOptions, first: AppWindow): ChildProcess {
  return spawn(
    options.program,
    [...commonArguments(options), '--remote-debugging-pipe', ...windowArguments(first)],
    // A group of its own, so that Ctrl-C in the terminal leaves closing it to the main process.
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], detached: true },
  );
}

/** Asks the running browser for a further window; the process ends once it has done so. */
export function launchWindow(options: LaunchOptions, window: AppWindow): ChildProcess {
  return spawn(options.program, [...commonArguments(options), ...windowArguments(window)], {
    stdio: 'ignore',
    detached: true,
  });
}

/**
 * A process kept ready for the next site that somebody opens, where nobody does; and scripts that load in
 * the background, which are compiled anew at every start.
 */
const UNWANTED_FEATURES = ['SpareRendererForSitePerProcess', 'BackgroundResourceFetch'];

/** On Linux the process for the network has no sandbox, so it only costs time; elsewhere it protects. */
const NETWORK_IN_PROCESS =
  process.platform === 'linux' ? ['--enable-features=NetworkServiceInProcess2'] : [];

function commonArguments({ profileFolder, port }: LaunchOptions): string[] {
  return [
    `--user-data-dir=${profileFolder}`,
    `--host-resolver-rules=MAP ${PAGE_HOST}:80 127.0.0.1:${port}`,
    '--force-dark-mode',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-extensions',
    `--disable-features=${UNWANTED_FEATURES}`,
    ...NETWORK_IN_PROCESS,
    // No passwords are kept, so the keychain needn't be unlocked for them.
    '--password-store=basic',
    '--use-mock-keychain',
    // Takes away the bar that warns of the address rule above.
    '--test-type',
    ...sandboxArguments(),
  ];
}

function windowArguments({ path: place, width, height }: AppWindow): string[] {
  return [`--app=http://${PAGE_HOST}${place}`, `--window-size=${width},${height}`];
}
