/** What the main process and the co-founder's worker say to each other. */

import type { CofounderJobNotice, CofounderSeed } from '#bridge/cofounder.ts';
import type { CofounderStorage } from '#server/database/local-database.ts';
import type { SyncTarget } from './providers.ts';

/** What the worker calls the product's web API with: the user's own key, else the sign-in. */
export type CofounderCredential = { accessToken: string; orvantaApiKey: string | null };

export type CofounderStart = {
  storage: CofounderStorage;
  /** The folder of the database schema's scripts. */
  schemaDir: string;
  /** The files that local syncs fill. */
  connectorDbPaths: readonly string[];
  user: { id: string; email: string };
  orvantaBaseUrl: string;
  credential: CofounderCredential;
};

export type ConnectorSyncRequest = { platform: string; staleAfterMs: number };

export type FreshenedTarget = SyncTarget & {
  status: 'fresh' | 'synced' | 'failed';
  /** The success before this request, or null. */
  lastSyncedAt: string | null;
  message?: string;
};

export type ConnectorSyncResponse = { results: FreshenedTarget[] };

/** An answer to the request with this id. */
type Answer<Type extends string, Success> = { type: Type; requestId: string } & (
  | ({ ok: true } & Success)
  | { ok: false; message: string }
);

/** Messages that a "done" answers. */
export type CofounderCall =
  { type: 'seed'; requestId: string; seed: CofounderSeed } | { type: 'import'; requestId: string };

export type ToCofounderWorker =
  | ({ type: 'start' } & CofounderStart)
  | { type: 'credential'; credential: CofounderCredential }
  | CofounderCall
  | Answer<'sync-connectors-result', { response: ConnectorSyncResponse }>
  | { type: 'stop' };

export type FromCofounderWorker =
  | { type: 'ready-for-start' }
  | {
      type: 'started';
      /** Ends in `/v1`. */
      url: string;
      token: string;
      tokenHeader: string;
      migrations: { applied: number; failed: number };
    }
  | { type: 'start-failed'; message: string }
  | Answer<'done', { result: unknown }>
  | { type: 'job'; job: CofounderJobNotice }
  | { type: 'sync-connectors'; requestId: string; request: ConnectorSyncRequest };
