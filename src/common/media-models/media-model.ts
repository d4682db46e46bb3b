/** The generation models that the studio can call at fal, and what a request to each kind says. */

import type { LooseRecord } from '#common/loose-values.ts';

/** US dollars for a second of video. */
export type SecondPrice = { silent: number; audio: number };

export type ImageRequest = {
  prompt: string;
  /** References; empty for a picture made from the prompt alone. */
  imageUrls: string[];
  count: number;
  aspectRatio: string;
  seed?: number | undefined;
};

/** Which addresses are there depends on the model's mode. */
export type VideoRequest = {
  prompt: string;
  imageUrl?: string | undefined;
  referenceImageUrls?: string[] | undefined;
  audioUrl?: string | undefined;
  videoUrl?: string | undefined;
  durationSec: number;
  resolution: string;
  aspectRatio: string;
  audio: boolean;
  negativePrompt?: string | undefined;
  seed?: number | undefined;
};

export type SpeechRequest = {
  text: string;
  voice?: string | undefined;
  speed?: number | undefined;
};

export type MusicRequest = { prompt: string; seconds: number };

type Entry = {
  id: string;
  label: string;
  /** One line under the pickers. */
  description: string;
  /** Where fal's queue takes its jobs. */
  endpoint: string;
  /** Found by its id, and in no picker. */
  hidden?: true;
};

/** What one endpoint for pictures takes and costs. */
type ImageEndpoint = {
  endpoint: string;
  /** 0 for a model that makes pictures from text alone; any other needs at least one. */
  maxReferenceImages: number;
  pricePerImage: number;
  mapInput: (request: ImageRequest) => LooseRecord;
};

export type ImageModel = Entry &
  ImageEndpoint & {
    kind: 'image';
    /** Heading of its group in the pickers. */
    family: string;
    maxImages: number;
    /** In its place once there are references. */
    edit?: Omit<ImageEndpoint, 'pricePerImage'> & { pricePerImage?: number };
  };

export type VideoModelMode = 'image-to-video' | 'reference-to-video' | 'audio-to-video' | 'lipsync';

export type VideoModel = Entry & {
  kind: 'video';
  family: string;
  mode: VideoModelMode;
  /** It can make sound of its own. */
  nativeAudio: boolean;
  /** Lengths in whole seconds, the shortest first. */
  durations: readonly number[];
  resolutions: readonly string[];
  defaultResolution: string;
  pricePerSecond: SecondPrice;
  /** Where a resolution costs something else. */
  pricePerSecondByResolution?: Readonly<Record<string, SecondPrice>>;
  mapInput: (request: VideoRequest) => LooseRecord;
};

export type SpeechModel = Entry & {
  kind: 'audio';
  mode: 'tts';
  pricePerKChars: number;
  maxChars?: number;
  mapInput: (request: SpeechRequest) => LooseRecord;
};

export type MusicModel = Entry & {
  kind: 'audio';
  mode: 'music';
  pricePerTrack: number;
  /** It makes tracks of this length alone. */
  fixedSeconds?: number;
  maxSeconds?: number;
  mapInput: (request: MusicRequest) => LooseRecord;
};

export type MediaModel = ImageModel | VideoModel | SpeechModel | MusicModel;

type Choice = Pick<Entry, 'id' | 'label' | 'description'>;

export type ImageModelChoice = Choice & {
  kind: 'image';
  family: string;
  maxImages: number;
  /** It needs no references. */
  textToImage: boolean;
  maxReferenceImages: number;
  usdPerImage?: number;
  /** With references. */
  usdPerEdit?: number;
};

export type VideoModelChoice = Choice & {
  kind: 'video';
  family: string;
  mode: VideoModelMode;
  nativeAudio: boolean;
  durations: readonly number[];
  resolutions: readonly string[];
  defaultResolution: string;
  byResolution: Record<string, { usdPerSecond?: SecondPrice }>;
};

type AudioModelChoice = Choice & {
  kind: 'audio';
  mode: 'tts' | 'music';
  usdPer1kChars?: number;
  usdPerTrack?: number;
};

/** What pickers show of a model. Prices are there where the owner pays fal. */
export type MediaModelChoice = ImageModelChoice | VideoModelChoice | AudioModelChoice;
