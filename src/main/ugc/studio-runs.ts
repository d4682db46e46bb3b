/** Runs of a studio file: priced first, then worked through node by node, over restarts too. */

import { cutText } from '#common/short-text.ts';
import type { StudioGraphNode } from '#common/studio-graph.ts';
import type { RunQuote, StudioRun } from '#common/ugc.ts';
import { createLogger } from '#node/logger.ts';
import { asLocalError, MediaJobError } from '#ugc/errors.ts';
import type { PreparedMediaJob } from '#ugc/media-models/prepare.ts';
import { ugcDeps } from './deps.ts';
import { requireEncoder } from './encoder.ts';
import { engineEnd } from './engine-end.ts';
import { getJob } from './job-records.ts';
import { falPriceOf, requireFalKey } from './media-jobs.ts';
import { runNode } from './run-node.ts';
import { localNodeJobContext, type NodeJobContext } from './run-planning/job-context.ts';
import { keptJobIds } from './run-planning/kept-steps.ts';
import { planRun } from './run-planning/plan-run.ts';
import { PLANNERS } from './run-planning/planners.ts';
import { activeRunId, getRun, insertRun, openRunIds, updateRun } from './run-records.ts';
import { sequenceSources } from './sequence-sources.ts';
import { buildSequenceSpec } from './sequence-spec.ts';
import {
  getStudioFile,
  type StudioFile,
  type StudioNodeResult,
  setNodeResult,
} from './studio-files.ts';
import { ancestorsWithin, nodeById } from './studio-graph.ts';

const log = createLogger('studio');

const MAX_ERROR_CHARS = 500;

const invalid = (message: string) => new MediaJobError(message, 'STUDIO_INVALID');

/** Cutting a video and handing it over have no steps, and cost nothing. */
async function stepsOf(file: StudioFile, node: StudioGraphNode, ctx: NodeJobContext) {
  // What can't be cut is refused before its shots are paid for.
  if (node.kind === 'sequence') buildSequenceSpec(file, node, sequenceSources, true);
  return (await PLANNERS[node.kind]?.({ graph: file.graph, node, ctx }))?.steps ?? [];
}

export async function quoteRun(file: StudioFile, selected: readonly string[]): Promise<RunQuote> {
  const { nodeIds, costUsd } = await checkedRun(file, selected);
  return { nodeIds, costUsd };
}

/** `kept` has the jobs of each node that needn't be done again. */
async function checkedRun(
  file: StudioFile,
  selected: readonly string[],
): Promise<RunQuote & { kept: ReadonlyMap<string, string[]> }> {
  if (selected.length === 0) throw invalid('Select at least one node to run');
  const { graph, nodeResults } = file;
  const nodeIds = planRun(graph, selected, (id) => nodeResults[id]?.status === 'completed');
  if (nodeIds.length === 0) {
    throw invalid('Nothing to run — select an Image, Video or Output node');
  }
  const nodes = nodeIds.flatMap((id) => nodeById(graph, id) ?? []);
  const ctx = localNodeJobContext(file, true);
  const kept = new Map<string, string[]>();
  const jobs: PreparedMediaJob[] = [];
  for (const node of nodes) {
    const steps = await stepsOf(file, node, ctx);
    // What it is made from is made anew itself.
    const isChanging = ancestorsWithin(graph, node.id, new Set(nodeIds)).length > 0;
    const done = isChanging ? [] : keptJobIds(nodeResults[node.id], steps);
    kept.set(node.id, done);
    jobs.push(...steps.slice(done.length).map((step) => step.build({})));
  }
  // Found out at the end of a run, everything before would be paid for.
  if (nodes.some(({ kind }) => kind === 'sequence')) await requireEncoder();
  return { nodeIds, costUsd: await falPriceOf(jobs), kept };
}

export async function startStudioRun(
  file: StudioFile,
  selected: readonly string[],
): Promise<{ run: StudioRun; costUsd: number }> {
  const { nodeIds, costUsd, kept } = await checkedRun(file, selected);
  refuseSecondRun(file.id);
  await requireFalKey(412);
  // Another start may have come while the keychain was asked.
  refuseSecondRun(file.id);
  const run = insertRun(file.id, nodeIds, costUsd);
  for (const nodeId of nodeIds) {
    const stepJobIds = kept.get(nodeId) ?? [];
    setNodeResult(file.id, nodeId, resultOf(run.id, { status: 'queued', stepJobIds }));
  }
  launch(run.id);
  return { run, costUsd };
}

function refuseSecondRun(fileId: string): void {
  if (activeRunId(fileId) === null) return;
  const message = 'This file is already running — wait for it to finish.';
  throw new MediaJobError(message, 'STUDIO_RUN_ACTIVE', 409);
}

const resultOf = (runId: string, result: Partial<StudioNodeResult>): StudioNodeResult => ({
  status: 'running',
  ...result,
  runId,
  updatedAt: new Date().toISOString(),
});

/** A run that the user started just before the others are taken up must not run twice. */
const executing = new Set<string>();

function launch(runId: string): void {
  if (executing.has(runId)) return;
  executing.add(runId);
  executeRun(runId)
    .catch((error) => {
      // It stays open, and goes on after the next start.
      if (!engineEnd.aborted) log.error('a run broke off', { runId, error });
    })
    .finally(() => executing.delete(runId));
}

export function resumeOpenRuns(): void {
  for (const runId of openRunIds()) launch(runId);
}

async function executeRun(runId: string): Promise<void> {
  const run = getRun(runId);
  if (!run || !['queued', 'running'].includes(run.status)) return;
  const { fileId, nodeIds } = run;
  const emit = () => ugcDeps().emit({ type: 'run-updated', fileId, runId });
  const end = (status: 'completed' | 'failed', error: string | null) =>
    updateRun(runId, { status, error, finishedAt: new Date().toISOString() });
  updateRun(runId, { status: 'running' });
  emit();
  for (const [at, nodeId] of nodeIds.entries()) {
    const file = getStudioFile(fileId);
    if (!file) return end('failed', 'File was deleted');
    const before = file.nodeResults[nodeId];
    if (before?.runId === runId && before.status === 'completed') continue;
    try {
      await executeNode(run, file, nodeId, emit);
    } catch (error) {
      engineEnd.throwIfAborted();
      log.warn('a node could not be run', { runId, nodeId, error });
      const reason = cutText(asLocalError(error).message, MAX_ERROR_CHARS);
      const done = jobsOf(getStudioFile(fileId)?.nodeResults[nodeId], runId);
      const failed = { status: 'failed', error: reason, costUsd: spentOn(done) } as const;
      setNodeResult(fileId, nodeId, resultOf(runId, { ...done, ...failed }));
      const skipped = { status: 'skipped', error: 'Skipped: an earlier node failed' } as const;
      for (const later of nodeIds.slice(at + 1)) {
        setNodeResult(fileId, later, resultOf(runId, skipped));
      }
      end('failed', reason);
      return emit();
    }
  }
  end('completed', null);
  emit();
}

async function executeNode(
  { id: runId, fileId }: StudioRun,
  file: StudioFile,
  nodeId: string,
  emit: () => void,
): Promise<void> {
  const node = nodeById(file.graph, nodeId);
  if (!node) throw invalid('The node was removed from the canvas');
  const keep = (result: Partial<StudioNodeResult>, thumbnailAssetId?: string | null) => {
    setNodeResult(fileId, nodeId, resultOf(runId, result), thumbnailAssetId);
    emit();
  };
  keep(jobsOf(file.nodeResults[nodeId], runId));
  const current = getStudioFile(fileId) ?? file;
  await runNode({ file: current, runId, node, keep });
}

/** Those of another run are not its own. */
const jobsOf = (
  result: StudioNodeResult | undefined,
  runId: string,
): Pick<StudioNodeResult, 'jobId' | 'stepJobIds'> => {
  const { jobId = null, stepJobIds = [] } = result?.runId === runId ? result : {};
  return { jobId, stepJobIds };
};

const spentOn = ({ stepJobIds = [] }: Pick<StudioNodeResult, 'stepJobIds'>): number =>
  stepJobIds.reduce((sum, id) => {
    const job = getJob(id);
    return sum + (job?.status === 'completed' ? job.costUsd : 0);
  }, 0);
