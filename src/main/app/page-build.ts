/** The built pages, built again when their sources changed. */

import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import { waitForLock } from '#node/lock-file.ts';
import { createLogger } from '#node/logger.ts';
import type { PageSource } from '#shell/page-server.ts';

const log = createLogger('pages');

const root = path.resolve(import.meta.dirname, '..', '..', '..');
const pagesFolder = path.join(root, 'dist', 'pages');
const stampFile = path.join(pagesFolder, '.sources');

const BUILD_MS = 60_000;

/** What the pages are made of. */
const SOURCES = ['src/renderer', 'src/bridge', 'src/common', 'vite.config.ts', 'package-lock.json'];

export async function buildPages(): Promise<PageSource> {
  const wanted = stateOfSources();
  const isBuilt = () => existsSync(stampFile) && readFileSync(stampFile, 'utf8') === wanted;
  if (!isBuilt()) {
    // Of several instances that start at once, one builds for all.
    const release = await waitForLock(`${pagesFolder}.lock`, BUILD_MS);
    try {
      if (!isBuilt()) await build(wanted);
    } finally {
      release?.();
    }
  }
  const index = await readFile(path.join(pagesFolder, 'index.html'), 'utf8');
  return { html: async () => index, files: serveStatic({ root: pagesFolder }) };
}

/** Files come and go, and change: their number and the latest change tell both. */
function stateOfSources(): string {
  let latest = 0;
  let count = 0;
  for (const source of SOURCES) {
    const place = path.join(root, source);
    const isFolder = statSync(place).isDirectory();
    const files = isFolder ? readdirSync(place, { recursive: true, encoding: 'utf8' }) : [''];
    for (const file of files) {
      if (/\.test\.tsx?$/.test(file)) continue;
      count += 1;
      latest = Math.max(latest, statSync(path.join(place, file)).mtimeMs);
    }
  }
  return `${count} ${latest}`;
}

/** Built beside the old pages and then put in their place, since others may be serving those. */
async function build(state: string): Promise<void> {
  log.info('building the pages…');
  const draft = `${pagesFolder}-${process.pid}`;
  const vite = path.join(root, 'node_modules', 'vite', 'bin', 'vite.js');
  const child = spawn(process.execPath, [vite, 'build', '--outDir', draft, '--logLevel', 'warn'], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  child.stderr.on('data', (text) => {
    output += text;
  });
  const code = await new Promise((resolve) => child.once('close', resolve));
  if (code !== 0) {
    rmSync(draft, { recursive: true, force: true });
    throw new Error(`The pages could not be built:\n${output.trim()}`);
  }
  await writeFile(path.join(draft, path.basename(stampFile)), state);
  rmSync(pagesFolder, { recursive: true, force: true });
  renameSync(draft, pagesFolder);
}
