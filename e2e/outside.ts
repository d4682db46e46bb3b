/**
 * One application for the tests of several modules: its owner is signed in beside the made-up outside services.
 * To start one takes longer than most tests.
 */

import { afterAll, beforeAll, describe } from 'vitest';
import type { Company } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance } from './harness.ts';

type Options = Parameters<typeof startOutsideServices>[0] & { company: Company };

/** What the tests find: the company at once, the others while they run. */
export const running = {} as { company: Company; outside: OutsideServices; instance: Instance };

/**
 * The modules' tests, one module after the other. Each runs alone, too, with `-t` and its name: none needs what
 * another has done, and after a failure the next one begins beside a new application. Whoever saves settings of
 * the co-founder comes late: from then on it briefs all apps by itself.
 */
export function besideOutsideServices(
  options: Options,
  modules: Record<string, () => Promise<unknown>>,
): void {
  running.company = options.company;
  let isNew = true;
  const start = async () => {
    running.outside = await startOutsideServices(options);
    // A plain shell, without what its owner has set up.
    const environment = { SHELL: '/bin/sh' };
    running.instance = await startInstance({ outside: running.outside, environment });
  };
  const stop = async () => {
    await running.instance?.stop();
    await running.outside?.close();
  };
  beforeAll(start);
  afterAll(stop);
  for (const [name, load] of Object.entries(modules)) {
    describe(name, async () => {
      // biome-ignore lint/correctness/noEmptyPattern: Vitest wants to see which of its fixtures are used.
      beforeAll(async ({}, { file }) => {
        if (file.tasks.some(({ result }) => result?.state === 'fail')) {
          await stop();
          await start();
        } else if (!isNew) {
          const { page } = running.instance;
          // Else it would open where it was.
          await page.evaluate(() => history.replaceState(null, ''));
          await page.reload();
        }
        isNew = false;
      });
      await load();
    });
  }
}
