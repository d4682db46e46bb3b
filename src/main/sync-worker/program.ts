/** The program of a sync's own process. It runs the one sync that it is given and waits for its end. */

import { enableCompileCache } from 'node:module';
import { listenToParent, sendToParent } from '#node/parent-process.ts';
import type { FromSyncWorker, ToSyncWorker } from './protocol.ts';

process.title = 'orvanta-sync';
// Must come before the modules that it makes faster to load.
enableCompileCache();
const { runRealLocalSync } = await import('./local-sync.ts');

const answer = (message: FromSyncWorker) => sendToParent(message);
listenToParent<ToSyncWorker>(async ({ input }) => answer(await runRealLocalSync(input)));
answer({ type: 'ready' });
