/**
 * Runs one of the project's programs on the project's own Node.js, after installing what is missing.
 * Plain JavaScript without dependencies: on a fresh clone it is the first thing that runs, on
 * whatever Node.js the machine has.
 *
 *   node scripts/run.mjs PROGRAM.ts [arguments…]
 */

import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
const binFolder = path.join(root, 'node_modules', '.bin');
const projectNode = path.join(binFolder, process.platform === 'win32' ? 'node.cmd' : 'node');

installPackages();

const [program, ...programArguments] = process.argv.slice(2);
const child = spawn(projectNode, [path.resolve(root, program), ...programArguments], {
  cwd: process.cwd(),
  stdio: 'inherit',
  env: { ...process.env, PATH: `${binFolder}${path.delimiter}${process.env.PATH ?? ''}` },
  shell: process.platform === 'win32',
});

// The terminal sends Ctrl-C to the child as well; this process only has to outlive it.
process.on('SIGINT', () => undefined);
process.on('SIGTERM', () => child.kill('SIGTERM'));
child.on('exit', (code, signal) => {
  process.exitCode = code ?? (signal === 'SIGINT' ? 130 : 1);
});

function installPackages() {
  const lock = readFileSync(path.join(root, 'package-lock.json'));
  const wanted = createHash('sha256').update(lock).digest('hex');
  const stamp = path.join(root, 'node_modules', '.installed');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted && existsSync(projectNode)) {
    return;
  }
  console.log('Installing packages…');
  const install = spawnSync('npm', ['ci', '--no-progress'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (install.status !== 0) {
    console.error("The packages could not be installed: see npm's message above.");
    process.exit(1);
  }
  mkdirSync(path.dirname(stamp), { recursive: true });
  writeFileSync(stamp, wanted);
  // Saves the first start some seconds; without it the application does the same when it gets there.
  spawnSync(projectNode, [path.join(root, 'scripts', 'prepare-databases.ts')], {
    stdio: 'ignore',
    shell: process.platform === 'win32',
  });
}
