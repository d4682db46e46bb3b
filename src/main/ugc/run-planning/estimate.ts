/** What a graph costs, in US dollars, from its settings alone: nobody is looked up and nothing checked. */

import { parseNumber } from '#common/loose-values.ts';
import {
  estimateAudioCost,
  estimateImageCost,
  estimateSpeechSeconds,
  estimateVideoCost,
  fitDuration,
} from '#common/media-models/costs.ts';
import { SPEECH_MODEL } from '#common/media-models/voices.ts';
import { rounded } from '#common/rounded.ts';
import type { StudioGraph, StudioGraphNode } from '#common/studio-graph.ts';
import { modelOf } from '#ugc/media-models/prepare.ts';
import {
  clipLength,
  hasInput,
  imageModelOf,
  LIP_SYNC_MODEL,
  lipSyncBase,
  musicModelOf,
  scriptOf,
  textsOf,
  videoModelOf,
  voiceModeOf,
  voicePipelineOf,
} from './node-settings.ts';

export const estimateGraphUsd = (graph: StudioGraph): number =>
  rounded(
    graph.nodes.flatMap((node) => nodeCalls(graph, node)).reduce((sum, usd) => sum + usd, 0),
    2,
  );

/** An amount for each outside call. */
function nodeCalls(graph: StudioGraph, node: StudioGraphNode): number[] {
  const { data } = node;
  switch (node.kind) {
    case 'image':
      return [photoUsd(graph, node)];
    case 'video':
      return clipUsd(graph, node);
    case 'voiceover': {
      const line = textsOf(graph, node, 'script', data.text);
      return line ? [speechUsd(line)] : [];
    }
    case 'music':
      return [estimateAudioCost(modelOf('audio', musicModelOf(data.modelId)), {})];
    default:
      return [];
  }
}

function photoUsd(graph: StudioGraph, node: StudioGraphNode): number {
  const { preset, modelId, count } = node.data;
  const model = imageModelOf(modelId);
  const hasReferences =
    preset === 'phone-in-hand' ||
    hasInput(graph, node, 'persona') ||
    hasInput(graph, node, 'images');
  const pricePerImage = (hasReferences && model.edit?.pricePerImage) || model.pricePerImage;
  return estimateImageCost({ pricePerImage }, parseNumber(count) ?? 1);
}

function clipUsd(graph: StudioGraph, node: StudioGraphNode): number[] {
  const { data } = node;
  const script = scriptOf(graph, node);
  if (voiceModeOf(node, script) === 'veo') {
    const model = videoModelOf(data.modelId);
    return [estimateVideoCost(model, clipLength(model, data))];
  }
  const seconds = estimateSpeechSeconds(script);
  const spoken = (id: string) =>
    estimateVideoCost(modelOf('video', id), { durationSec: seconds, audio: true });
  const pipeline = voicePipelineOf(data);
  if (pipeline !== 'veo-lipsync') return [speechUsd(script), spoken(pipeline)];
  const base = lipSyncBase(data.modelId);
  const silent = { durationSec: fitDuration(base, seconds), audio: false };
  return [speechUsd(script), estimateVideoCost(base, silent), spoken(LIP_SYNC_MODEL)];
}

const speechUsd = (text: string): number =>
  estimateAudioCost(modelOf('audio', SPEECH_MODEL), { text });
