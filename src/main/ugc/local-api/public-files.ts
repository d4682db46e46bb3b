/** The forms in which personas, clips and studio files leave the engine. */

import { trimmedText } from '#common/loose-values.ts';
import type { Persona } from '#common/persona.ts';
import type { StudioGraph, StudioNodeKind } from '#common/studio-graph.ts';
import type {
  PersonaSummary,
  PublicClip,
  PublicNodeResult,
  PublicPersona,
  PublicStudioFile,
  StudioFileSummary,
  UploadEntry,
} from '#common/ugc.ts';
import type { UgcClip } from '#common/ugc-clip.ts';
import { getClip } from '../clip-records.ts';
import { assetsOf, assetUrl, getAsset } from '../media-library/assets.ts';
import { getPersona } from '../persona-records.ts';
import { activeRunId } from '../run-records.ts';
import type { StudioFile, StudioNodeResult } from '../studio-files.ts';

const urlOf = (assetId: string | null): string | null => {
  const asset = assetId === null ? null : getAsset(assetId);
  return asset && assetUrl(asset);
};

const lookOf = (persona: Persona) => assetsOf(persona.referenceAssetIds).map(assetUrl);

export const publicPersona = (persona: Persona): PublicPersona => ({
  ...persona,
  coverUrl: lookOf(persona)[0] ?? null,
});

function personaSummary(persona: Persona): PersonaSummary {
  const { id, name, status, voiceId, signatureDetails } = persona;
  const referenceUrls = lookOf(persona);
  const coverUrl = referenceUrls[0] ?? null;
  return { id, name, status, voiceId, signatureDetails, referenceUrls, coverUrl };
}

export const publicClip = (clip: UgcClip): PublicClip => ({
  ...clip,
  stillUrl: urlOf(clip.stillAssetId),
  videoUrl: urlOf(clip.videoAssetId),
});

/** What the nodes of the kind have picked, each once. */
function pickedIn(graph: StudioGraph, kind: StudioNodeKind, member: string): string[] {
  const picked = graph.nodes
    .filter((node) => node.kind === kind)
    .flatMap(({ data }) => trimmedText(data[member]) ?? []);
  return [...new Set(picked)];
}

const publicNodeResult = (result: StudioNodeResult): PublicNodeResult => ({
  status: result.status,
  jobId: result.jobId ?? null,
  assetIds: result.assetIds ?? [],
  outputs: assetsOf(result.assetIds ?? []).map((asset) => ({
    assetId: asset.id,
    url: assetUrl(asset),
    mimeType: asset.mimeType,
  })),
  clipId: result.clipId ?? null,
  clipPersonaId: getClip(result.clipId ?? '')?.personaId ?? null,
  costUsd: result.costUsd ?? 0,
  error: result.error ?? null,
  updatedAt: result.updatedAt,
});

const uploadEntry = (assetId: string): [string, UploadEntry][] => {
  const asset = getAsset(assetId);
  if (!asset) return [];
  const { mimeType, name } = asset;
  return [[assetId, { assetId, url: assetUrl(asset), mimeType, name }]];
};

export function publicFile(file: StudioFile): PublicStudioFile {
  const { id, name, graph, nodeResults, thumbnailAssetId, templateId, createdAt, updatedAt } = file;
  const personas = pickedIn(graph, 'persona', 'personaId').flatMap((one) => getPersona(one) ?? []);
  return {
    ...{ id, name, graph, templateId, createdAt, updatedAt },
    nodeResults: Object.fromEntries(
      Object.entries(nodeResults).map(([nodeId, result]) => [nodeId, publicNodeResult(result)]),
    ),
    personas: Object.fromEntries(personas.map((persona) => [persona.id, personaSummary(persona)])),
    uploads: Object.fromEntries(pickedIn(graph, 'upload', 'assetId').flatMap(uploadEntry)),
    activeRunId: activeRunId(id),
    thumbnailUrl: urlOf(thumbnailAssetId),
  };
}

export function publicFileSummary(file: StudioFile): StudioFileSummary {
  const { id, name, graph, thumbnailAssetId, templateId, createdAt, updatedAt } = file;
  const thumbnail = thumbnailAssetId === null ? null : getAsset(thumbnailAssetId);
  return {
    ...{ id, name, templateId, createdAt, updatedAt },
    thumbnailUrl: thumbnail && assetUrl(thumbnail),
    thumbnailKind: thumbnail && (thumbnail.mimeType.startsWith('video/') ? 'video' : 'image'),
    personaIds: pickedIn(graph, 'persona', 'personaId'),
  };
}
