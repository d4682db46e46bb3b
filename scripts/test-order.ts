/**
 * The slowest files begin first, so that none runs alone at the end: on a new machine nothing tells which. The
 * other end-to-end tests follow, and at last the many short ones.
 */

import { BaseSequencer, type TestSpecification } from 'vitest/node';

const SLOWEST = [
  'e2e/kit.test.ts',
  // Makes the pages and the account that the others then have.
  'e2e/marketing.test.ts',
  'src/server/database/local-database.test.ts',
  'src/main/cofounder-worker/manager.test.ts',
  'src/main/ugc/final-edit-render.test.ts',
  'src/local-service/server.test.ts',
  'src/main/datasets/apple-ads/sync.test.ts',
  'src/integrations/hosted/app-store-connect/cloud-metrics-sync.test.ts',
  // Short files that bring in long ones.
  'e2e/decisions.test.ts',
  'e2e/apps.test.ts',
  'e2e/launchmate.test.ts',
  'e2e/figures.test.ts',
  'e2e/tools.test.ts',
  'e2e/why.test.ts',
];

const placeOf = ({ moduleId }: TestSpecification) =>
  SLOWEST.findIndex((file) => moduleId.endsWith(file));

export default class SlowestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const { slow = [], others = [] } = Object.groupBy(await super.sort(files), (file) =>
      placeOf(file) < 0 ? 'others' : 'slow',
    );
    return [...slow.toSorted((one, other) => placeOf(one) - placeOf(other)), ...others];
  }
}
