/** An application whose owner is signed in beside the made-up outside services. */

import { afterAll, beforeAll } from 'vitest';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance } from './harness.ts';

export type Running = { outside: OutsideServices; instance: Instance };

/** For all tests of a file, which find it in the record that this answers. */
export function besideOutsideServices(
  options: Parameters<typeof startOutsideServices>[0],
): Running {
  const running: Partial<Running> = {};
  beforeAll(async () => {
    running.outside = await startOutsideServices(options);
    running.instance = await startInstance({ outside: running.outside });
  });
  afterAll(async () => {
    await running.instance?.stop();
    await running.outside?.close();
  });
  return running as Running;
}
