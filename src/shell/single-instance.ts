/**
 * One running application for each user-data folder. A lock that the system takes back when its
 * process ends decides who is first; a further start asks the first to come to the front, and leaves.
 */

import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { request } from 'node:http';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';
import { PAGE_HOST } from './access.ts';
import type { PageServer } from './page-server.ts';

/** The first instance may still be starting. */
const PATIENCE_MS = 15_000;

export type FirstInstance = {
  /** `activate` brings the application to the front; what it returns is printed by the other start. */
  answer: (server: PageServer, activate: () => string) => void;
  release: () => void;
};

/** Returns null when the application runs already. */
export function becomeFirstInstance(userDataFolder: string): FirstInstance | null {
  let lock: DatabaseSync;
  try {
    mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
    lock = new DatabaseSync(path.join(userDataFolder, 'instance.lock'));
    lock.exec('PRAGMA locking_mode = EXCLUSIVE');
  } catch (error) {
    throw new Error(
      `The folder ${userDataFolder} can't be written: make it writable, or set ORVANTA_USER_DATA to another.`,
      { cause: error },
    );
  }
  try {
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if (/locked/.test(String(error))) return null;
    throw error;
  }
  return {
    answer: (server, activate) => {
      const secret = randomBytes(24).toString('base64url');
      server.serveActivation(secret, activate);
      writePrivateFile(
        addressFile(userDataFolder),
        JSON.stringify({ port: server.port, secret, pid: process.pid }),
      );
    },
    release: () => lock.close(),
  };
}

/** Asks the running application to come to the front, and returns what it has to say. */
export async function activateFirstInstance(userDataFolder: string): Promise<string> {
  for (const start = Date.now(); Date.now() - start < PATIENCE_MS; ) {
    const answer = await askToActivate(userDataFolder).catch(() => null);
    if (answer !== null) return answer;
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
  throw new Error('Orvanta Desktop is running but does not answer: end it, then start it again.');
}

const addressFile = (folder: string) => path.join(folder, 'instance.json');

function askToActivate(userDataFolder: string): Promise<string> {
  const { port, secret } = JSON.parse(readPrivateFile(addressFile(userDataFolder)) ?? '{}');
  return new Promise((resolve, reject) => {
    const call = request({
      host: '127.0.0.1',
      port,
      method: 'POST',
      path: '/activate',
      headers: { host: `${PAGE_HOST}:${port}`, authorization: secret },
      timeout: 3000,
    });
    call.on('timeout', () => call.destroy(new Error('no answer')));
    call.on('error', reject);
    call.on('response', async (response) => {
      let text = '';
      for await (const part of response) text += part;
      if (response.statusCode === 200) resolve(text);
      else reject(new Error(text));
    });
    call.end();
  });
}
