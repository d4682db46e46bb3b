/** Runs a sync in a process of its own, where a large report can hold up no window. */

import path from 'node:path';
import { type LocalSyncRequest, SYNC_STOPPED, type SyncSummary } from '#bridge/sync.ts';
import { errorMessage } from '#common/error-message.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { createLogger } from '#node/logger.ts';
import { answerQuestions } from '#node/process-questions.ts';
import { type Child, startChild } from '#shell/child-process.ts';
import { failed } from '../sync-runner.ts';
import type { FromSyncWorker, ToSyncWorker } from './protocol.ts';

const SYNC_WORKER_PATH = path.join(import.meta.dirname, 'program.ts');

const log = createLogger('sync-worker');

const STOPPED = failed(SYNC_STOPPED);

type SyncWorker = Child<ToSyncWorker, FromSyncWorker>;

/** Always answers: a worker that is stopped, crashes or can't start ends as a failed sync. */
export async function runSyncInWorker(
  input: LocalSyncRequest,
  signal: AbortSignal,
  onProgress: (message: string) => void = () => undefined,
  answers?: MainProcessQuestions,
): Promise<SyncSummary> {
  if (signal.aborted) return STOPPED;
  let worker: SyncWorker;
  try {
    worker = startChild({ program: SYNC_WORKER_PATH, folder: process.cwd(), log });
  } catch (error) {
    return failed(errorMessage(error) || 'Could not start sync worker');
  }
  if (answers) answerQuestions(worker, answers);
  const stopped = Promise.withResolvers<SyncSummary>();
  const stop = () => stopped.resolve(STOPPED);
  signal.addEventListener('abort', stop);
  const summary = await Promise.race([
    stopped.promise,
    answerOf(worker, input, onProgress),
    endOf(worker),
  ]);
  signal.removeEventListener('abort', stop);
  // Not waited for: one that doesn't listen takes a while to end.
  worker.stop();
  return summary;
}

function answerOf(
  worker: SyncWorker,
  input: LocalSyncRequest,
  onProgress: (message: string) => void,
): Promise<SyncSummary> {
  return new Promise((resolve) => {
    worker.onMessage((message) => {
      if (!('type' in message)) {
        resolve({ ...failed('Sync worker returned no summary'), ...message });
      } else if (message.type === 'progress') onProgress(message.message);
      else if (message.type === 'ready') worker.send({ input });
    });
  });
}

async function endOf(worker: SyncWorker): Promise<SyncSummary> {
  const code = await worker.ended;
  if (worker.pid === undefined) return failed('Could not start sync worker');
  return failed(
    `Sync worker exited (code ${code ?? 'none'}) before reporting. What was synced before is kept: please sync again.`,
  );
}
