/** The "Send to review" node: what is wired into it becomes a clip that waits for its owner. */

import { asText, trimmedText } from '#common/loose-values.ts';
import { DEFAULT_VIDEO_MODEL, isReferenceVideoModel } from '#common/media-models/catalogue.ts';
import { cutText } from '#common/short-text.ts';
import type { StudioGraph, StudioGraphNode } from '#common/studio-graph.ts';
import { type NewClip, UNMADE_CLIP } from '#common/ugc-clip.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { insertClip } from './clip-records.ts';
import { getJob } from './job-records.ts';
import { uploadAsset } from './sequence-sources.ts';
import { chosenAssetId, completedAsset } from './sequence-spec.ts';
import type { StudioFile, StudioNodeResult } from './studio-files.ts';
import { inputsOf, personaInput, textInput, upstreamPersonaId } from './studio-graph.ts';

type HandedOver = Pick<StudioNodeResult, 'assetIds' | 'clipId'>;

const refused = (what: string) => new MediaJobError(`Send to review: ${what}`, 'STUDIO_INVALID');

const USUAL_EDIT_SECONDS = 15;
const USUAL_CLIP_SECONDS = 8;

export function handOver(run: {
  file: StudioFile;
  runId: string;
  node: StudioGraphNode;
}): HandedOver {
  const { file, runId, node } = run;
  const [source] = inputsOf(file.graph, node.id, 'media');
  if (!source) throw refused('connect a Talking clip');
  const result = file.nodeResults[source.id];
  const shown = {
    title: asText(node.data.title) ?? file.name,
    caption: asText(node.data.caption) ?? '',
    videoJobId: result?.jobId ?? null,
    metadata: { studioFileId: file.id, nodeId: node.id, sourceNodeId: source.id, runId },
  };
  switch (source.kind) {
    case 'upload':
      return { assetIds: [uploadAsset(file, source).id] };
    case 'sequence': {
      const video = completedAsset(file, source);
      if (!video) throw refused("the Final edit hasn't rendered yet");
      const personaId = upstreamPersonaId(file.graph, source.id);
      if (!personaId) return { assetIds: [video] };
      const fields = { ...shown, ...editFields(result), personaId, videoAssetId: video };
      return { assetIds: [video], clipId: insertClip(clipFields(fields)).id };
    }
    case 'image': {
      const photo = chosenAssetId(source, result);
      if (!photo) throw refused('the connected node has no result yet');
      return { assetIds: [photo] };
    }
    case 'video': {
      const video = completedAsset(file, source);
      if (!video) throw refused('the connected node has no result yet');
      const personaId = personaInput(file.graph, source.id);
      if (!personaId) {
        throw refused('connect a Creator to the Talking clip so the clip has a creator');
      }
      const fields = { ...shown, ...shotFields(file, source), personaId, videoAssetId: video };
      return { assetIds: [video], clipId: insertClip(clipFields(fields)).id };
    }
    default:
      throw refused('connect a Talking clip, Final edit, Photo or Upload');
  }
}

function editFields(result: StudioNodeResult | undefined) {
  const seconds = Number(getJob(result?.jobId ?? '')?.metadata.durationSec ?? Number.NaN);
  return {
    ...{ script: '', scene: '', videoModelId: 'sequence-render', aspectRatio: '9:16' },
    durationSec: Number.isNaN(seconds) ? USUAL_EDIT_SECONDS : Math.max(Math.round(seconds), 1),
  };
}

function shotFields({ graph, nodeResults }: StudioFile, source: StudioGraphNode) {
  const { data } = source;
  const [frame] = inputsOf(graph, source.id, 'image');
  return {
    script: textInput(graph, source.id, 'script'),
    scene: sceneOf(graph, source),
    videoModelId: asText(data.modelId) || DEFAULT_VIDEO_MODEL,
    durationSec: Number(data.durationSec) || USUAL_CLIP_SECONDS,
    aspectRatio: data.aspectRatio === '16:9' ? '16:9' : '9:16',
    stillAssetId: frame?.kind === 'image' ? chosenAssetId(frame, nodeResults[frame.id]) : null,
  };
}

const sceneOf = (graph: StudioGraph, { id, data }: StudioGraphNode) =>
  [textInput(graph, id, 'prompt'), trimmedText(data.prompt)].filter(Boolean).join(' ');

type HandedClip = Omit<NewClip, keyof typeof UNMADE_CLIP | 'pipeline' | 'episode' | 'source'> &
  Partial<Pick<NewClip, 'stillAssetId' | 'videoJobId' | 'videoAssetId'>>;

function clipFields(clip: HandedClip): NewClip {
  return {
    ...UNMADE_CLIP,
    ...clip,
    status: 'ready',
    title: cutText(clip.title.trim(), 120),
    script: cutText(clip.script, 2000),
    scene: cutText(clip.scene, 600),
    caption: cutText(clip.caption, 2200),
    pipeline: isReferenceVideoModel(clip.videoModelId) ? 'reference_video' : 'still_then_video',
    ...{ episode: null, source: 'studio' },
  };
}
