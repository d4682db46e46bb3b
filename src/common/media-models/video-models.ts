import type { SecondPrice, VideoModel, VideoRequest } from './media-model.ts';

function range(from: number, to: number, step = 1): number[] {
  return Array.from({ length: Math.floor((to - from) / step) + 1 }, (_, at) => from + at * step);
}

/** The same with sound and without. */
const flat = (usd: number): SecondPrice => ({ silent: usd, audio: usd });

const veoCommon = (request: VideoRequest) => ({
  prompt: request.prompt,
  duration: `${request.durationSec}s`,
  resolution: request.resolution,
  aspect_ratio: request.aspectRatio,
  generate_audio: request.audio,
  ...(request.negativePrompt && { negative_prompt: request.negativePrompt }),
  ...(request.seed !== undefined && { seed: request.seed }),
});

const i2vCommon = (request: VideoRequest) => ({
  prompt: request.prompt,
  image_url: request.imageUrl,
  duration: String(request.durationSec),
});

const avatarInput = (request: VideoRequest) => ({
  image_url: request.imageUrl,
  audio_url: request.audioUrl,
  ...(request.prompt && { prompt: request.prompt }),
});

/** The speech decides how long these videos become. */
const SPEECH_LENGTHS = range(5, 45, 5);

/** Above this, OmniHuman takes speech at 720p only. */
const OMNIHUMAN_FULL_HD_SECONDS = 30;

export const VIDEO_MODELS: readonly VideoModel[] = [
  {
    id: 'veo-3.1-fast',
    kind: 'video',
    label: 'Veo 3.1 Fast',
    description: 'Starts from a photo and speaks the script itself.',
    family: 'Google',
    mode: 'image-to-video',
    endpoint: 'fal-ai/veo3.1/fast/image-to-video',
    nativeAudio: true,
    durations: [4, 6, 8],
    resolutions: ['720p', '1080p'],
    defaultResolution: '720p',
    pricePerSecond: { silent: 0.1, audio: 0.15 },
    mapInput: (request) => ({ ...veoCommon(request), image_url: request.imageUrl }),
  },
  {
    id: 'veo-3.1-reference',
    kind: 'video',
    label: 'Veo 3.1 Reference',
    description: 'Needs no first frame: the creator’s look photos are enough.',
    family: 'Google',
    mode: 'reference-to-video',
    endpoint: 'fal-ai/veo3.1/reference-to-video',
    nativeAudio: true,
    durations: [8],
    resolutions: ['720p', '1080p'],
    defaultResolution: '720p',
    pricePerSecond: { silent: 0.2, audio: 0.4 },
    mapInput: (request) => ({ ...veoCommon(request), image_urls: request.referenceImageUrls }),
  },
  {
    id: 'kling-2.5-turbo',
    kind: 'video',
    label: 'Kling 2.5 Turbo',
    description: 'Smooth, natural movement, without sound.',
    family: 'Kling',
    mode: 'image-to-video',
    endpoint: 'fal-ai/kling-video/v2.5-turbo/pro/image-to-video',
    nativeAudio: false,
    durations: [5, 10],
    resolutions: ['1080p'],
    defaultResolution: '1080p',
    pricePerSecond: flat(0.07),
    mapInput: (request) => ({
      ...i2vCommon(request),
      ...(request.negativePrompt && { negative_prompt: request.negativePrompt }),
    }),
  },
  {
    id: 'seedance-1-pro',
    kind: 'video',
    label: 'Seedance 1.0 Pro',
    description: 'Any length up to 12 seconds, without sound.',
    family: 'ByteDance',
    mode: 'image-to-video',
    endpoint: 'fal-ai/bytedance/seedance/v1/pro/image-to-video',
    nativeAudio: false,
    durations: range(3, 12),
    resolutions: ['480p', '720p', '1080p'],
    defaultResolution: '720p',
    pricePerSecond: flat(0.054),
    pricePerSecondByResolution: { '480p': flat(0.0243), '1080p': flat(0.1215) },
    mapInput: (request) => ({
      ...i2vCommon(request),
      resolution: request.resolution,
      aspect_ratio: request.aspectRatio,
      ...(request.seed !== undefined && { seed: request.seed }),
    }),
  },
  {
    id: 'kling-avatar-v2',
    kind: 'video',
    label: 'Kling Avatar 2',
    description: 'Makes a photo speak with a recorded voice.',
    family: 'Kling',
    mode: 'audio-to-video',
    endpoint: 'fal-ai/kling-video/ai-avatar/v2/standard',
    nativeAudio: true,
    durations: SPEECH_LENGTHS,
    resolutions: ['720p'],
    defaultResolution: '720p',
    pricePerSecond: flat(0.0562),
    mapInput: avatarInput,
  },
  {
    id: 'kling-avatar-v2-pro',
    kind: 'video',
    label: 'Kling Avatar 2 Pro',
    description: 'The same with a sharper picture and finer expressions.',
    family: 'Kling',
    mode: 'audio-to-video',
    endpoint: 'fal-ai/kling-video/ai-avatar/v2/pro',
    nativeAudio: true,
    durations: SPEECH_LENGTHS,
    resolutions: ['1080p'],
    defaultResolution: '1080p',
    pricePerSecond: flat(0.115),
    mapInput: avatarInput,
  },
  {
    id: 'omnihuman-v1.5',
    kind: 'video',
    label: 'OmniHuman 1.5',
    description: 'Gestures and a face that follow the mood of the voice.',
    family: 'ByteDance',
    mode: 'audio-to-video',
    endpoint: 'fal-ai/bytedance/omnihuman/v1.5',
    nativeAudio: true,
    durations: SPEECH_LENGTHS,
    resolutions: ['720p', '1080p'],
    defaultResolution: '1080p',
    pricePerSecond: flat(0.16),
    mapInput: (request) => ({
      ...avatarInput(request),
      resolution: request.durationSec > OMNIHUMAN_FULL_HD_SECONDS ? '720p' : request.resolution,
    }),
  },
  {
    id: 'sync-lipsync-v2',
    kind: 'video',
    label: 'Sync Lipsync 2',
    description: 'Fits the mouth in a finished clip to a recorded voice.',
    family: 'Sync',
    mode: 'lipsync',
    endpoint: 'fal-ai/sync-lipsync/v2',
    nativeAudio: true,
    durations: SPEECH_LENGTHS,
    resolutions: ['1080p'],
    defaultResolution: '1080p',
    pricePerSecond: flat(0.05),
    // Else a sentence that is longer than the clip loses its end.
    mapInput: ({ videoUrl, audioUrl }) => ({
      video_url: videoUrl,
      audio_url: audioUrl,
      sync_mode: 'bounce',
    }),
  },
];
