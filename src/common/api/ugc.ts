/** The video studio. Its engine on this machine and the hosted service answer alike. */

import type { MediaModelChoice } from '../media-models/media-model.ts';
import type { StudioGraph } from '../studio-graph.ts';
import type {
  AccountVoice,
  AppScreenshots,
  ChecklistItem,
  LibraryTemplate,
  MediaJobStatus,
  MediaQuote,
  MediaRequest,
  PersonaFields,
  PublicAsset,
  PublicClip,
  PublicFolder,
  PublicMediaJob,
  PublicPersona,
  PublicStudioFile,
  RunQuote,
  StudioApp,
  StudioFileSummary,
  StudioRun,
  UgcLocalStatus,
} from '../ugc.ts';
import type { ClipRequest } from '../ugc-clip.ts';
import { coreRoute } from './route.ts';

type OfPersona = { personaId: string };
type OfClip = { clipId: string };
type OfFile = { fileId: string };
type OfAsset = { assetId: string };
type Persona = { persona: PublicPersona };
type Clip = { clip: PublicClip };
type File = { file: PublicStudioFile };

/** What only the engine on this machine knows. */
export const studioEngineRoutes = {
  getStatus: coreRoute<object, UgcLocalStatus>()('GET', '/ugc/local/status'),
  listVoices: coreRoute<object, { voices: AccountVoice[] }>()('GET', '/ugc/local/voices'),
};

export const personaRoutes = {
  listPersonas: coreRoute<object, { personas: PublicPersona[] }>()('GET', '/ugc/personas'),
  createPersona: coreRoute<PersonaFields, Persona>()('POST', '/ugc/personas'),
  updatePersona: coreRoute<OfPersona & PersonaFields, Persona>()(
    'PATCH',
    '/ugc/personas/:personaId',
  ),
  setReferences: coreRoute<OfPersona & { assetIds: string[] }, Persona>()(
    'PUT',
    '/ugc/personas/:personaId/references',
  ),
  generateLooks: coreRoute<
    OfPersona & { count: number },
    { jobId: string; status: MediaJobStatus; costUsd: number }
  >()('POST', '/ugc/personas/:personaId/looks'),
};

export const clipRoutes = {
  createClip: coreRoute<OfPersona & ClipRequest, Clip & { costUsd: number }>()(
    'POST',
    '/ugc/personas/:personaId/clips',
  ),
  /** The newest first. */
  listClips: coreRoute<
    { personaId?: string; status?: string; limit?: number },
    { clips: PublicClip[] }
  >()('GET', '/ugc/clips'),
  getChecklist: coreRoute<object, { items: ChecklistItem[] }>()('GET', '/ugc/clips/checklist'),
  updateClip: coreRoute<
    OfClip & {
      title?: string;
      caption?: string;
      status?: 'ready' | 'approved' | 'rejected';
      /** By the items' ids. */
      checklist?: Record<string, boolean>;
    },
    Clip
  >()('PATCH', '/ugc/clips/:clipId'),
  /** By a run of its studio file, or from the clip's own request. */
  regenerateClip: coreRoute<OfClip, ({ run: StudioRun } | Clip) & { costUsd: number }>()(
    'POST',
    '/ugc/clips/:clipId/regenerate',
  ),
};

/** The hosted service's alone. */
export const clipPostRoutes = {
  /**
   * At once when `scheduledFor` is null. The post bears the clip's id: asked again because the answer was
   * lost, the service makes no second one.
   */
  scheduleClip: coreRoute<
    OfClip & {
      accountIds: string[];
      scheduledFor: string | null;
      caption: string;
      timezone: string;
    },
    Clip
  >()('POST', '/ugc/clips/:clipId/schedule'),
};

export const studioFileRoutes = {
  listApps: coreRoute<object, { apps: StudioApp[] }>()('GET', '/ugc/studio/apps'),
  getScreenshots: coreRoute<{ appId: string; country?: string }, AppScreenshots>()(
    'GET',
    '/ugc/studio/apps/:appId/screenshots',
  ),
  listTemplates: coreRoute<object, { templates: LibraryTemplate[] }>()(
    'GET',
    '/ugc/studio/templates',
  ),
  listFiles: coreRoute<object, { files: StudioFileSummary[] }>()('GET', '/ugc/studio/files'),
  createFile: coreRoute<{ templateId?: string; personaId?: string; name?: string }, File>()(
    'POST',
    '/ugc/studio/files',
  ),
  getFile: coreRoute<OfFile, File>()('GET', '/ugc/studio/files/:fileId'),
  updateFile: coreRoute<OfFile & { name?: string; graph?: StudioGraph }, File>()(
    'PATCH',
    '/ugc/studio/files/:fileId',
  ),
  deleteFile: coreRoute<OfFile, { deleted: true }>()('DELETE', '/ugc/studio/files/:fileId'),
  startRun: coreRoute<OfFile & { nodeIds: string[] }, { run: StudioRun; costUsd: number }>()(
    'POST',
    '/ugc/studio/files/:fileId/runs',
  ),
  getRun: coreRoute<{ runId: string }, { run: StudioRun }>()('GET', '/ugc/studio/runs/:runId'),
};

export const mediaJobRoutes = {
  listModels: coreRoute<object, { models: MediaModelChoice[] }>()('GET', '/media/models'),
  listJobs: coreRoute<
    { personaId?: string; purpose?: string; limit?: number },
    { jobs: PublicMediaJob[] }
  >()('GET', '/media/jobs'),
  createJob: coreRoute<MediaRequest, PublicMediaJob>()('POST', '/media/jobs'),
};

/** The library of files on this machine. */
export const mediaLibraryRoutes = {
  /** `type` is "image" or "video"; `folderId` "root" names the files outside any folder. */
  listAssets: coreRoute<
    { page?: number; limit?: number; type?: string; folderId?: string },
    PublicAsset[]
  >()('GET', '/social/media'),
  listFolders: coreRoute<
    { parentId?: string; all?: string },
    { folders: PublicFolder[]; breadcrumbs?: { id: string; name: string }[] }
  >()('GET', '/social/folders'),
  createFolder: coreRoute<{ name: string; parentId?: string | null }, PublicFolder>()(
    'POST',
    '/social/folders',
  ),
  /** Asks in a dialog for the files. */
  importAssets: coreRoute<{ folderId?: string }, { assets: PublicAsset[] }>()(
    'POST',
    '/ugc/local/import',
  ),
  revealAsset: coreRoute<OfAsset, { revealed: true }>()(
    'POST',
    '/ugc/local/assets/:assetId/reveal',
  ),
  /** Without a display the page downloads the file from `address`. */
  exportAsset: coreRoute<
    OfAsset,
    { cancelled: true } | { path: string } | { name: string; address: string }
  >()('POST', '/ugc/local/assets/:assetId/export'),
  /** Into the hosted library; `again` where the copy from before is gone. */
  uploadAsset: coreRoute<OfAsset & { again?: boolean }, { cloudAssetId: string; isNew: boolean }>()(
    'POST',
    '/ugc/local/assets/:assetId/upload',
  ),
};

type Priced<Input> = Input & { dryRun: true };

/** What the request of the same name would cost. Nothing happens. */
export const studioQuoteRoutes = {
  createClip: coreRoute<Priced<OfPersona & ClipRequest>, { costUsd: number }>()(
    'POST',
    clipRoutes.createClip.path,
  ),
  regenerateClip: coreRoute<Priced<OfClip>, { costUsd: number }>()(
    'POST',
    clipRoutes.regenerateClip.path,
  ),
  startRun: coreRoute<Priced<OfFile & { nodeIds: string[] }>, RunQuote>()(
    'POST',
    studioFileRoutes.startRun.path,
  ),
  createJob: coreRoute<Priced<MediaRequest>, MediaQuote>()('POST', mediaJobRoutes.createJob.path),
};
