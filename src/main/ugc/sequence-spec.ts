/**
 * What a final edit is cut from: its shots, sound and texts, read from the graph and its results. It
 * names media alone, and is kept with the finished video.
 */

import { asArray, asText, fieldsOf } from '#common/loose-values.ts';
import {
  DEFAULT_END_CARD_SECONDS,
  DEFAULT_MUSIC_VOLUME,
  inPlayOrder,
  type StudioGraph,
  type StudioGraphNode,
} from '#common/studio-graph.ts';
import { isAppleCdnUrl } from '#ugc/app-store-images.ts';
import { MediaJobError } from '#ugc/errors.ts';
import type { StudioFile, StudioNodeResult } from './studio-files.ts';
import { inputsOf, nodeLabel } from './studio-graph.ts';
import type { WordTiming } from './word-timing.ts';

/** A library file, or a picture of the App Store. */
export type MediaSource = { assetId: string } | { url: string };

export type SequenceShot = {
  nodeId: string;
  kind: 'image' | 'video';
  source: MediaSource;
  /** Seconds into the clip. */
  trimIn?: number;
  trimOut?: number;
  caption?: string;
  /** It shows the app. */
  product?: true;
  wordTimings?: WordTiming[];
  stillSeconds?: number;
};

type SequenceAudio = { source: { assetId: string }; wordTimings?: WordTiming[] };

export type SequenceSpec = {
  version: 1;
  shots: SequenceShot[];
  voiceover?: SequenceAudio & { startAfterShots?: number };
  music?: SequenceAudio & { volume: number };
  hook?: string;
  cta?: { line: string; appName?: string; iconUrl?: string; seconds: number };
  transition: 'cut' | 'crossfade';
  duckUnderSpeech: boolean;
  phoneLook: boolean;
};

/** What the builder can't read from the file itself. */
export type SequenceSources = {
  wordTimings: (result: StudioNodeResult) => WordTiming[] | null;
  uploadAsset: (file: StudioFile, node: StudioGraphNode) => { id: string; mimeType: string };
};

const finite = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;

const text = (value: unknown): string => asText(value) ?? '';

const invalid = (message: string) => new MediaJobError(message, 'STUDIO_INVALID');

/** When quoting, a node that hasn't run yet is left out in place of refused. */
export function buildSequenceSpec(
  file: StudioFile,
  node: StudioGraphNode,
  sources: SequenceSources,
  quote = false,
): SequenceSpec {
  const { graph } = file;
  const { data } = node;
  const first = (port: string): StudioGraphNode | undefined => inputsOf(graph, node.id, port)[0];
  const ordered = orderedShots(graph, node);
  if (ordered.length === 0) throw invalid(`${nodeLabel(graph, node)}: connect at least one shot`);

  const captions = first('captions')?.data ?? {};
  const lines = asArray(captions.lines).map(String);
  const shots = ordered.flatMap((source, position) => {
    const shot = shotOf(file, source, quote, sources);
    return shot ? { ...shot, ...shotSettings(data, source, lines[position]) } : [];
  });

  const voiceover = audioOf(file, first('voiceover'), quote, sources);
  const startAfterShots = Math.max(0, Math.floor(finite(data.voiceoverAfterShots) ?? 0));
  const music = data.addMusic === true ? audioOf(file, first('music'), quote, sources) : null;
  const cta = endCard(data, text(captions.cta), first('app'));
  const hook = text(captions.hook);
  return {
    version: 1,
    shots,
    ...(voiceover && {
      voiceover: { ...voiceover, ...(startAfterShots > 0 && { startAfterShots }) },
    }),
    ...(music && {
      music: { ...music, volume: finite(data.musicVolume) ?? DEFAULT_MUSIC_VOLUME },
    }),
    ...(hook && { hook }),
    ...(cta && { cta }),
    transition: data.transition === 'crossfade' ? 'crossfade' : 'cut',
    duckUnderSpeech: data.duckUnderSpeech !== false,
    phoneLook: data.phoneLook !== false,
  };
}

/** Those that the edit lists, in its order, then the others as they were wired. */
const orderedShots = (graph: StudioGraph, node: StudioGraphNode): StudioGraphNode[] =>
  inPlayOrder(inputsOf(graph, node.id, 'shots'), asArray(node.data.shotOrder));

/** What the edit itself says of a shot. */
function shotSettings(
  edit: StudioGraphNode['data'],
  source: StudioGraphNode,
  line = '',
): Partial<SequenceShot> {
  const trim = fieldsOf(fieldsOf(edit.trims)[source.id]);
  const trimIn = finite(trim.in);
  const trimOut = finite(trim.out);
  const caption = text(fieldsOf(edit.shotCaptions)[source.id]) || line;
  const product = source.kind === 'app' || asArray(edit.productShots).includes(source.id);
  return {
    ...(trimIn !== null && { trimIn }),
    ...(trimOut !== null && { trimOut }),
    ...(caption && { caption }),
    ...(product && { product }),
  };
}

function endCard(
  edit: StudioGraphNode['data'],
  captionsLine: string,
  wired: StudioGraphNode | undefined,
): SequenceSpec['cta'] {
  const line = text(edit.ctaLine) || captionsLine;
  if (!line) return undefined;
  const app = wired?.kind === 'app' ? wired.data : {};
  const appName = text(app.name);
  const iconUrl = text(app.iconUrl);
  return {
    line,
    ...(appName && { appName }),
    ...(isAppleCdnUrl(iconUrl) && { iconUrl }),
    seconds: finite(edit.endCardSeconds) ?? DEFAULT_END_CARD_SECONDS,
  };
}

/** Null when the node has no result yet, which only a quote puts up with. */
function shotOf(
  file: StudioFile,
  source: StudioGraphNode,
  quote: boolean,
  sources: SequenceSources,
): SequenceShot | null {
  const label = nodeLabel(file.graph, source);
  const nodeId = source.id;
  const result = file.nodeResults[source.id];
  switch (source.kind) {
    case 'image':
    case 'video':
    case 'sequence': {
      const isPhoto = source.kind === 'image';
      const assetId = isPhoto ? chosenAssetId(source, result) : completedAsset(file, source);
      if (!assetId) {
        if (quote) return null;
        throw invalid(`${label} has no result yet — run it first`);
      }
      const wordTimings = isPhoto || quote || !result ? null : sources.wordTimings(result);
      return {
        nodeId,
        kind: isPhoto ? 'image' : 'video',
        source: { assetId },
        ...(wordTimings && { wordTimings }),
      };
    }
    case 'upload': {
      const { id, mimeType } = sources.uploadAsset(file, source);
      if (mimeType.startsWith('audio/')) {
        throw invalid(`${label}: a shot must be a video or photo`);
      }
      return {
        nodeId,
        kind: mimeType.startsWith('video/') ? 'video' : 'image',
        source: { assetId: id },
      };
    }
    case 'app': {
      const url = appScreenshotUrl(source);
      if (!url) throw invalid(`${label}: pick an app and a screenshot`);
      return { nodeId, kind: 'image', source: { url } };
    }
    default:
      throw invalid(`${label} can't be a shot`);
  }
}

function audioOf(
  file: StudioFile,
  source: StudioGraphNode | undefined,
  quote: boolean,
  sources: SequenceSources,
): SequenceAudio | null {
  if (!source) return null;
  const label = nodeLabel(file.graph, source);
  if (source.kind === 'upload') {
    const { id, mimeType } = sources.uploadAsset(file, source);
    if (!mimeType.startsWith('audio/')) throw invalid(`${label}: pick an audio file`);
    return { source: { assetId: id } };
  }
  const assetId = completedAsset(file, source);
  const result = file.nodeResults[source.id];
  if (!assetId || !result) {
    if (quote) return null;
    throw invalid(`${label} has no audio yet — run it first`);
  }
  const wordTimings = source.kind === 'voiceover' ? sources.wordTimings(result) : null;
  return { source: { assetId }, ...(wordTimings && { wordTimings }) };
}

const itemAt = <Item>(items: readonly Item[], index: unknown): Item | null =>
  items[Number(index ?? 0)] ?? items[0] ?? null;

/** The screenshot that an App node hands to `consumer`, which may have picked one of its own. */
export function appScreenshotUrl(node: StudioGraphNode, consumer?: StudioGraphNode): string | null {
  const urls = asArray(node.data.screenshotUrls).filter((url) => typeof url === 'string');
  const url = itemAt(urls, consumer?.data.appScreenshotIndex ?? node.data.selectedIndex);
  if (url && !isAppleCdnUrl(url)) throw invalid('App screenshots must come from the App Store');
  return url;
}

const assetsOf = (result: StudioNodeResult | undefined): readonly string[] =>
  result?.status === 'completed' ? (result.assetIds ?? []) : [];

/** Of a photo's pictures the one that was picked. */
export const chosenAssetId = (
  node: StudioGraphNode,
  result: StudioNodeResult | undefined,
): string | null => itemAt(assetsOf(result), node.data.selectedIndex);

export const completedAsset = (file: StudioFile, node: StudioGraphNode): string | null =>
  assetsOf(file.nodeResults[node.id])[0] ?? null;
