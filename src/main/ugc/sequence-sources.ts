/** Where a final edit and the planners find what the graph only names. */

import { asArray, asText } from '#common/loose-values.ts';
import type { StudioGraphNode } from '#common/studio-graph.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { getJob } from './job-records.ts';
import { getAsset, type MediaAsset } from './media-library/assets.ts';
import type { SequenceSources } from './sequence-spec.ts';
import type { StudioFile } from './studio-files.ts';
import { nodeLabel } from './studio-graph.ts';
import type { WordTiming } from './word-timing.ts';

/** The library file that is picked in an Upload node. */
export function uploadAsset(file: Pick<StudioFile, 'graph'>, node: StudioGraphNode): MediaAsset {
  const asset = getAsset(asText(node.data.assetId) ?? '');
  if (asset) return asset;
  const label = nodeLabel(file.graph, node);
  throw new MediaJobError(`${label}: pick a file from your library`, 'STUDIO_INVALID');
}

export const sequenceSources: SequenceSources = {
  uploadAsset,
  /** Of a clip's steps only the speech has them. */
  wordTimings({ stepJobIds, jobId }) {
    const jobIds = stepJobIds ?? (jobId ? [jobId] : []);
    const timings = jobIds
      .map((id) => getJob(id)?.metadata.wordTimings)
      .find((found) => Array.isArray(found));
    return timings ? (asArray(timings) as WordTiming[]) : null;
  },
};
