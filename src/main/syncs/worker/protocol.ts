/** What the main process and a sync's process say to each other: one "ready", one request, how far it is, one summary. */

import type { LocalSyncRequest, SyncSummary } from '#bridge/sync.ts';
import type { AnswerMessage, QuestionMessage } from '#common/main-process-questions.ts';

export type ToSyncWorker = { input: LocalSyncRequest } | AnswerMessage;
export type FromSyncWorker =
  | { type: 'ready' }
  | { type: 'progress'; message: string }
  | QuestionMessage
  | (Partial<SyncSummary> & { type?: undefined });
