/** The built pages, built again when their sources changed. */

import { spawn } from 'node:child_process';
import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import { HOUR_MS } from '#common/times.ts';
import { waitForLock } from '#node/lock-file.ts';
import { createLogger } from '#node/logger.ts';
import type { PageSource } from '#shell/page-server.ts';

const log = createLogger('pages');

const root = path.resolve(import.meta.dirname, '..', '..', '..');
const buildsFolder = path.join(root, 'dist', 'pages');

/** While every processor is busy. A build that ends on its way gives its lock back. */
const BUILD_MS = 300_000;

/** Other instances may still serve an earlier build. */
const KEPT_MS = 6 * HOUR_MS;

/** What the pages are made of. */
const SOURCES = ['src/renderer', 'src/bridge', 'src/common', 'vite.config.ts', 'package-lock.json'];

export async function buildPages(): Promise<PageSource> {
  const pages = path.join(buildsFolder, stateOfSources());
  if (!existsSync(pages)) {
    // Of several instances that start at once, one builds for all.
    const release = await waitForLock(`${buildsFolder}.lock`, BUILD_MS);
    try {
      if (!existsSync(pages)) await build(pages);
    } finally {
      release?.();
    }
  }
  const index = await readFile(path.join(pages, 'index.html'), 'utf8');
  const assets = path.join(pages, 'assets');
  const files = serveStatic({
    root: pages,
    // Their names change with their content, and what the browser keeps it also keeps compiled.
    onFound: (file, c) => {
      if (file.startsWith(assets)) {
        c.header('Cache-Control', 'private, max-age=31536000, immutable');
      }
    },
  });
  return { html: async () => index, files };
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
  return `${count}-${Math.round(latest)}`;
}

async function build(target: string): Promise<void> {
  log.info('building the pages…');
  removeOldBuilds();
  const draft = `${target}.draft`;
  rmSync(draft, { recursive: true, force: true });
  const vite = path.join(root, 'node_modules', 'vite', 'bin', 'vite.js');
  const child = spawn(process.execPath, [vite, 'build', '--outDir', draft, '--logLevel', 'warn'], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const endBuild = () => child.kill();
  process.once('exit', endBuild);
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  child.stderr.on('data', (text) => {
    output += text;
  });
  const code = await new Promise((resolve) => child.once('close', resolve));
  process.off('exit', endBuild);
  if (code !== 0) throw new Error(`The pages could not be built:\n${output.trim()}`);
  renameSync(draft, target);
}

function removeOldBuilds(): void {
  if (!existsSync(buildsFolder)) return;
  for (const name of readdirSync(buildsFolder)) {
    const folder = path.join(buildsFolder, name);
    const age = Date.now() - statSync(folder).mtimeMs;
    if (age > KEPT_MS) rmSync(folder, { recursive: true, force: true });
  }
}
