/**
 * A browser process with a profile of its own and a private control channel: two pipes that carry
 * JSON messages, each ended by a zero byte.
 */

import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { createLogger } from '#node/logger.ts';
import { writePrivateFile } from '#node/private-files.ts';
import {
  type AppWindow,
  type LaunchOptions,
  launchBrowser,
  launchWindow,
} from './browser-launch.ts';

const log = createLogger('browser');

export type BrowserOptions = LaunchOptions & {
  /** Lets its pages in. */
  cookie: object;
};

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
/** A first start on a busy machine takes long, but not so long. */
const ANSWER_MS = 60_000;
const CLOSE_MS = 4000;

export async function startBrowser(
  options: BrowserOptions,
  first: AppWindow,
  launched?: ChildProcess,
): Promise<Browser> {
  prepareProfile(options.profileFolder);
  for (let attempt = 1; ; attempt += 1) {
    const child = (attempt === 1 && launched) || launchBrowser(options, first);
    const browser = control(child, options);
    // Waits for the browser to listen: by then this process is busy, and the first page needs the cookie.
    const cookieIsSet = browser.send('Storage.setCookies', { cookies: [options.cookie] });
    let hangs = false;
    const limit = setTimeout(() => {
      hangs = true;
      endGroup(child);
    }, ANSWER_MS);
    await cookieIsSet.catch(() => undefined);
    clearTimeout(limit);
    if (!browser.hasEnded()) {
      await cookieIsSet;
      return browser;
    }
    if (hangs || attempt === START_ATTEMPTS) {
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

function control(child: ChildProcess, options: BrowserOptions): Browser {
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
    if (child.exitCode !== null || child.signalCode !== null) end();
  });
  return {
    send,
    events,
    ended,
    hasEnded: () => !isRunning,
    openWindow: (window) => {
      const second = launchWindow(options, window);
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

function endGroup(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    if (process.platform === 'win32') child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch (error) {
    log.debug('the browser had ended already', error);
  }
}
