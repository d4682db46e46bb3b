/**
 * What a node has paid for before a later step of it failed. A run that asks for the same again goes on
 * with it.
 */

import { createHash } from 'node:crypto';
import { getJob } from '../job-records.ts';
import { assetsOf } from '../media-library/assets.ts';
import type { StudioNodeResult } from '../studio-files.ts';
import type { PlanStep } from './planners.ts';

/** The step as it is priced: there the files that go into it have names that never change. */
export function recipeOf({ build }: PlanStep): string {
  const { model, input } = build({});
  return createHash('sha256')
    .update(JSON.stringify([model.id, input]))
    .digest('hex');
}

/** In the order of the steps. */
export function keptJobIds(
  result: StudioNodeResult | undefined,
  steps: readonly PlanStep[],
): string[] {
  if (result?.status !== 'failed') return [];
  const { stepJobIds = [] } = result;
  const open = steps.findIndex((step, at) => {
    const job = getJob(stepJobIds[at] ?? '');
    const isThere = job?.status === 'completed' && assetsOf(job.outputAssetIds).length > 0;
    return !isThere || job.metadata.recipe !== recipeOf(step);
  });
  return stepJobIds.slice(0, open < 0 ? steps.length : open);
}
