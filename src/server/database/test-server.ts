/** A real Postgres server for tests, as Debian packages it: without vectors. */

import { execFileSync, spawn } from 'node:child_process';
import { chownSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { serverPrograms } from './server-programs.ts';

type TestServer = { url: string; stop: () => Promise<void> };

export async function startTestServer(): Promise<TestServer> {
  const programs = serverPrograms();
  if (!programs) throw new Error('This test needs a Postgres server: install postgresql.');
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-server-'));
  const data = path.join(folder, 'data');
  const user = unprivilegedUser();
  if (user) chownSync(folder, user.uid, user.gid);
  const options = { cwd: folder, ...user };

  execFileSync(
    path.join(programs, 'initdb'),
    ['-D', data, '-U', 'orvanta', '-A', 'trust', '-E', 'UTF8', '--no-locale', '--no-sync'],
    { ...options, stdio: 'ignore' },
  );
  const port = await freePort();
  const server = spawn(
    path.join(programs, 'postgres'),
    ['-D', data, '-h', '127.0.0.1', '-p', String(port), '-k', folder, '-c', 'fsync=off'],
    { ...options, stdio: ['ignore', 'ignore', 'pipe'] },
  );
  const ended = new Promise<void>((resolve) => server.on('exit', () => resolve()));
  let output = '';
  await new Promise<void>((resolve, reject) => {
    server.stderr.on('data', (text) => {
      output += text;
      if (output.includes('ready to accept connections')) resolve();
    });
    server.on('exit', () => reject(new Error(`The test server didn't start: ${output}`)));
  });
  return {
    url: `postgres://orvanta@127.0.0.1:${port}/postgres`,
    stop: async () => {
      server.kill('SIGINT');
      await ended;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** The server refuses to run as root. */
function unprivilegedUser(): { uid: number; gid: number } | null {
  if (process.getuid?.() !== 0) return null;
  const id = (flag: string) => Number(execFileSync('id', [flag, 'nobody'], { encoding: 'utf8' }));
  return { uid: id('-u'), gid: id('-g') };
}

async function freePort(): Promise<number> {
  const probe = createServer();
  await new Promise<void>((resolve) => probe.listen(0, '127.0.0.1', resolve));
  const address = probe.address();
  await new Promise((resolve) => probe.close(resolve));
  if (address === null || typeof address === 'string') throw new Error('No free port.');
  return address.port;
}
