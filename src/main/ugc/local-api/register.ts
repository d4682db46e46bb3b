/** Puts the studio's engine together. */

import type { HostedService } from '#bridge/hosted-service.ts';
import type { LocalApp } from '#bridge/sync.ts';
import {
  clipRoutes,
  mediaJobRoutes,
  mediaLibraryRoutes,
  personaRoutes,
  studioEngineRoutes,
  studioFileRoutes,
  studioQuoteRoutes,
} from '#common/api/ugc.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import { readSecret } from '#main/secrets/provider-secrets.ts';
import { createLogger } from '#node/logger.ts';
import type { Desktop } from '#shell/desktop.ts';
import type { MediaUpload } from '#shell/page-server.ts';
import { setUgcDeps, type UgcDeps } from '../deps.ts';
import { ffmpegInfo, findBinaries } from '../encoder.ts';
import { endEngine } from '../engine-end.ts';
import { openJobIds } from '../job-records.ts';
import { startJob } from '../media-jobs.ts';
import { publicAsset } from '../media-library/assets.ts';
import { cloudUploadTo } from '../media-library/cloud-upload.ts';
import { storeUpload } from '../media-library/storing.ts';
import { resumeClips } from '../persona-clips.ts';
import { resumeOpenRuns } from '../studio-runs.ts';
import { clipQuotes, clips } from './clip-routes.ts';
import { engine } from './engine-routes.ts';
import { fileQuotes, files } from './file-routes.ts';
import { jobQuotes, jobs } from './job-routes.ts';
import { library } from './library-routes.ts';
import { personas } from './persona-routes.ts';
import { served } from './route-table.ts';
import { answered, createRouter } from './router.ts';

/** Under which the settings save both keys. */
const UGC_SECRET_KIND = 'api_key';

const log = createLogger('studio');

const ROUTES = {
  routes: [
    ...served(studioEngineRoutes, engine),
    ...served(personaRoutes, personas),
    ...served(clipRoutes, clips),
    ...served(studioFileRoutes, files),
    ...served(mediaJobRoutes, jobs),
    ...served(mediaLibraryRoutes, library),
  ],
  quotes: served(studioQuoteRoutes, { ...clipQuotes, ...fileQuotes, ...jobQuotes }),
};

export type UgcLocalOptions = {
  hostedService: HostedService;
  hostedApi: HostedApi;
  desktop: Desktop;
  emit: UgcDeps['emit'];
  /** Null while the main window is closed. */
  dialogs: UgcDeps['dialogs'];
  listLocalApps: () => LocalApp[];
};

export type UgcLocal = ReturnType<typeof registerUgcLocal>;

export function registerUgcLocal(options: UgcLocalOptions) {
  const { hostedService, hostedApi, desktop, emit, dialogs, listLocalApps } = options;
  setUgcDeps({
    keys: {
      fal: () => readSecret('fal', UGC_SECRET_KIND),
      elevenLabs: () => readSecret('elevenlabs', UGC_SECRET_KIND),
    },
    binaries: findBinaries,
    emit,
    cloudApi: (request) => hostedApi.callAuthenticatedWebApi({ ...request, apiBase: 'api' }),
    cloudUpload: cloudUploadTo(hostedService, hostedApi),
    revealFile: desktop.showFile,
    dialogs,
    localApps: () =>
      listLocalApps().map(({ id, appStoreId, name, iconUrl, platform }) => ({
        ...{ id, name, iconUrl },
        appId: appStoreId ?? '',
        platform: platform === 'android' ? 'android' : 'ios',
      })),
  });
  warnWithoutEncoder();
  return {
    answer: createRouter(ROUTES),
    /** Takes a file that a page sends. */
    takeUpload: (upload: MediaUpload) =>
      answered(async () => publicAsset(await storeUpload(upload))),
    resume,
    end: endEngine,
  };
}

async function warnWithoutEncoder(): Promise<void> {
  const { ffmpegPath } = await findBinaries();
  const { ok } = await ffmpegInfo(ffmpegPath);
  if (!ok) log.warn("ffmpeg not found — Final edits won't render locally");
}

/** Takes up what was open when the application quit. One failure leaves the others alone. */
function resume(): void {
  const steps = {
    runs: resumeOpenRuns,
    clips: resumeClips,
    'media jobs': () => openJobIds().forEach(startJob),
  };
  for (const [what, take] of Object.entries(steps)) {
    try {
      take();
    } catch (error) {
      log.error(`the open ${what} of the studio could not be taken up`, error);
    }
  }
}
