/** What a node's settings come to: unset and unusable ones have a default. */

import { asText, type LooseRecord, parseNumber, trimmedText } from '#common/loose-values.ts';
import {
  DEFAULT_IMAGE_MODEL,
  DEFAULT_VIDEO_MODEL,
  getMediaModel,
} from '#common/media-models/catalogue.ts';
import { AVATAR_MAX_SECONDS, fitDuration, MAX_SCRIPT_CHARS } from '#common/media-models/costs.ts';
import type { VideoModel } from '#common/media-models/media-model.ts';
import { DEFAULT_VOICE_PIPELINE, VOICE_PIPELINES } from '#common/media-models/voices.ts';
import {
  DEFAULT_CLIP_SECONDS,
  type StudioGraph,
  type StudioGraphNode,
} from '#common/studio-graph.ts';
import { modelOf } from '#ugc/media-models/prepare.ts';
import { inputsOf, textInput } from '../studio-graph.ts';

export const LIP_SYNC_MODEL = 'sync-lipsync-v2';
const MUSIC_MODEL = 'lyria2';

/** The longest script of each voice, and about how many seconds of speech it is. */
export const SCRIPT_LIMITS = {
  elevenlabs: { chars: AVATAR_MAX_SECONDS * 15, seconds: AVATAR_MAX_SECONDS },
  veo: { chars: MAX_SCRIPT_CHARS, seconds: 8 },
};

/** Who speaks: the video model itself, also when nobody does, or ElevenLabs. */
type VoiceMode = keyof typeof SCRIPT_LIMITS;

export const aspectRatioOf = ({ aspectRatio }: LooseRecord): string =>
  trimmedText(aspectRatio) ?? '9:16';

/** The wired texts with the node's own. */
export const textsOf = (
  graph: StudioGraph,
  node: StudioGraphNode,
  port: string,
  own: unknown,
  joint = ' ',
): string => [textInput(graph, node.id, port), trimmedText(own)].filter(Boolean).join(joint);

export function imageModelOf(modelId: unknown) {
  const id = asText(modelId) ?? '';
  const isUsable = id !== 'nano-banana-edit' && getMediaModel(id)?.kind === 'image';
  return modelOf('image', isUsable ? id : DEFAULT_IMAGE_MODEL);
}

/** Avatar and lip-sync models are reached by the voice's pipeline alone. */
export function videoModelOf(modelId: unknown): VideoModel {
  const model = getMediaModel(asText(modelId) ?? '');
  return model?.kind === 'video' &&
    (model.mode === 'image-to-video' || model.mode === 'reference-to-video')
    ? model
    : modelOf('video', DEFAULT_VIDEO_MODEL);
}

export const musicModelOf = (modelId: unknown): string =>
  modelId === 'stable-audio' || modelId === 'stable-audio-25' ? 'stable-audio-25' : MUSIC_MODEL;

export function voicePipelineOf({ voicePipeline }: LooseRecord): string {
  return VOICE_PIPELINES.find(({ id }) => id === voicePipeline)?.id ?? DEFAULT_VOICE_PIPELINE;
}

/** What films the clip whose lips are moved afterwards: it begins with the first frame. */
export function lipSyncBase(modelId: unknown): VideoModel {
  const model = videoModelOf(modelId);
  return model.mode === 'image-to-video' ? model : modelOf('video', DEFAULT_VIDEO_MODEL);
}

export const isReaction = ({ preset }: LooseRecord): boolean => preset === 'reaction';

/** Nobody speaks in a reaction, whatever is wired in. */
export const scriptOf = (graph: StudioGraph, node: StudioGraphNode): string =>
  isReaction(node.data) ? '' : textInput(graph, node.id, 'script');

export const voiceModeOf = ({ data }: StudioGraphNode, script: string): VoiceMode =>
  isReaction(data) || !script || data.voice === 'veo' ? 'veo' : 'elevenlabs';

/** Length and sound of a clip that the video model makes by itself. */
export function clipLength(model: VideoModel, data: LooseRecord) {
  const kind = isReaction(data) ? 'reaction' : 'talking';
  const wanted = parseNumber(data.durationSec) ?? DEFAULT_CLIP_SECONDS[kind];
  return {
    durationSec: fitDuration(model, wanted),
    audio: typeof data.audio === 'boolean' ? data.audio : kind === 'talking',
  };
}

export const hasInput = (graph: StudioGraph, { id }: StudioGraphNode, port: string): boolean =>
  inputsOf(graph, id, port).length > 0;
