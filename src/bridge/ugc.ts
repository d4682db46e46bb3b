/**
 * The video studio, answered in the main process with the owner's own fal and ElevenLabs keys.
 * `common/api/ugc.ts` has its routes.
 */

import type { LooseRecord } from '#common/loose-values.ts';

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
