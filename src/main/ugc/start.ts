/** The video studio's engine is loaded when somebody needs it: that takes as long as many a page. */

import type { UgcLocalReply, UgcLocalRequest } from '#bridge/ugc.ts';
import type { MediaUpload } from '#shell/page-server.ts';
import type { QuitStep } from '#shell/quit.ts';
import type { UgcLocal, UgcLocalOptions } from './local-api/register.ts';
import { closeUgcDb, hasOpenWork } from './ugc-database.ts';

/** By then work that was open at the last quit goes on: the window comes first. */
const RESUME_AFTER_MS = 3000;

export function startStudio(options: UgcLocalOptions) {
  let loading: Promise<UgcLocal> | null = null;
  const engine = () => {
    loading ??= import('./local-api/register.ts').then(({ registerUgcLocal }) =>
      registerUgcLocal(options),
    );
    return loading;
  };
  const timer = setTimeout(async () => {
    if (hasOpenWork()) (await engine()).resume();
  }, RESUME_AFTER_MS);
  const quitStep: QuitStep = {
    name: 'ending the video studio',
    run: async () => {
      clearTimeout(timer);
      if (loading) await (await loading).end();
      else closeUgcDb();
    },
  };
  return {
    answer: async (request: UgcLocalRequest): Promise<UgcLocalReply> =>
      (await engine()).answer(request),
    takeUpload: async (upload: MediaUpload): Promise<UgcLocalReply> =>
      (await engine()).takeUpload(upload),
    quitStep,
  };
}
