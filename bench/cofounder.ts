/** What the co-founder on this machine takes: time after choosing it, and memory while it waits. */

import { execFileSync } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { type Instance, startInstance, workersOf } from '../e2e/harness.ts';
import type { Figure } from '../scripts/bench.ts';

const ROUNDS = 3;

/** From the choice to the worker's first answer. */
function secondsToAnswer({ page }: Instance): Promise<number> {
  return page.evaluate(async () => {
    const bridge = window.orvantaDesktop;
    const claims = { sub: '00000000-0000-4000-8000-000000000001', email: 'ida@example.com' };
    const request = { method: 'GET', path: '/cofounder/preferences', apiBase: 'api' } as const;
    const start = performance.now();
    await bridge?.cofounderRuntimeUpdate({ mode: 'local' });
    const accessToken = `.${btoa(JSON.stringify(claims))}.`;
    const answer = await bridge?.callAuthenticatedApi({ ...request, accessToken });
    const seconds = (performance.now() - start) / 1000;
    if (!answer?.ok) throw new Error(`The co-founder answered ${JSON.stringify(answer)}`);
    return seconds;
  });
}

/** In MB, of the application and all that it started; the page's browser isn't among these. */
function memoryOf({ process: { pid } }: Instance): number {
  const table = execFileSync('ps', ['-eo', 'pid=,ppid=,rss='], { encoding: 'utf8' });
  const processes = table
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
  const sum = (parent: number | undefined): number =>
    processes
      .filter(([, of]) => of === parent)
      .reduce((total, [id, , size = 0]) => total + size + sum(id), 0);
  const own = processes.find(([id]) => id === pid)?.[2] ?? 0;
  return (own + sum(pid)) / 1024;
}

/** The start looks through the store in a process that ends after an idle minute. */
async function endOfReads(instance: Instance): Promise<void> {
  do await wait(5000);
  while (workersOf(instance, 'orvanta-reads').length > 0);
}

/** The quickest is the one that nothing else on the machine slowed down. */
export default async function benchmark(): Promise<Figure[]> {
  const first: number[] = [];
  const later: number[] = [];
  let memory = Number.NaN;
  for (let round = 0; round < ROUNDS; round += 1) {
    const instance = await startInstance();
    try {
      first.push(await secondsToAnswer(instance));
      await instance.call('cofounderRuntimeUpdate', { mode: 'cloud' });
      await wait(500);
      later.push(await secondsToAnswer(instance));
      if (round === ROUNDS - 1) {
        await endOfReads(instance);
        memory = memoryOf(instance);
      }
    } finally {
      await instance.stop();
    }
  }
  return [
    { name: 'co-founder with a new database', value: Math.min(...first), unit: 's', limit: 2.5 },
    { name: 'co-founder with its database', value: Math.min(...later), unit: 's', limit: 1.5 },
    {
      name: "all processes but the browser's, idle",
      value: memory,
      unit: 'MB',
      limit: 450,
    },
  ];
}
