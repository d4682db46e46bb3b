/** What a generation costs at fal, in US dollars, and how long a speech takes. */

import { lettersIn } from '#common/letters.ts';
import { rounded } from '#common/rounded.ts';
import type {
  ImageModel,
  MusicModel,
  SecondPrice,
  SpeechModel,
  VideoModel,
} from './media-model.ts';

/** The longest speech that drives one video. */
export const AVATAR_MAX_SECONDS = 45;

/** What fits into one clip of about eight seconds. */
export const MAX_SCRIPT_CHARS = 280;

/** Stands for a picture that a later step brings, while a job is only priced. */
export const PLACEHOLDER_IMAGE = 'https://example.com/placeholder.png';
export const PLACEHOLDER_SPEECH = 'https://example.com/voice.mp3';

/** The shortest length that covers what is wanted, or the longest there is. */
export function fitDuration({ durations }: Pick<VideoModel, 'durations'>, wanted: number): number {
  return durations.find((seconds) => seconds >= wanted) ?? Math.max(...durations);
}

const CHARS_PER_SECOND = 15;

export const estimateSpeechSeconds = (text: string): number =>
  Math.max(2, Math.ceil(lettersIn(text.trim()) / CHARS_PER_SECOND));

export const videoRate = (model: VideoModel, resolution?: string): SecondPrice =>
  model.pricePerSecondByResolution?.[resolution ?? ''] ?? model.pricePerSecond;

export function estimateVideoCost(
  model: VideoModel,
  request: { durationSec: number; audio: boolean; resolution?: string },
): number {
  const { silent, audio } = videoRate(model, request.resolution);
  return rounded((request.audio && model.nativeAudio ? audio : silent) * request.durationSec, 4);
}

export const estimateImageCost = (
  { pricePerImage }: Pick<ImageModel, 'pricePerImage'>,
  count: number,
): number => rounded(pricePerImage * count, 4);

export function estimateAudioCost(
  model: SpeechModel | MusicModel,
  { text = '' }: { text?: string },
): number {
  return model.mode === 'tts'
    ? rounded((model.pricePerKChars * text.length) / 1000, 4)
    : model.pricePerTrack;
}
