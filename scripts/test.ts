/** Everything that CI runs: types, lint, rooms, then all tests. */

import { spawnSync } from 'node:child_process';
import path from 'node:path';
import { FOR_TESTS, installPrograms } from './programs.ts';

const root = path.resolve(import.meta.dirname, '..');

function run(program: string, programArguments: string[]): void {
  const result = spawnSync(program, programArguments, { cwd: root, stdio: 'inherit' });
  if (result.status !== 0) process.exit(result.status ?? 1);
}

installPrograms(FOR_TESTS);

const bin = (name: string) => path.join(root, 'node_modules', '.bin', name);
run(process.execPath, [path.join(root, 'scripts', 'check.ts'), '--no-tests']);
run(bin('vitest'), ['run']);
