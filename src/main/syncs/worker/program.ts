/** The program of a sync's own process. It runs the one sync that it is given and waits for its end. */

import { enableCompileCache, flushCompileCache } from 'node:module';
import { listenToParent, sendToParent } from '#node/parent-process.ts';
import type { FromSyncWorker, ToSyncWorker } from './protocol.ts';

process.title = 'orvanta-sync';
// Must come before the modules that it makes faster to load.
enableCompileCache();
const { runRealLocalSync } = await import('./local-sync.ts');
const { closeConnectorStore } = await import('#main/databases/connector-store.ts');
const { onProgress } = await import('#main/datasets/progress.ts');

const PROGRESS_MS = 500;

const answer = (message: FromSyncWorker) => sendToParent(message);
let toldAt = 0;
onProgress((message) => {
  if (performance.now() < toldAt + PROGRESS_MS) return;
  toldAt = performance.now();
  answer({ type: 'progress', message });
});
listenToParent<ToSyncWorker>(async (message) => {
  if (!('input' in message)) return;
  const summary = await runRealLocalSync(message.input);
  // Before anybody ends this process: the first moves the new rows from the log into the files, the second
  // spares the next sync to compile what this one has.
  closeConnectorStore();
  flushCompileCache();
  answer(summary);
});
answer({ type: 'ready' });
