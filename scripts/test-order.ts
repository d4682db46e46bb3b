/** The slowest files begin first, so that none runs alone at the end: on a new machine nothing tells which. */

import { BaseSequencer, type TestSpecification } from 'vitest/node';

const SLOWEST = [
  'src/server/database/local-database.test.ts',
  'src/main/cofounder-worker/manager.test.ts',
  'src/main/ugc/final-edit-render.test.ts',
  'src/local-service/server.test.ts',
  'src/main/datasets/apple-ads/sync.test.ts',
  'src/integrations/hosted/app-store-connect/cloud-metrics-sync.test.ts',
];

const isSlow = ({ moduleId }: TestSpecification) => SLOWEST.some((file) => moduleId.endsWith(file));

export default class SlowestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const { slow = [], others = [] } = Object.groupBy(await super.sort(files), (file) =>
      isSlow(file) ? 'slow' : 'others',
    );
    return [...slow, ...others];
  }
}
