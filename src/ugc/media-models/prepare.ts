/** Turns what a caller asks of a model into a checked and priced job, or refuses it. */

import { getMediaModel } from '#common/media-models/catalogue.ts';
import {
  AVATAR_MAX_SECONDS,
  estimateAudioCost,
  estimateImageCost,
  estimateVideoCost,
} from '#common/media-models/costs.ts';
import type {
  ImageModel,
  ImageRequest,
  MediaModel,
  MusicModel,
  MusicRequest,
  SpeechModel,
  SpeechRequest,
  VideoModel,
  VideoRequest,
} from '#common/media-models/media-model.ts';
import { cutText } from '#common/short-text.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { assertPublicHttpsUrl } from './public-address.ts';

type Prepared<Model extends MediaModel, Request> = {
  kind: Model['kind'];
  model: Model;
  request: Request;
  /** What the provider is sent. */
  input: Record<string, unknown>;
  /** An estimate, in US dollars. */
  costUsd: number;
};

export type PreparedMediaJob =
  | Prepared<ImageModel, ImageRequest>
  | Prepared<VideoModel, VideoRequest>
  | Prepared<SpeechModel, SpeechRequest>
  | Prepared<MusicModel, MusicRequest>;

export function modelOf<Kind extends MediaModel['kind']>(kind: Kind, id: string) {
  const model = getMediaModel(id);
  if (model?.kind !== kind) {
    throw new MediaJobError(`Unknown ${kind} model "${id}"`, 'INVALID_MODEL');
  }
  return model as Extract<MediaModel, { kind: Kind }>;
}

function required<Value>(value: Value | null | undefined, message: string, code: string): Value {
  if (!value) throw new MediaJobError(message, code);
  return value;
}

function requiredAddress(url: string | undefined, field: string, message: string, code: string) {
  const given = required(url, message, code);
  assertPublicHttpsUrl(given, field);
  return given;
}

/** With references, a model that has a variant for them is that variant, under its own id. */
function imageVariant(model: ImageModel, hasReferences: boolean): ImageModel {
  return hasReferences && model.edit ? { ...model, ...model.edit } : model;
}

const IMAGE_RATIOS = ['9:16', '16:9', '1:1', '4:5'];
const VIDEO_RATIOS = ['9:16', '16:9'];

type ImageJobInput = { modelId: string; prompt: string } & Partial<Omit<ImageRequest, 'prompt'>>;

export function prepareImageJob(input: ImageJobInput): Prepared<ImageModel, ImageRequest> {
  const entry = modelOf('image', input.modelId);
  const imageUrls = input.imageUrls ?? [];
  if (imageUrls.length > 0 && !entry.edit && entry.maxReferenceImages === 0) {
    throw new MediaJobError(
      `${entry.label} can't use reference photos — pick a model that edits from references`,
      'INVALID_REFERENCES',
    );
  }
  const model = imageVariant(entry, imageUrls.length > 0);
  const prompt = required(input.prompt.trim(), 'prompt is required', 'MISSING_PROMPT');
  const { count = 1, aspectRatio = '9:16', seed } = input;
  if (!Number.isInteger(count) || count < 1 || count > model.maxImages) {
    throw new MediaJobError(`count must be 1–${model.maxImages}`, 'INVALID_COUNT');
  }
  if (model.maxReferenceImages > 0 && imageUrls.length === 0) {
    throw new MediaJobError('imageUrls needs at least one reference image', 'MISSING_IMAGE');
  }
  if (imageUrls.length > model.maxReferenceImages) {
    throw new MediaJobError(
      `imageUrls allows up to ${model.maxReferenceImages} images`,
      'INVALID_REFERENCES',
    );
  }
  for (const [at, url] of imageUrls.entries()) assertPublicHttpsUrl(url, `imageUrls[${at}]`);
  if (!IMAGE_RATIOS.includes(aspectRatio)) {
    throw new MediaJobError('aspectRatio must be 9:16, 16:9, 1:1 or 4:5', 'INVALID_ASPECT_RATIO');
  }
  const request = { prompt, imageUrls, count, aspectRatio, seed };
  return {
    kind: 'image',
    model,
    request,
    input: model.mapInput(request),
    costUsd: estimateImageCost(model, count),
  };
}

type VideoJobInput = { modelId: string } & Partial<VideoRequest>;
type PreparedVideo = Prepared<VideoModel, VideoRequest>;

const MAX_PROMPT_CHARS = 4000;
/** The most pictures of a look from which one video is made. */
export const MAX_VIDEO_REFERENCES = 3;

export function prepareVideoJob(input: VideoJobInput): PreparedVideo {
  const model = modelOf('video', input.modelId);
  if (model.mode === 'audio-to-video' || model.mode === 'lipsync') {
    return prepareSpeechVideoJob(model, input);
  }
  const prompt = required(input.prompt?.trim(), 'prompt is required', 'MISSING_PROMPT');
  if (prompt.length > MAX_PROMPT_CHARS) {
    throw new MediaJobError(
      `prompt is too long (max ${MAX_PROMPT_CHARS} chars)`,
      'PROMPT_TOO_LONG',
    );
  }
  const { durations, resolutions } = model;
  const {
    durationSec = Math.max(...durations),
    resolution = model.defaultResolution,
    aspectRatio = '9:16',
  } = input;
  if (!durations.includes(durationSec)) {
    throw new MediaJobError(
      `${model.label} takes ${durations.join(', ')} second clips`,
      'INVALID_DURATION',
    );
  }
  if (!resolutions.includes(resolution)) {
    throw new MediaJobError(
      `${model.label} renders ${resolutions.join(', ')}`,
      'INVALID_RESOLUTION',
    );
  }
  if (!VIDEO_RATIOS.includes(aspectRatio)) {
    throw new MediaJobError('aspectRatio must be 9:16 or 16:9', 'INVALID_ASPECT_RATIO');
  }
  return pricedVideo(model, {
    prompt,
    ...firstFrameOrReferences(model, input),
    durationSec,
    resolution,
    aspectRatio,
    audio: model.nativeAudio && (input.audio ?? true),
    negativePrompt: input.negativePrompt?.trim() || undefined,
    seed: input.seed,
  });
}

function firstFrameOrReferences(
  { mode }: VideoModel,
  { imageUrl, referenceImageUrls = [] }: VideoJobInput,
) {
  if (mode === 'image-to-video') {
    const message = 'imageUrl is required for this model';
    return { imageUrl: requiredAddress(imageUrl, 'imageUrl', message, 'MISSING_IMAGE') };
  }
  if (referenceImageUrls.length === 0 || referenceImageUrls.length > MAX_VIDEO_REFERENCES) {
    throw new MediaJobError(
      `referenceImageUrls needs 1–${MAX_VIDEO_REFERENCES} images`,
      'INVALID_REFERENCES',
    );
  }
  for (const [at, url] of referenceImageUrls.entries()) {
    assertPublicHttpsUrl(url, `referenceImageUrls[${at}]`);
  }
  return { referenceImageUrls };
}

/** The speech decides the length, whatever lengths the model lists. */
function prepareSpeechVideoJob(model: VideoModel, input: VideoJobInput): PreparedVideo {
  const audioUrl = requiredAddress(
    input.audioUrl,
    'audioUrl',
    'audioUrl is required for this model',
    'MISSING_AUDIO',
  );
  const imageMessage = 'imageUrl is required for this model';
  const videoMessage = 'videoUrl is required for lip-sync';
  const seen =
    model.mode === 'lipsync'
      ? { videoUrl: requiredAddress(input.videoUrl, 'videoUrl', videoMessage, 'MISSING_VIDEO') }
      : { imageUrl: requiredAddress(input.imageUrl, 'imageUrl', imageMessage, 'MISSING_IMAGE') };
  const durationSec = Math.ceil(input.durationSec ?? 8);
  if (!(durationSec >= 1 && durationSec <= AVATAR_MAX_SECONDS)) {
    throw new MediaJobError(`Speech must be 1–${AVATAR_MAX_SECONDS} seconds`, 'INVALID_DURATION');
  }
  return pricedVideo(model, {
    prompt: cutText(input.prompt?.trim() ?? '', 2000),
    audioUrl,
    ...seen,
    durationSec,
    resolution: model.defaultResolution,
    aspectRatio: input.aspectRatio === '16:9' ? '16:9' : '9:16',
    audio: true,
  });
}

const pricedVideo = (model: VideoModel, request: VideoRequest): PreparedVideo => ({
  kind: 'video',
  model,
  request,
  input: model.mapInput(request),
  costUsd: estimateVideoCost(model, request),
});

type AudioJobInput = { modelId: string } & Partial<SpeechRequest & MusicRequest>;

const SLOWEST = 0.7;
const FASTEST = 1.2;

export const clampSpeed = (speed: number): number => Math.min(Math.max(speed, SLOWEST), FASTEST);

export function prepareAudioJob(
  input: AudioJobInput,
): Prepared<SpeechModel, SpeechRequest> | Prepared<MusicModel, MusicRequest> {
  const model = modelOf('audio', input.modelId);
  return model.mode === 'tts' ? prepareSpeech(model, input) : prepareMusic(model, input);
}

function prepareSpeech(model: SpeechModel, { text, voice, speed }: AudioJobInput) {
  const spoken = required(text?.trim(), 'text is required for a voiceover', 'MISSING_TEXT');
  if (model.maxChars && spoken.length > model.maxChars) {
    throw new MediaJobError(
      `Voiceover text is too long (max ${model.maxChars} chars)`,
      'TEXT_TOO_LONG',
    );
  }
  const request: SpeechRequest = {
    text: spoken,
    voice: voice?.trim() || undefined,
    speed: speed === undefined ? undefined : clampSpeed(speed),
  };
  return {
    kind: 'audio',
    model,
    request,
    input: model.mapInput(request),
    costUsd: estimateAudioCost(model, request),
  } as const;
}

const SHORTEST_TRACK = 5;
const USUAL_TRACK = 30;

function prepareMusic(model: MusicModel, { prompt, seconds = USUAL_TRACK }: AudioJobInput) {
  const mood = required(prompt?.trim(), 'Describe the music you want', 'MISSING_PROMPT');
  const longest = model.maxSeconds ?? USUAL_TRACK;
  const request: MusicRequest = {
    prompt: cutText(mood, 1000),
    seconds: model.fixedSeconds ?? Math.min(Math.max(Math.round(seconds), SHORTEST_TRACK), longest),
  };
  return {
    kind: 'audio',
    model,
    request,
    input: model.mapInput(request),
    costUsd: estimateAudioCost(model, {}),
  } as const;
}
