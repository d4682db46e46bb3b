import { spawnSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';

const program = path.join(mkdtempSync(path.join(tmpdir(), 'run-')), 'program.mjs');
const run = (...options: string[]) => {
  const file = path.join(import.meta.dirname, 'run.mjs');
  return spawnSync(process.execPath, [file, ...options, program], { encoding: 'utf8' });
};

test.runIf(process.platform !== 'win32')(
  'a crashed application starts again, but not for ever',
  () => {
    writeFileSync(program, `console.log('up'); process.kill(process.pid, 'SIGKILL');`);
    expect(run('--restart')).toMatchObject({ stdout: 'up\nup\n', status: 1 });
    expect(run().stdout).toBe('up\n');

    writeFileSync(program, `console.log('up'); process.exitCode = 3;`);
    expect(run('--restart')).toMatchObject({ stdout: 'up\n', status: 3 });
  },
);
