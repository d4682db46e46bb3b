/** A persona's talking clip: what may be asked for, and which jobs make it. */

import { getMediaModel } from '#common/media-models/catalogue.ts';
import {
  estimateSpeechSeconds,
  fitDuration,
  MAX_SCRIPT_CHARS,
  PLACEHOLDER_IMAGE,
  PLACEHOLDER_SPEECH,
} from '#common/media-models/costs.ts';
import type { VideoModel, VideoModelMode } from '#common/media-models/media-model.ts';
import {
  DEFAULT_VOICE,
  DEFAULT_VOICE_PIPELINE,
  SPEECH_MODEL,
} from '#common/media-models/voices.ts';
import type { Persona } from '#common/persona.ts';
import { cutText } from '#common/short-text.ts';
import type { ClipPipeline, ClipRequest } from '#common/ugc-clip.ts';
import { MediaJobError } from './errors.ts';
import {
  MAX_VIDEO_REFERENCES,
  type PreparedMediaJob,
  prepareAudioJob,
  prepareImageJob,
  prepareVideoJob,
} from './media-models/prepare.ts';
import { buildCreatorLock } from './persona.ts';
import {
  avatarMotionPrompt,
  negativesFor,
  stillPrompt,
  talkingVideoPrompt,
} from './prompt-specs.ts';

export type CheckedClip = Required<ClipRequest>;

const PIPELINES: Readonly<Record<ClipPipeline, { modelId: string; mode: VideoModelMode }>> = {
  still_then_video: { modelId: 'veo-3.1-fast', mode: 'image-to-video' },
  reference_video: { modelId: 'veo-3.1-reference', mode: 'reference-to-video' },
};

const USUAL_SECONDS = 8;

/**
 * A persona with a voice speaks in it, as in the studio, and a model moves the still to the speech. Only
 * whoever asks for a certain video model, or for the look itself as its source, gets that model's voice.
 */
export function normalizeClip(
  { voiceId }: Pick<Persona, 'voiceId'>,
  input: ClipRequest,
): CheckedClip {
  const script = input.script.trim();
  if (!script) {
    throw new MediaJobError('script is required (what the persona says)', 'MISSING_SCRIPT');
  }
  if (script.length > MAX_SCRIPT_CHARS) {
    throw new MediaJobError(
      `script is too long for one clip (max ${MAX_SCRIPT_CHARS} chars, ~8s of speech)`,
      'SCRIPT_TOO_LONG',
    );
  }
  const { pipeline = 'still_then_video' } = input;
  if (!Object.hasOwn(PIPELINES, pipeline)) {
    throw new MediaJobError(
      'pipeline must be still_then_video or reference_video',
      'INVALID_PIPELINE',
    );
  }
  const isVoiced = Boolean(voiceId) && !input.videoModelId && pipeline === 'still_then_video';
  const film = isVoiced
    ? { videoModelId: DEFAULT_VOICE_PIPELINE, durationSec: estimateSpeechSeconds(script) }
    : modelFilm(speakingModel(input.videoModelId, pipeline), input.durationSec);
  const short = (text: string | undefined, max: number) => cutText(text?.trim() ?? '', max);
  return {
    title: short(input.title, 120),
    script,
    scene: short(input.scene, 600),
    caption: short(input.caption, 2200),
    pipeline,
    ...film,
    aspectRatio: input.aspectRatio ?? '9:16',
  };
}

const modelFilm = (model: VideoModel, seconds = USUAL_SECONDS) => ({
  videoModelId: model.id,
  durationSec: fitDuration(model, seconds),
});

function speakingModel(id: string | undefined, pipeline: ClipPipeline): VideoModel {
  const { modelId, mode } = PIPELINES[pipeline];
  const model = getMediaModel(id ?? modelId);
  if (model?.kind !== 'video' || model.mode !== mode) {
    throw new MediaJobError(`videoModelId must be a ${mode} model`, 'INVALID_MODEL');
  }
  if (!model.nativeAudio) {
    throw new MediaJobError(
      `${model.label} makes silent video, so it can't say the script — pick a model with audio`,
      'INVALID_MODEL',
    );
  }
  return model;
}

const needsLook = (message: string) => new MediaJobError(message, 'PERSONA_NEEDS_LOOK', 409);

/** Refuses what couldn't be made, and tells with which jobs it is. `findLook` answers where the models see the persona's look. */
export async function checkedClip(
  persona: Persona,
  input: ClipRequest,
  findLook: () => Promise<string[]>,
) {
  const clip = normalizeClip(persona, input);
  if (persona.referenceAssetIds.length === 0) {
    throw needsLook("Pick the persona's look (reference images) before making clips");
  }
  const refs = await findLook();
  return { clip, jobs: clipSteps(clip).map((step) => planClipStep(step, persona, clip, refs)) };
}

export type ClipStep = 'still' | 'speech' | 'video';

const isVoiced = ({ videoModelId }: Pick<CheckedClip, 'videoModelId'>): boolean => {
  const model = getMediaModel(videoModelId);
  return model?.kind === 'video' && model.mode === 'audio-to-video';
};

/** What is made for a clip, in this order. */
export const clipSteps = (clip: Pick<CheckedClip, 'videoModelId' | 'pipeline'>): ClipStep[] => [
  ...(clip.pipeline === 'still_then_video' ? (['still'] as const) : []),
  ...(isVoiced(clip) ? (['speech'] as const) : []),
  'video',
];

/**
 * `refs` are the persona's look, `made` tells where the models can read the earlier steps' outputs: without
 * them the video is only checked and priced.
 */
export function planClipStep(
  step: ClipStep,
  persona: Persona,
  clip: CheckedClip,
  refs: readonly string[],
  made: Partial<Record<ClipStep, string>> = {},
): PreparedMediaJob {
  if (refs.length === 0) {
    throw needsLook("The persona's look images are missing from the library — pick the look again");
  }
  const { scene, script, pipeline, videoModelId, durationSec, aspectRatio } = clip;
  if (step === 'still') {
    const direction = scene || 'talking to the camera at home';
    return prepareImageJob({
      modelId: 'nano-banana',
      prompt: stillPrompt({ persona, shot: {}, direction }),
      imageUrls: [...refs],
      aspectRatio,
    });
  }
  if (step === 'speech') {
    const voice = persona.voiceId ?? DEFAULT_VOICE;
    return prepareAudioJob({ modelId: SPEECH_MODEL, text: script, voice });
  }
  const video = { modelId: videoModelId, durationSec, aspectRatio };
  const imageUrl = made.still ?? PLACEHOLDER_IMAGE;
  if (isVoiced(clip)) {
    return prepareVideoJob({
      ...video,
      prompt: avatarMotionPrompt({ persona, shot: {}, direction: scene }),
      imageUrl,
      audioUrl: made.speech ?? PLACEHOLDER_SPEECH,
    });
  }
  return prepareVideoJob({
    ...video,
    audio: true,
    prompt: talkingVideoPrompt({ persona, shot: {}, direction: scene, script }),
    negativePrompt: negativesFor(buildCreatorLock(persona), { video: true }).join(', '),
    ...(pipeline === 'reference_video'
      ? { referenceImageUrls: refs.slice(0, MAX_VIDEO_REFERENCES) }
      : { imageUrl }),
  });
}

/** What the owner confirms before a clip counts as approved. */
export const APPROVAL_CHECKLIST = [
  { id: 'face', label: 'It is the same person: face, hair and build match the look' },
  { id: 'speech', label: 'Every word is clear, and the lips move with it' },
  { id: 'hands', label: 'Hands, teeth and background look natural' },
  { id: 'claims', label: 'What is said about the app is true' },
  { id: 'disclosure', label: 'The post will say that it was made with AI' },
] as const;
