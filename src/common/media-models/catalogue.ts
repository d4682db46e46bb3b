/** All generation models, in the order of every list that shows them. */

import { AUDIO_MODELS } from './audio-models.ts';
import { videoRate } from './costs.ts';
import { IMAGE_MODELS } from './image-models.ts';
import type { MediaModel, MediaModelChoice } from './media-model.ts';
import { VIDEO_MODELS } from './video-models.ts';

const MEDIA_MODELS: readonly MediaModel[] = [...IMAGE_MODELS, ...VIDEO_MODELS, ...AUDIO_MODELS];

/** Of a node that names no other. */
export const DEFAULT_IMAGE_MODEL = 'nano-banana';
export const DEFAULT_VIDEO_MODEL = 'veo-3.1-fast';

const byId = new Map(MEDIA_MODELS.map((model) => [model.id, model]));

export const getMediaModel = (id: string): MediaModel | null => byId.get(id) ?? null;

export const modelLabelFor = (id: string): string => getMediaModel(id)?.label ?? id;

export function isReferenceVideoModel(id: string): boolean {
  const model = getMediaModel(id);
  return model?.kind === 'video' && model.mode === 'reference-to-video';
}

/** What pickers offer; prices only where they are asked for. */
export const listMediaModels = ({ withUsd = false } = {}): MediaModelChoice[] =>
  MEDIA_MODELS.filter((model) => !model.hidden).map((model) => choiceOf(model, withUsd));

function choiceOf(model: MediaModel, withUsd: boolean): MediaModelChoice {
  const { id, label, description } = model;
  const common = { id, label, description };
  if (model.kind === 'audio') {
    const price =
      model.mode === 'tts'
        ? { usdPer1kChars: model.pricePerKChars }
        : { usdPerTrack: model.pricePerTrack };
    return { ...common, kind: model.kind, mode: model.mode, ...(withUsd && price) };
  }
  if (model.kind === 'image') {
    const { edit, pricePerImage } = model;
    return {
      ...common,
      kind: model.kind,
      family: model.family,
      maxImages: model.maxImages,
      textToImage: model.maxReferenceImages === 0,
      maxReferenceImages: (edit ?? model).maxReferenceImages,
      ...(withUsd && { usdPerImage: pricePerImage }),
      ...(withUsd && edit && { usdPerEdit: edit.pricePerImage ?? pricePerImage }),
    };
  }
  const usdPerSecond = (resolution: string) => {
    const { silent, audio } = videoRate(model, resolution);
    return { silent, audio: model.nativeAudio ? audio : silent };
  };
  return {
    ...common,
    kind: model.kind,
    family: model.family,
    mode: model.mode,
    nativeAudio: model.nativeAudio,
    durations: model.durations,
    resolutions: model.resolutions,
    defaultResolution: model.defaultResolution,
    byResolution: Object.fromEntries(
      model.resolutions.map((resolution) => [
        resolution,
        withUsd ? { usdPerSecond: usdPerSecond(resolution) } : {},
      ]),
    ),
  };
}
