/**
 * A browser process with a profile of its own and a private control channel: two pipes that carry
 * JSON messages, each ended by a zero byte.
 */

import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { createLogger } from '#node/logger.ts';
import { writePrivateFile } from '#node/private-files.ts';
import { PAGE_HOST } from './access.ts';
import { sandboxArguments } from './browser-program.ts';

const log = createLogger('browser');

export type BrowserOptions = {
  program: string;
  profileFolder: string;
  /** Where the pages are served. */
  port: number;
  /** Lets its pages in. */
  cookie: object;
};

type AppWindow = { path: string; width: number; height: number };

export type Browser = {
  send: <Result>(method: string, parameters?: object, sessionId?: string) => Promise<Result>;
  events: EventEmitter;
  /** Settles when the process has ended, for whatever reason. */
  ended: Promise<void>;
  hasEnded: () => boolean;
  /** Opens a further window in the running browser. */
  openWindow: (window: AppWindow) => void;
  close: () => Promise<void>;
};

/** Earlier instances of the same profile may still be ending: a start hands over to them and ends. */
const START_ATTEMPTS = 10;
const ATTEMPT_PAUSE_MS = 300;
const CLOSE_MS = 4000;

export async function startBrowser(options: BrowserOptions, first: AppWindow): Promise<Browser> {
  prepareProfile(options.profileFolder);
  for (let attempt = 1; ; attempt += 1) {
    const browser = launch(options, first);
    // Waits for the browser to listen: by then this process is busy, and the first page needs the cookie.
    const cookieIsSet = browser.send('Storage.setCookies', { cookies: [options.cookie] });
    await cookieIsSet.catch(() => undefined);
    if (!browser.hasEnded()) {
      await cookieIsSet;
      return browser;
    }
    if (attempt === START_ATTEMPTS) {
      throw new Error(`The browser ${options.program} does not start: run it by hand to see why.`);
    }
    await wait(ATTEMPT_PAUSE_MS);
  }
}

/** A download asks where to put the file; only the profile can say so. */
function prepareProfile(folder: string): void {
  const preferences = path.join(folder, 'Default', 'Preferences');
  if (existsSync(preferences)) return;
  writePrivateFile(preferences, JSON.stringify({ download: { prompt_for_download: true } }));
}

function launch(options: BrowserOptions, first: AppWindow): Browser {
  const child = spawn(
    options.program,
    [...commonArguments(options), '--remote-debugging-pipe', ...windowArguments(first)],
    // A group of its own, so that Ctrl-C in the terminal leaves closing it to the main process.
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'], detached: true },
  );
  child.stderr?.on('data', (text) => log.debug(String(text).trimEnd()));
  const events = new EventEmitter();
  const { send, fail } = openChannel(child, events);
  let isRunning = true;
  const ended = new Promise<void>((resolve) => {
    const end = () => {
      isRunning = false;
      fail();
      resolve();
    };
    child.once('exit', end);
    child.once('error', end);
  });
  return {
    send,
    events,
    ended,
    hasEnded: () => !isRunning,
    openWindow: (window) => {
      const second = spawn(
        options.program,
        [...commonArguments(options), ...windowArguments(window)],
        { stdio: 'ignore', detached: true },
      );
      second.on('error', (error) => log.error('a window could not be opened', error));
    },
    close: async () => {
      if (!isRunning) return;
      send('Browser.close').catch(() => undefined);
      const killer = setTimeout(() => endGroup(child), CLOSE_MS);
      await ended;
      clearTimeout(killer);
    },
  };
}

function openChannel(child: ChildProcess, events: EventEmitter) {
  const input = child.stdio[3] as Writable;
  const output = child.stdio[4] as Readable;
  type Waiting = { resolve: (result: never) => void; reject: (error: Error) => void };
  const waiting = new Map<number, Waiting>();
  let lastId = 0;
  let hasFailed = false;
  let rest = '';

  const fail = () => {
    hasFailed = true;
    for (const { reject } of waiting.values()) reject(new Error('The browser has ended.'));
    waiting.clear();
  };
  // A browser that ends breaks its pipes; `exit` says so once.
  input.on('error', () => undefined);
  output.on('error', () => undefined);
  output.setEncoding('utf8');
  output.on('data', (text: string) => {
    const messages = (rest + text).split('\0');
    rest = messages.pop() ?? '';
    for (const message of messages) receive(JSON.parse(message));
  });

  function receive(message: {
    id?: number;
    result?: unknown;
    error?: { message: string };
    method?: string;
    params?: unknown;
  }) {
    if (message.id === undefined) {
      if (message.method) events.emit(message.method, message.params);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) request?.reject(new Error(message.error.message));
    else request?.resolve(message.result as never);
  }

  const send = <Result>(method: string, parameters: object = {}, sessionId?: string) =>
    new Promise<Result>((resolve, reject) => {
      if (hasFailed) return reject(new Error('The browser has ended.'));
      lastId += 1;
      waiting.set(lastId, { resolve, reject });
      input.write(`${JSON.stringify({ id: lastId, method, params: parameters, sessionId })}\0`);
    });
  return { send, fail };
}

/**
 * A process kept ready for the next site that somebody opens, where nobody does; and scripts that load in
 * the background, which are compiled anew at every start.
 */
const UNWANTED_FEATURES = ['SpareRendererForSitePerProcess', 'BackgroundResourceFetch'];

/** On Linux the process for the network has no sandbox, so it only costs time; elsewhere it protects. */
const NETWORK_IN_PROCESS =
  process.platform === 'linux' ? ['--enable-features=NetworkServiceInProcess2'] : [];

function commonArguments({ profileFolder, port }: BrowserOptions): string[] {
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

function endGroup(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    if (process.platform === 'win32') child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch (error) {
    log.debug('the browser had ended already', error);
  }
}
