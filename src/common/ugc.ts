/** What the video studio keeps, as its API tells it. */

import type { Persona } from './persona.ts';
import type { StudioGraph, StudioNodeKind } from './studio-graph.ts';
import type { UgcClip } from './ugc-clip.ts';

/** Its cover is the first picture of its look. */
export type PublicPersona = Persona & { coverUrl: string | null };

/** What its owner can say of a persona; a member left out keeps its value. */
export type PersonaFields = Partial<
  Omit<Persona, 'id' | 'ownerEmail' | 'referenceAssetIds' | 'folderId' | 'createdAt' | 'updatedAt'>
>;

export type PersonaSummary = Pick<
  Persona,
  'id' | 'name' | 'status' | 'voiceId' | 'signatureDetails'
> & { referenceUrls: string[]; coverUrl: string | null };

export type PublicClip = UgcClip & { stillUrl: string | null; videoUrl: string | null };

export type ChecklistItem = { id: string; label: string };

export type MediaJobStatus =
  'queued' | 'submitted' | 'processing' | 'completed' | 'failed' | 'cancelled';

export type PublicMediaJob = {
  jobId: string;
  kind: 'image' | 'video' | 'audio' | 'render';
  modelId: string;
  status: MediaJobStatus;
  assetIds: string[];
  /** One for each asset. */
  urls: string[];
  folderId: string | null;
  /** An estimate until it is completed. */
  costUsd: number;
  error: string | null;
  personaId: string | null;
  createdAt: string;
  completedAt: string | null;
};

/** A file of the media library. */
export type PublicAsset = {
  id: string;
  ownerEmail: string;
  storageKey: string;
  publicUrl: string;
  previewUrl: string;
  mimeType: string;
  sizeBytes: number;
  width: number | null;
  height: number | null;
  durationMs: number | null;
  createdAt: string;
  folderId: string | null;
  /** With its extension. */
  name: string | null;
  cloudAssetId: string | null;
  /** It lies on this machine. */
  local: true;
};

export type MediaFolder = {
  id: string;
  parentId: string | null;
  name: string;
  createdAt: string;
  updatedAt: string;
};

export type PublicFolder = MediaFolder & { assetCount: number; folderCount: number };

type NodeOutput = { assetId: string; url: string; mimeType: string };

export type NodeResultStatus = 'queued' | 'running' | 'completed' | 'failed' | 'skipped';

/** What the last run made of a node. */
export type PublicNodeResult = {
  status: NodeResultStatus;
  jobId: string | null;
  assetIds: string[];
  /** Of the assets that are still in the library. */
  outputs: NodeOutput[];
  /** The clip that it handed to review. */
  clipId: string | null;
  /** Whose clip that is. */
  clipPersonaId: string | null;
  costUsd: number;
  error: string | null;
  /** While it runs: since when. */
  updatedAt: string;
};

export type UploadEntry = { assetId: string; url: string; mimeType: string; name: string | null };

export type PublicStudioFile = {
  id: string;
  name: string;
  graph: StudioGraph;
  /** By node id. */
  nodeResults: Record<string, PublicNodeResult>;
  /** The personas picked in the graph, by id. */
  personas: Record<string, PersonaSummary>;
  /** The library files picked in the graph, by asset id. */
  uploads: Record<string, UploadEntry>;
  activeRunId: string | null;
  thumbnailUrl: string | null;
  templateId: string | null;
  createdAt: string;
  updatedAt: string;
};

export type StudioFileSummary = Pick<
  PublicStudioFile,
  'id' | 'name' | 'thumbnailUrl' | 'templateId' | 'createdAt' | 'updatedAt'
> & { thumbnailKind: 'image' | 'video' | null; personaIds: string[] };

export type StudioRun = {
  id: string;
  fileId: string;
  ownerEmail: string;
  status: 'queued' | 'running' | 'completed' | 'failed' | 'cancelled';
  /** In the order in which they run. */
  nodeIds: string[];
  /** As quoted. */
  costUsd: number;
  error: string | null;
  createdAt: string;
  finishedAt: string | null;
};

export type RunQuote = { nodeIds: string[]; costUsd: number };

/** One step of a template's strip; `variant` is a text's role, or a shot's preset. */
export type TemplateStep = { kind: StudioNodeKind; variant?: string };

export type TemplateCategory = 'blank' | 'talking' | 'tutorial' | 'story' | 'stills';

export type StudioTemplate = {
  id: string;
  name: string;
  description: string;
  category: TemplateCategory;
  bestFor: string;
  needs: readonly ('creator' | 'app')[];
  /** Of the finished video; 0 when there is none. */
  durationSec: number;
  /** Such as "flows/talking-clip.webp". */
  preview: string | null;
};

export type LibraryTemplate = StudioTemplate & {
  steps: TemplateStep[];
  /** In local mode. */
  estimatedUsd?: number;
};

export type StudioApp = {
  id: string;
  /** Its App Store id. */
  appId: string;
  name: string;
  iconUrl: string | null;
  platform: string;
};

export type AppScreenshots = {
  appId: string;
  name: string;
  developer: string;
  iconUrl: string | null;
  screenshotUrls: string[];
};

export type FfmpegInfo = {
  /** It is there, and can draw captions. */
  ok: boolean;
  version?: string;
  /** It was built with what draws captions. */
  libass?: boolean;
};

export type UgcLocalStatus = {
  falKey: boolean;
  elevenLabsKey: boolean;
  ffmpeg: FfmpegInfo;
  mediaDir: string;
};

/** A voice of the owner's own ElevenLabs account. */
export type AccountVoice = { id: string; name: string; category: string | null };

/** For a new picture, video or voice; which members count depends on the kind and the model. */
export type MediaRequest = {
  kind: 'image' | 'video' | 'audio';
  modelId: string;
  prompt?: string;
  count?: number;
  aspectRatio?: string;
  seed?: number;
  imageUrls?: string[];
  imageUrl?: string;
  referenceImageUrls?: string[];
  audioUrl?: string;
  videoUrl?: string;
  durationSec?: number;
  resolution?: string;
  audio?: boolean;
  negativePrompt?: string;
  text?: string;
  voice?: string;
  speed?: number;
  seconds?: number;
  folderId?: string;
};

export type MediaQuote = { kind: MediaRequest['kind']; modelId: string; costUsd: number };
