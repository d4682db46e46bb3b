/** Runs of a studio file: priced first, then worked through node by node, over restarts too. */

import { rounded } from '#common/rounded.ts';
import { cutText } from '#common/short-text.ts';
import type { StudioGraphNode } from '#common/studio-graph.ts';
import type { RunQuote, StudioRun } from '#common/ugc.ts';
import { createLogger } from '#node/logger.ts';
import { asLocalError, MediaJobError } from '#ugc/errors.ts';
import { ugcDeps } from './deps.ts';
import { requireEncoder } from './encoder.ts';
import { engineEnd } from './engine-end.ts';
import { requireFalKey } from './media-jobs.ts';
import { runNode } from './run-node.ts';
import { localNodeJobContext, type NodeJobContext } from './run-planning/job-context.ts';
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
import { nodeById } from './studio-graph.ts';

const log = createLogger('studio');

const MAX_ERROR_CHARS = 500;

const invalid = (message: string) => new MediaJobError(message, 'STUDIO_INVALID');

/** Cutting a video and handing it over cost nothing. */
async function quoteNodeUsd(
  file: StudioFile,
  node: StudioGraphNode,
  ctx: NodeJobContext,
): Promise<number> {
  // What can't be cut is refused before its shots are paid for.
  if (node.kind === 'sequence') buildSequenceSpec(file, node, sequenceSources, true);
  const planned = await PLANNERS[node.kind]?.({ graph: file.graph, node, ctx });
  return (planned?.steps ?? []).reduce((sum, step) => sum + step.build({}).costUsd, 0);
}

export async function quoteRun(file: StudioFile, selected: readonly string[]): Promise<RunQuote> {
  if (selected.length === 0) throw invalid('Select at least one node to run');
  const { graph, nodeResults } = file;
  const nodeIds = planRun(graph, selected, (id) => nodeResults[id]?.status === 'completed');
  if (nodeIds.length === 0) {
    throw invalid('Nothing to run — select an Image, Video or Output node');
  }
  const nodes = nodeIds.flatMap((id) => nodeById(graph, id) ?? []);
  const ctx = localNodeJobContext(file, true);
  let costUsd = 0;
  for (const node of nodes) costUsd += await quoteNodeUsd(file, node, ctx);
  // Found out at the end of a run, everything before would be paid for.
  if (nodes.some(({ kind }) => kind === 'sequence')) await requireEncoder();
  return { nodeIds, costUsd: rounded(costUsd, 4) };
}

export async function startStudioRun(
  file: StudioFile,
  selected: readonly string[],
): Promise<{ run: StudioRun; costUsd: number }> {
  const { nodeIds, costUsd } = await quoteRun(file, selected);
  refuseSecondRun(file.id);
  await requireFalKey(412);
  // Another start may have come while the keychain was asked.
  refuseSecondRun(file.id);
  const run = insertRun(file.id, nodeIds, costUsd);
  for (const nodeId of nodeIds) {
    setNodeResult(file.id, nodeId, resultOf(run.id, { status: 'queued' }));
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
      const jobId = getStudioFile(fileId)?.nodeResults[nodeId]?.jobId ?? null;
      setNodeResult(fileId, nodeId, resultOf(runId, { status: 'failed', error: reason, jobId }));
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
  const { jobId = null, stepJobIds } = jobsOf(file.nodeResults[nodeId], runId);
  keep({ jobId, ...(stepJobIds && { stepJobIds }) });
  const current = getStudioFile(fileId) ?? file;
  await runNode({ file: current, runId, node, keep });
}

/** Those of another run are not its own. */
const jobsOf = (
  result: StudioNodeResult | undefined,
  runId: string,
): Pick<StudioNodeResult, 'jobId' | 'stepJobIds'> => (result?.runId === runId ? result : {});
