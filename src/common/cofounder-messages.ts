/** What the main process and the co-founder's worker say to each other. */

import type { AnswerMessage, QuestionMessage } from './main-process-questions.ts';
import type { SyncTarget } from './providers.ts';
import type { ServiceFailureKind } from './service-error.ts';

/** Where the agent's own database lies. */
export type CofounderStorage =
  { kind: 'embedded'; dataDir: string } | { kind: 'postgres'; connectionString: string };

export type CofounderStart = {
  storage: CofounderStorage;
  /** The folder of the database schema's scripts. */
  schemaDir: string;
  /** The files that local syncs fill. */
  connectorDbPaths: readonly string[];
  user: { id: string; email: string };
  orvantaBaseUrl: string;
  /** The user's own, with which the web API is called in place of the sign-in. */
  orvantaApiKey: string | null;
  accountDatabase: { databaseUrl: string; databaseKey: string; isLocal: boolean };
  /** Owners' keys are sealed with it. */
  credentialsSecret: string;
};

export type ConnectorSyncRequest = { platform: string; staleAfterMs: number };

export type FreshenedTarget = SyncTarget & {
  status: 'fresh' | 'synced' | 'failed';
  /** The success before this request, or null. */
  lastSyncedAt: string | null;
  /** What could not be read, also beside what a sync brought. */
  message?: string;
  /** Whose doing that is, where a service's. */
  kind?: ServiceFailureKind | null;
};

export type ConnectorSyncResponse = { results: FreshenedTarget[] };

/** The owner's name and rows of `user_apps`. */
export type CofounderSeed = { fullName: string | null; apps: Record<string, unknown>[] };

export type CofounderJobNotice = {
  id: string;
  taskId: string;
  status: 'queued' | 'running' | 'completed' | 'failed';
  error?: string;
};

export type CofounderSchedulerStatus = {
  /** Null until it has looked for the first time. */
  lastTickAt: string | null;
  /** `at` is the time on the clocks of `timezone`, such as "2026-06-01T08:00". */
  nextBrief: { at: string; timezone: string } | null;
  /** How many are being written or wait for their turn, where there are any. */
  briefsToCome?: number;
};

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
  | { type: 'api-key'; orvantaApiKey: string | null }
  | CofounderCall
  | Answer<'sync-connectors-result', { response: ConnectorSyncResponse }>
  | AnswerMessage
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
  /** Only a new database helps where the old one is damaged. */
  | { type: 'start-failed'; message: string; isDamaged: boolean }
  | Answer<'done', { result: unknown }>
  | { type: 'job'; job: CofounderJobNotice }
  | { type: 'scheduler'; status: CofounderSchedulerStatus }
  | { type: 'sync-connectors'; requestId: string; request: ConnectorSyncRequest }
  | QuestionMessage;
