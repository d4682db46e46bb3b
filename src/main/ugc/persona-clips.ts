/** A persona's clips on this machine: asked for, made, looked over and made again. */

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
import { createJob, getJob } from './job-records.ts';
import { falPriceOf, falUrlFor, patiently, requireFalKey, runJob } from './media-jobs.ts';
import { getPersona, requirePersona } from './persona-records.ts';
import { personaReferenceUrls } from './run-planning/job-context.ts';
import { getStudioFile, type StudioFile } from './studio-files.ts';
import { inputsOf, nodeById } from './studio-graph.ts';
import { quoteRun, startStudioRun } from './studio-runs.ts';

const log = createLogger('studio');

export async function quoteClip(
  persona: Persona,
  input: ClipRequest,
): Promise<{ clip: CheckedClip; costUsd: number }> {
  const { clip, jobs } = await checkedClip(persona, input, () =>
    personaReferenceUrls(persona, true),
  );
  return { clip, costUsd: await falPriceOf(jobs) };
}

/** It is made in the background; `origin` tells who asked for it, and in which place of the story. */
export async function createClip(
  persona: Persona,
  input: ClipRequest,
  origin: Pick<UgcClip, 'source' | 'episode'> = { source: 'desktop', episode: null },
): Promise<{ clip: UgcClip; costUsd: number }> {
  const { clip, costUsd } = await quoteClip(persona, input);
  await requireFalKey();
  const stored = insertClip({
    ...{ ...UNMADE_CLIP, ...clip, metadata: {}, personaId: persona.id },
    ...{ source: origin.source, episode: origin.episode },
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

const jobIdsOf = (clip: UgcClip): Record<ClipStep, string | null> => ({
  still: clip.stillJobId,
  speech: asText(clip.metadata.speechJobId),
  video: clip.videoJobId,
});

/** The library's files that the steps have made. */
type ClipOutputs = Partial<Record<ClipStep, string>>;

async function makeClip(clipId: string): Promise<void> {
  const clip = getClip(clipId);
  const persona = clip && getPersona(clip.personaId);
  if (!clip || !persona) return;

  const outputs: ClipOutputs = clip.stillAssetId ? { still: clip.stillAssetId } : {};
  // After a restart the jobs that there are go on.
  const jobIds = jobIdsOf(clip);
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

/** A clip that failed goes on with what was made of it; any other is made anew and comes for review by itself. */
export async function regenerateClip(clip: UgcClip) {
  if (clip.status === 'failed') return continueClip(clip);
  if (!isReviewed(clip.status)) {
    throw new MediaJobError('This clip is still being made', 'CLIP_NOT_REGENERATABLE', 409);
  }
  const { studioFileId } = clip.metadata;
  const made =
    typeof studioFileId === 'string'
      ? await startStudioRun(...shotOf(clip, studioFileId))
      : await createClip(requirePersona(clip.personaId), requestOf(clip), clip);
  patchClip(clip.id, {
    status: 'rejected',
    ...('run' in made && { metadata: { ...clip.metadata, regeneratedByRunId: made.run.id } }),
  });
  return made;
}

export async function quoteRegeneration(clip: UgcClip): Promise<{ costUsd: number }> {
  const { studioFileId } = clip.metadata;
  const { costUsd } =
    clip.status === 'failed'
      ? await quoteOpenSteps(clip)
      : typeof studioFileId === 'string'
        ? await quoteRun(...shotOf(clip, studioFileId))
        : await quoteClip(requirePersona(clip.personaId), requestOf(clip));
  return { costUsd };
}

const requestOf = ({ title, script, scene, caption, pipeline, aspectRatio }: UgcClip) => ({
  ...{ title, script, scene, caption, pipeline, aspectRatio },
});

const isDone = (jobId: string | null) => getJob(jobId ?? '')?.status === 'completed';

async function quoteOpenSteps(clip: UgcClip): Promise<{ costUsd: number }> {
  const persona = requirePersona(clip.personaId);
  const refs = await personaReferenceUrls(persona, true);
  const jobIds = jobIdsOf(clip);
  const jobs = clipSteps(clip)
    .filter((step) => !isDone(jobIds[step]) && !(step === 'still' && clip.stillAssetId))
    .map((step) => planClipStep(step, persona, clip, refs));
  return { costUsd: await falPriceOf(jobs) };
}

async function continueClip(clip: UgcClip): Promise<{ clip: UgcClip; costUsd: number }> {
  const { costUsd } = await quoteOpenSteps(clip);
  await requireFalKey();
  const { still, speech, video } = jobIdsOf(clip);
  const kept = (jobId: string | null) => (isDone(jobId) ? jobId : null);
  const continued = patchClip(clip.id, {
    ...{ status: 'generating', error: null, stillJobId: kept(still), videoJobId: kept(video) },
    metadata: { ...clip.metadata, speechJobId: kept(speech) },
  });
  renderClip(clip.id);
  return { clip: continued, costUsd };
}

/** Where the clip was made, and what has to run there for another one. */
function shotOf(clip: UgcClip, studioFileId: string): [file: StudioFile, nodeIds: string[]] {
  const { nodeId, sourceNodeId } = clip.metadata;
  const file = getStudioFile(studioFileId);
  if (!file) {
    const message = 'The Studio file behind this clip was deleted';
    throw new MediaJobError(message, 'STUDIO_FILE_NOT_FOUND', 404);
  }
  const invalid = (message: string) => new MediaJobError(message, 'STUDIO_INVALID', 409);
  const output = nodeById(file.graph, asText(nodeId) ?? '');
  if (!output) throw invalid('Its Send to review node was removed from the canvas');
  const shot =
    nodeById(file.graph, asText(sourceNodeId) ?? '') ?? inputsOf(file.graph, output.id, 'media')[0];
  if (!shot) throw invalid('Its Talking clip was disconnected on the canvas');
  return [file, [shot.id, output.id]];
}
