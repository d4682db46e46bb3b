/** The program of the pool's processes: answers one read after another. */

import { enableCompileCache } from 'node:module';
import { listenToParent, sendToParent } from '#node/parent-process.ts';
import type { ReaderQuestions } from './reads.ts';

process.title = 'orvanta-reads';
// Must come before the modules that it makes faster to load.
enableCompileCache();
const { answerQuestions } = await import('#node/process-questions.ts');
const { HEAVY_READS } = await import('./reads.ts');

answerQuestions<ReaderQuestions>(
  { send: sendToParent, onMessage: (listener) => listenToParent(listener) },
  {
    read: async ({ name, args }) => {
      const read = (await HEAVY_READS[name]()) as (...args: unknown[]) => unknown;
      return read(...args);
    },
  },
);
