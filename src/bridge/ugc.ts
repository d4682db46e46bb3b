/**
 * The video studio, answered in the main process with the owner's own fal and ElevenLabs keys.
 * The hosted service answers the same paths with the same records.
 */

import type { LooseRecord } from '#common/loose-values.ts';
import type { MediaModelChoice } from '#common/media-models/media-model.ts';
import type { Persona } from '#common/persona.ts';
import type { StudioGraph, StudioNodeKind } from '#common/studio-graph.ts';
import type { ClipRequest, UgcClip } from '#common/ugc-clip.ts';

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

type ChecklistItem = { id: string; label: string };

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

/** Of `POST media/jobs`; which members count depends on the kind and the model. */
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

type MediaQuote = { kind: MediaRequest['kind']; modelId: string; costUsd: number };

/**
 * Each path with what is sent and what comes back. What stands behind "?" goes into the query;
 * `dryRun: true` in the body asks for the price alone, and the reply is then `quote`.
 */
export type UgcApi = {
  'GET ugc/local/status': { reply: UgcLocalStatus };
  'GET ugc/local/voices': { reply: { voices: AccountVoice[] } };

  'GET ugc/personas': { reply: { personas: PublicPersona[] } };
  'POST ugc/personas': { body: PersonaFields; reply: { persona: PublicPersona } };
  'PATCH ugc/personas/:personaId': { body: PersonaFields; reply: { persona: PublicPersona } };
  'PUT ugc/personas/:personaId/references': {
    body: { assetIds: string[] };
    reply: { persona: PublicPersona };
  };
  'POST ugc/personas/:personaId/looks': {
    body: { count: number };
    reply: { jobId: string; status: MediaJobStatus; costUsd: number };
  };
  'POST ugc/personas/:personaId/clips': {
    body: ClipRequest & { dryRun?: boolean };
    reply: { clip: PublicClip; costUsd: number };
    quote: { costUsd: number };
  };

  /** The newest first. */
  'GET ugc/clips?personaId&status&limit': { reply: { clips: PublicClip[] } };
  'GET ugc/clips/checklist': { reply: { items: ChecklistItem[] } };
  'PATCH ugc/clips/:clipId': {
    body: {
      title?: string;
      caption?: string;
      status?: 'ready' | 'approved' | 'rejected';
      /** By the items' ids. */
      checklist?: Record<string, boolean>;
    };
    reply: { clip: PublicClip };
  };
  /** By a run of its studio file, or from the clip's own request. */
  'POST ugc/clips/:clipId/regenerate': {
    body: { dryRun?: boolean };
    reply: ({ run: StudioRun } | { clip: PublicClip }) & { costUsd: number };
    quote: { costUsd: number };
  };
  /** The hosted service's alone. At once when `scheduledFor` is null. */
  'POST ugc/clips/:clipId/schedule': {
    body: {
      accountIds: string[];
      scheduledFor: string | null;
      caption: string;
      timezone: string;
    };
    reply: { clip: PublicClip };
  };

  'GET ugc/studio/apps': { reply: { apps: StudioApp[] } };
  'GET ugc/studio/apps/:appId/screenshots?country': { reply: AppScreenshots };
  'GET ugc/studio/templates': { reply: { templates: LibraryTemplate[] } };
  'GET ugc/studio/files': { reply: { files: StudioFileSummary[] } };
  'POST ugc/studio/files': {
    body: { templateId?: string; personaId?: string; name?: string };
    reply: { file: PublicStudioFile };
  };
  'GET ugc/studio/files/:fileId': { reply: { file: PublicStudioFile } };
  'PATCH ugc/studio/files/:fileId': {
    body: { name?: string; graph?: StudioGraph };
    reply: { file: PublicStudioFile };
  };
  'DELETE ugc/studio/files/:fileId': { reply: { deleted: true } };
  'POST ugc/studio/files/:fileId/runs': {
    body: { nodeIds: string[]; dryRun?: boolean };
    reply: { run: StudioRun; costUsd: number };
    quote: RunQuote;
  };
  'GET ugc/studio/runs/:runId': { reply: { run: StudioRun } };

  'GET media/models': { reply: { models: MediaModelChoice[] } };
  'GET media/jobs?personaId&purpose&limit': { reply: { jobs: PublicMediaJob[] } };
  'POST media/jobs': {
    body: MediaRequest & { dryRun?: boolean };
    reply: PublicMediaJob;
    quote: MediaQuote;
  };

  /** `type` is "image" or "video"; `folderId` "root" names the files outside any folder. */
  'GET social/media?page&limit&type&folderId': { reply: PublicAsset[] };
  'GET social/folders?parentId&all': {
    reply: { folders: PublicFolder[]; breadcrumbs?: { id: string; name: string }[] };
  };
  'POST social/folders': { body: { name: string; parentId?: string | null }; reply: PublicFolder };

  /** Asks in a dialog for the files. */
  'POST ugc/local/import': { body: { folderId?: string }; reply: { assets: PublicAsset[] } };
  'POST ugc/local/assets/:assetId/reveal': { reply: { revealed: true } };
  /** Without a display the page downloads the file from `address`. */
  'POST ugc/local/assets/:assetId/export': {
    reply: { cancelled: true } | { path: string } | { name: string; address: string };
  };
  /** `again` where the copy from before is gone. */
  'POST ugc/local/assets/:assetId/upload': {
    body: { again?: boolean };
    reply: { cloudAssetId: string; isNew: boolean };
  };
};

export type UgcRoute = keyof UgcApi;

/**
 * A page posts a file itself as the body to this path of its own server, in local mode, with
 * `Content-Type` and the query `name` and, if it has one, `folderId`. The answer is a
 * `UgcLocalReply` whose data is a `PublicAsset`.
 */
export const MEDIA_UPLOAD_PATH = '/media/asset';

export type UgcLocalRequest = {
  method: string;
  /** "/v1/" and the path, with its query. */
  path: string;
  body?: LooseRecord;
  /** Of the signed-in user: for what the engine asks of the hosted service. */
  accessToken?: string;
};

export type UgcLocalReply = {
  status: number;
  data?: unknown;
  /** Of a page of a list. */
  meta?: { page: number; limit: number; total: number };
  error?: { code: string; message: string };
};

/** A studio file and its run have changed. */
export type UgcLocalEvent = { type: 'run-updated'; fileId: string; runId: string };

export type StudioRequests = {
  /** Never fails: a refusal is a reply too. */
  ugcLocalRequest: (request: UgcLocalRequest) => Promise<UgcLocalReply>;
};
