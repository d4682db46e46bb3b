/**
 * End-to-end tests begin, then come the slowest of the unit tests, so that nothing long runs alone at the end:
 * on a new machine nothing tells which these are.
 */

import { BaseSequencer, type TestSpecification } from 'vitest/node';

const SLOWEST = [
  'src/server/database/local-database.test.ts',
  'src/main/cofounder-worker/manager.test.ts',
  'src/main/ugc/final-edit-render.test.ts',
  'src/local-service/server.test.ts',
  'src/main/datasets/apple-ads/sync.test.ts',
  'src/integrations/hosted/app-store-connect/cloud-metrics-sync.test.ts',
];

function turnOf({ moduleId, project }: TestSpecification): 'e2e' | 'slow' | 'others' {
  if (project.name === 'e2e') return 'e2e';
  return SLOWEST.some((file) => moduleId.endsWith(file)) ? 'slow' : 'others';
}

export default class SlowestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const { e2e = [], slow = [], others = [] } = Object.groupBy(await super.sort(files), turnOf);
    return [...e2e, ...slow, ...others];
  }
}
