/** What the studio's engine needs of the application around it. */

import type { ApiProxyResult, AuthenticatedRequest } from '#bridge/hosted-service.ts';
import type { UgcLocalEvent } from '#bridge/ugc.ts';
import type { StudioApp } from '#common/ugc.ts';
import type { FileDialogs } from '#shell/file-dialogs.ts';

export type Binaries = {
  /** Null where none was found. */
  ffmpegPath: string | null;
  ffprobePath: string | null;
  fontsDir: string;
};

export type UgcDeps = {
  /** Asked anew at every use; null for a key that isn't saved. */
  keys: { fal: () => Promise<string | null>; elevenLabs: () => Promise<string | null> };
  binaries: () => Promise<Binaries>;
  emit: (event: UgcLocalEvent) => void;
  /** The hosted service's core API. */
  cloudApi: (request: Omit<AuthenticatedRequest, 'apiBase'>) => Promise<ApiProxyResult>;
  cloudUpload: (file: {
    filePath: string;
    fileName: string;
    mimeType: string;
    accessToken: string;
  }) => Promise<{ id: string }>;
  revealFile: (path: string) => Promise<void>;
  /** Null while there is no window to ask in. */
  dialogs: () => FileDialogs | null;
  localApps: () => StudioApp[];
};

let current: UgcDeps | null = null;

export function setUgcDeps(deps: UgcDeps): void {
  current = deps;
}

export function ugcDeps(): UgcDeps {
  if (!current) throw new Error('The video studio has not started.');
  return current;
}
