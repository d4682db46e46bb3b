/** A persona's clips on this machine: asked for, made, looked over and made again. */

import type { StudioRun } from '#bridge/ugc.ts';
import { asRecord, asText, type LooseRecord } from '#common/loose-values.ts';
import type { Persona } from '#common/persona.ts';
import { cutText } from '#common/short-text.ts';
import { type ClipRequest, type UgcClip, UNMADE_CLIP } from '#common/ugc-clip.ts';
import { createLogger } from '#node/logger.ts';
import { asLocalError, MediaJobError } from '#ugc/errors.ts';
import {
  APPROVAL_CHECKLIST,
  type CheckedClip,
  type ClipStep,
  checkedClip,
  clipSteps,
  planClipStep,
} from '#ugc/persona-clips.ts';
import { getClip, insertClip, listClips, MOST_CLIPS, patchClip } from './clip-records.ts';
import { engineEnd } from './engine-end.ts';
import { createJob } from './job-records.ts';
import { falUrlFor, patiently, requireFalKey, runJob } from './media-jobs.ts';
import { getPersona } from './persona-records.ts';
import { personaReferenceUrls } from './run-planning/job-context.ts';
import { getStudioFile } from './studio-files.ts';
import { inputsOf, nodeById } from './studio-graph.ts';
import { startStudioRun } from './studio-runs.ts';

const log = createLogger('studio');

export function quoteClip(
  persona: Persona,
  input: ClipRequest,
): Promise<{ clip: CheckedClip; costUsd: number }> {
  return checkedClip(persona, input, () => personaReferenceUrls(persona, true));
}

/** It is made in the background. */
export async function createClip(
  persona: Persona,
  input: ClipRequest,
): Promise<{ clip: UgcClip; costUsd: number }> {
  const { clip, costUsd } = await quoteClip(persona, input);
  await requireFalKey();
  const stored = insertClip({
    ...{ ...UNMADE_CLIP, ...clip },
    ...{ source: 'desktop', episode: null, metadata: {}, personaId: persona.id },
  });
  renderClip(stored.id);
  return { clip: stored, costUsd };
}

const rendering = new Set<string>();

/** Never fails: the clip keeps what went wrong. */
export async function renderClip(clipId: string): Promise<void> {
  if (rendering.has(clipId)) return;
  rendering.add(clipId);
  try {
    await makeClip(clipId);
  } catch (error) {
    // It is taken up again after the next start.
    if (engineEnd.aborted) return;
    log.warn('a clip could not be made', { clipId, error });
    patchClip(clipId, { status: 'failed', error: cutText(asLocalError(error).message, 1000) });
  } finally {
    rendering.delete(clipId);
  }
}

export function resumeClips(): void {
  for (const { id } of listClips({ status: 'generating', limit: MOST_CLIPS })) renderClip(id);
}

/** The library's files that the steps have made. */
type ClipOutputs = Partial<Record<ClipStep, string>>;

async function makeClip(clipId: string): Promise<void> {
  const clip = getClip(clipId);
  const persona = clip && getPersona(clip.personaId);
  if (!clip || !persona) return;

  const outputs: ClipOutputs = clip.stillAssetId ? { still: clip.stillAssetId } : {};
  // After a restart the jobs that there are go on.
  const jobIds: Record<ClipStep, string | null> = {
    still: clip.stillJobId,
    speech: asText(clip.metadata.speechJobId),
    video: clip.videoJobId,
  };
  for (const step of clipSteps(clip)) {
    outputs[step] ??= await outputOf(
      jobIds[step] ?? (await createStepJob(clip, persona, step, outputs)),
    );
    if (step === 'still') patchClip(clipId, { stillAssetId: outputs.still });
  }
  patchClip(clipId, { status: 'ready', videoAssetId: outputs.video, error: null });
}

async function createStepJob(
  clip: UgcClip,
  persona: Persona,
  step: ClipStep,
  outputs: ClipOutputs,
): Promise<string> {
  const plan = async () => {
    const refs = await personaReferenceUrls(persona, false);
    const made: ClipOutputs = {};
    for (const [name, assetId] of Object.entries(outputs)) {
      made[name as ClipStep] = await falUrlFor(assetId, await requireFalKey());
    }
    return planClipStep(step, persona, clip, refs, made);
  };
  const isPaidFor = Object.keys(outputs).length > 0;
  const { id } = createJob(await (isPaidFor ? patiently(plan) : plan()), {
    folderId: persona.folderId,
    personaId: persona.id,
    source: 'persona',
    metadata: { clipId: clip.id, purpose: step },
  });
  const noted = {
    still: { stillJobId: id },
    speech: { metadata: { ...clip.metadata, speechJobId: id } },
    video: { videoJobId: id },
  };
  patchClip(clip.id, noted[step]);
  return id;
}

async function outputOf(jobId: string): Promise<string> {
  const outcome = await runJob(jobId);
  const reason = outcome.ok ? 'The model returned no output' : outcome.reason;
  const output = outcome.ok && outcome.assetIds[0];
  if (!output) throw new MediaJobError(reason, 'STEP_FAILED', 502);
  return output;
}

type Review = { title?: unknown; caption?: unknown; status?: unknown; checklist?: unknown };

const REVIEWED = ['ready', 'approved', 'rejected'] as const;
const isReviewed = (status: unknown) => REVIEWED.find((one) => one === status);

export function updateClipReview(clip: UgcClip, review: Review): UgcClip {
  const { title, caption, checklist } = review;
  const status = isReviewed(review.status);
  if (review.status !== undefined && !(status && isReviewed(clip.status))) {
    throw new MediaJobError('Only a rendered clip can be approved or rejected', 'INVALID_STATUS');
  }
  return patchClip(clip.id, {
    ...(title !== undefined && { title: cutText(String(title), 120) }),
    ...(caption !== undefined && { caption: cutText(String(caption), 2200) }),
    ...(status && { status }),
    ...(status === 'approved' && {
      metadata: { ...clip.metadata, ...approvalMetadata(asRecord(checklist)) },
    }),
  });
}

const approvalMetadata = (checklist: LooseRecord | null) => ({
  approval: {
    approvedAt: new Date().toISOString(),
    ...(checklist && {
      checklist: Object.fromEntries(
        APPROVAL_CHECKLIST.map(({ id }) => [id, checklist[id] === true]),
      ),
    }),
  },
});

/** Makes the clip's shot again in its studio file; the new clip comes for review by itself. */
export async function regenerateClip(clip: UgcClip): Promise<{ run: StudioRun; costUsd: number }> {
  if (!isReviewed(clip.status)) {
    throw new MediaJobError(
      'Only a clip waiting for review, approved or rejected can be regenerated',
      'CLIP_NOT_REGENERATABLE',
      409,
    );
  }
  const { studioFileId, nodeId, sourceNodeId } = clip.metadata;
  if (typeof studioFileId !== 'string' || typeof nodeId !== 'string') {
    throw new MediaJobError("This clip wasn't made in Studio", 'CLIP_NOT_FROM_STUDIO', 409);
  }
  const file = getStudioFile(studioFileId);
  if (!file) {
    const message = 'The Studio file behind this clip was deleted';
    throw new MediaJobError(message, 'STUDIO_FILE_NOT_FOUND', 404);
  }
  const invalid = (message: string) => new MediaJobError(message, 'STUDIO_INVALID', 409);
  if (!nodeById(file.graph, nodeId)) {
    throw invalid('Its Send to review node was removed from the canvas');
  }
  const shot =
    nodeById(file.graph, asText(sourceNodeId) ?? '') ?? inputsOf(file.graph, nodeId, 'media')[0];
  if (!shot) throw invalid('Its Talking clip was disconnected on the canvas');
  const started = await startStudioRun(file, [shot.id, nodeId]);
  patchClip(clip.id, {
    status: 'rejected',
    metadata: { ...clip.metadata, regeneratedByRunId: started.run.id },
  });
  return started;
}
