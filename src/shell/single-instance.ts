/**
 * One running application for each user-data folder. A lock that the system takes back when its
 * process ends decides who is first; a further start asks the first to come to the front, and leaves.
 */

import { randomBytes } from 'node:crypto';
import { accessSync, constants, existsSync, statfsSync } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { parseRecord } from '#common/parse-record.ts';
import { INSTANCE_LOCK } from '#node/folders.ts';
import { takeLock } from '#node/lock-file.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';
import { PAGE_HOST } from './browser-launch.ts';
import type { Activate, PageServer } from './page-server.ts';

/** The first instance may still be starting, or ending. */
const PATIENCE_MS = 15_000;

type FirstInstance = {
  /** `activate` brings the application to the front. */
  answer: (server: PageServer, activate: Activate) => void;
  release: () => void;
};

type Release = () => void;

/**
 * Returns what the first instance has to say when there is one already. Whoever holds the folder's lock
 * already hands it over.
 */
export function becomeFirstInstance(
  userDataFolder: string,
  lock?: Release,
): Promise<FirstInstance | string> {
  return withPatience(
    async () => takeFolder(userDataFolder, lock) ?? (await askToActivate(userDataFolder)),
  );
}

/** Asks the running application to come to the front, and returns what it has to say. */
export function activateFirstInstance(userDataFolder: string): Promise<string> {
  return withPatience(() => askToActivate(userDataFolder));
}

async function withPatience<Result>(attempt: () => Promise<Result | null>): Promise<Result> {
  for (const start = performance.now(); performance.now() - start < PATIENCE_MS; ) {
    const result = await attempt();
    if (result !== null) return result;
    await wait(200);
  }
  throw new Error('Orvanta Desktop is running but does not answer: end it, then start it again.');
}

function takeFolder(userDataFolder: string, lock?: Release): FirstInstance | null {
  let release: Release | null;
  try {
    release = lock ?? takeLock(path.join(userDataFolder, INSTANCE_LOCK));
    // A lock that is there already can also be taken where nothing can be written.
    accessSync(userDataFolder, constants.W_OK);
  } catch (error) {
    const advice = hasRoom(userDataFolder)
      ? 'make it writable, or set ORVANTA_USER_DATA to another'
      : 'the disk is full, so make room on it';
    throw new Error(`The folder ${userDataFolder} can't be written: ${advice}.`, { cause: error });
  }
  return (
    release && {
      release,
      answer: (server, activate) => {
        const secret = randomBytes(24).toString('base64url');
        server.serveActivation(secret, activate);
        const address = { port: server.port, secret, pid: process.pid };
        writePrivateFile(addressFile(userDataFolder), JSON.stringify(address));
      },
    }
  );
}

function hasRoom(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(existsSync(folder) ? folder : path.dirname(folder));
    return bavail * bsize > 100_000;
  } catch {
    // A place that can't be looked at isn't full.
    return true;
  }
}

const addressFile = (folder: string) => path.join(folder, 'instance.json');

async function askToActivate(userDataFolder: string): Promise<string | null> {
  const address = parseRecord(readPrivateFile(addressFile(userDataFolder)) ?? '');
  const port = Number(address?.port);
  if (!(port > 0 && port < 65_536)) return null;
  // Only a further start needs it, and it takes a while to load.
  const { request } = await import('node:http');
  return new Promise((resolve) => {
    const call = request({
      host: '127.0.0.1',
      port,
      method: 'POST',
      path: '/activate',
      headers: { host: PAGE_HOST, authorization: String(address?.secret) },
      timeout: 3000,
    });
    call.on('timeout', () => call.destroy());
    call.on('error', () => resolve(null));
    call.on('response', (response) => {
      text(response).then(
        (answer) => resolve(response.statusCode === 200 ? answer : null),
        () => resolve(null),
      );
    });
    call.end();
  });
}
