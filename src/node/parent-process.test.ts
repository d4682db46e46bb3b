import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('a program that listens to nobody ends with its parent', async () => {
  const module = JSON.stringify(new URL('./parent-process.ts', import.meta.url).href);
  const busy = `import(${module}).then(({ endWithParent }) => {
    endWithParent();
    console.log(process.pid);
    setTimeout(() => { for (;;); }, 100);
  });`;
  const parent = `require('node:child_process').spawn(
    process.execPath, ['-e', ${JSON.stringify(busy)}], { stdio: 'inherit', detached: true });
    setInterval(() => undefined, 1000);`;
  const started = spawn(process.execPath, ['-e', parent], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [told] = await once(started.stdout, 'data');
  const pid = Number(told);
  expect(isAlive(pid)).toBe(true);
  started.kill('SIGKILL');
  await expect.poll(() => isAlive(pid), { timeout: 10_000 }).toBe(false);
}, 30_000);
