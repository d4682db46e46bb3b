/** What a run does at each kind of node. */

import { rm } from 'node:fs/promises';
import type { StudioGraphNode } from '#common/studio-graph.ts';
import { createLogger } from '#node/logger.ts';
import { isAppleCdnUrl } from '#ugc/app-store-images.ts';
import { asLocalError, MediaJobError } from '#ugc/errors.ts';
import { requireEncoder } from './encoder.ts';
import { engineEnd } from './engine-end.ts';
import { type RenderResult, renderSequence } from './final-edit-render.ts';
import { createJob, getJob, recordRenderJob } from './job-records.ts';
import { falUrlFor, patiently, requireFalKey, runJob, stamp } from './media-jobs.ts';
import { assetFilePath, requireAsset } from './media-library/assets.ts';
import { ensureDefaultFolder } from './media-library/folders.ts';
import { storeFile } from './media-library/storing.ts';
import { getPersona } from './persona-records.ts';
import { handOver } from './review-hand-over.ts';
import { localNodeJobContext } from './run-planning/job-context.ts';
import { recipeOf } from './run-planning/kept-steps.ts';
import { PLANNERS, type Planner, type StepOutputs } from './run-planning/planners.ts';
import { sequenceSources } from './sequence-sources.ts';
import { buildSequenceSpec, type MediaSource } from './sequence-spec.ts';
import { getStudioFile, type StudioFile, type StudioNodeResult } from './studio-files.ts';
import { nodeLabel, upstreamPersonaId } from './studio-graph.ts';

const log = createLogger('studio');

type NodeRun = {
  /** As it is now, with the results of the nodes before. */
  file: StudioFile;
  runId: string;
  node: StudioGraphNode;
  /** Keeps what the node has come to, and tells the screens. */
  keep: (result: Partial<StudioNodeResult>, thumbnailAssetId?: string | null) => void;
};

export async function runNode(run: NodeRun): Promise<void> {
  const { file, node } = run;
  const planner = PLANNERS[node.kind];
  if (planner) return runGeneration(planner, run);
  if (node.kind === 'sequence') return runSequence(run);
  if (node.kind === 'output') return run.keep({ status: 'completed', ...handOver(run) });
  const label = nodeLabel(file.graph, node);
  throw new MediaJobError(`${label} doesn't run on its own`, 'STUDIO_INVALID');
}

const isSound = (node: StudioGraphNode) => node.kind === 'voiceover' || node.kind === 'music';

async function runGeneration(planner: Planner, run: NodeRun): Promise<void> {
  const { file, runId, node, keep } = run;
  const before = file.nodeResults[node.id];
  // A node that a restart interrupted goes on with the jobs that it has.
  const stepJobIds =
    before?.runId === runId ? [...(before.stepJobIds ?? [before.jobId ?? []].flat())] : [];
  const planned = (quote: boolean) =>
    planner({ graph: file.graph, node, ctx: localNodeJobContext(file, quote) });
  const plan = () => planned(false);
  const { steps, persona } = await (stepJobIds.length > 0 ? patiently(plan) : plan());
  const recipes = (await planned(true)).steps.map(recipeOf);
  const outputs: StepOutputs = {};
  let assetIds: string[] = [];
  let costUsd = 0;
  for (const [at, step] of steps.entries()) {
    let jobId = stepJobIds[at];
    if (!jobId) {
      if (!getStudioFile(file.id)) throw new MediaJobError('File was deleted', 'STEP_FAILED', 404);
      jobId = createJob(step.build(outputs), {
        folderId: persona?.folderId ?? ensureDefaultFolder(),
        personaId: persona?.id ?? null,
        source: 'studio',
        metadata: {
          ...{ studioFileId: file.id, studioRunId: runId, nodeId: node.id },
          ...{ purpose: node.kind, step: step.key, recipe: recipes[at] },
        },
      }).id;
      stepJobIds[at] = jobId;
      keep({ jobId, stepJobIds });
    }
    const outcome = await runJob(jobId);
    if (!outcome.ok) throw new MediaJobError(outcome.reason, 'STEP_FAILED', 502);
    const [first] = outcome.assetIds;
    if (!first) throw new MediaJobError('The model returned no output', 'STEP_FAILED', 502);
    assetIds = outcome.assetIds;
    costUsd += getJob(jobId)?.costUsd ?? 0;
    if (at < steps.length - 1) {
      outputs[step.key] = await patiently(async () => falUrlFor(first, await requireFalKey()));
    }
  }
  keep(
    { status: 'completed', jobId: stepJobIds.at(-1) ?? null, stepJobIds, assetIds, costUsd },
    isSound(node) ? null : assetIds[0],
  );
}

function resolveSource(source: MediaSource): string {
  if ('assetId' in source) return assetFilePath(requireAsset(source.assetId));
  if (isAppleCdnUrl(source.url)) return source.url;
  throw new MediaJobError(
    'Only library files and App Store images can go into an edit',
    'RENDER_SOURCE_INVALID',
  );
}

async function runSequence({ file, runId, node, keep }: NodeRun): Promise<void> {
  const spec = buildSequenceSpec(file, node, sequenceSources);
  const persona = getPersona(upstreamPersonaId(file.graph, node.id) ?? '');
  const folderId = persona?.folderId ?? ensureDefaultFolder();
  const programs = await requireEncoder();
  let rendered: RenderResult;
  try {
    rendered = await renderSequence(spec, {
      ...programs,
      resolveSource,
      log: log.info,
      signal: engineEnd,
    });
  } catch (error) {
    engineEnd.throwIfAborted();
    log.warn('a final edit could not be cut', error);
    throw new MediaJobError(asLocalError(error).message, 'RENDER_FAILED', 500);
  }
  const { file: video, plan, workDir } = rendered;
  try {
    const asset = await storeFile(video, {
      name: `final-edit-${stamp()}.mp4`,
      mimeType: 'video/mp4',
      durationMs: Math.round(plan.totalDuration * 1000),
      folderId,
    });
    const job = recordRenderJob(spec, [asset.id], {
      folderId,
      personaId: persona?.id ?? null,
      metadata: {
        ...{ studioFileId: file.id, studioRunId: runId, nodeId: node.id, purpose: 'sequence' },
        ...{ durationSec: plan.totalDuration, shots: spec.shots.length },
      },
    });
    const done = { jobId: job.id, stepJobIds: [job.id], assetIds: [asset.id] };
    keep({ status: 'completed', ...done }, asset.id);
  } finally {
    await rm(workDir, { recursive: true, force: true });
  }
}
