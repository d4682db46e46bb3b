/** An application beside the made-up hosted service. */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll } from 'vitest';
import type { Company } from '../demo/company.ts';
import { type HostedService, startHostedService } from '../demo/hosted-service.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance } from './harness.ts';

export type Hosted = { outside: OutsideServices; hosted: HostedService; instance: Instance };

/** For all tests of a file, which find it in the record that this answers. */
export function besideHostedService(company: Company): Hosted {
  const running: Partial<Hosted> = {};
  const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-hosted-'));
  beforeAll(async () => {
    const outside = await startOutsideServices({ company, customersPerProject: 5 });
    running.outside = outside;
    const hosted = await startHostedService(folder, outside);
    running.hosted = hosted;
    running.instance = await startInstance({ outside, environment: hosted.variables });
  });
  afterAll(async () => {
    await running.instance?.stop();
    await running.hosted?.close();
    await running.outside?.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return running as Hosted;
}
