/** Starts the browser before the application itself is loaded, which takes a while. */

import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, constants } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import path from 'node:path';
import { INSTANCE_LOCK } from '#node/folders.ts';
import { takeLock } from '#node/lock-file.ts';
import { hasDisplay, launchBrowser } from '#shell/browser-launch.ts';
import { findBrowser } from '#shell/browser-program.ts';
import type { Door } from '#shell/page-server.ts';
import { MAIN_WINDOW } from './main-window.ts';

export type EarlyBrowser = {
  /** Of the user-data folder, and with it of the browser's profile. */
  lock: () => void;
  /** Where the browser will ask for its page. */
  door: Door;
  browser: ChildProcess;
};

/** Null where anything is unusual: the application then does all of it, and says what is wrong. */
export async function startEarlyBrowser(folder: string): Promise<EarlyBrowser | null> {
  const program = hasDisplay() ? findBrowser() : null;
  if (!program) return null;
  const profileFolder = path.join(folder, 'browser');
  let lock: (() => void) | null;
  try {
    accessSync(folder, constants.W_OK);
    // The first start makes the profile.
    accessSync(path.join(profileFolder, 'Default', 'Preferences'));
    lock = takeLock(path.join(folder, INSTANCE_LOCK));
  } catch {
    return null;
  }
  if (!lock) return null;
  const callers: Socket[] = [];
  const server = createServer({ pauseOnConnect: true }, (caller) => callers.push(caller));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const browser = launchBrowser({ program, profileFolder, port }, MAIN_WINDOW);
  // Looked at once somebody controls it.
  browser.once('error', () => undefined);
  return { lock, door: { server, callers }, browser };
}
