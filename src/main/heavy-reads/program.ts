/** The program of the pool's processes: answers one read after another. */

import { enableCompileCache, flushCompileCache } from 'node:module';
import { listenToParent, sendToParent } from '#node/parent-process.ts';
import type { ReaderQuestions } from './reads.ts';

process.title = 'orvanta-reads';
// Must come before the modules that it makes faster to load.
enableCompileCache();
const { answerQuestions } = await import('#node/process-questions.ts');
const { loadRead } = await import('./reads.ts');

// What was written moves from the log into the files.
process.on('SIGTERM', async () => {
  (await import('#main/databases/connector-store.ts')).closeConnectorStore();
  process.exit();
});

answerQuestions<ReaderQuestions>(
  { send: sendToParent, onMessage: (listener) => listenToParent(listener) },
  {
    read: async ({ name, args }) => {
      const read = (await loadRead(name)) as (...args: unknown[]) => unknown;
      const answer = await read(...args);
      // Ended by a signal, it would save nothing, and the next one would compile all of it again.
      flushCompileCache();
      return answer;
    },
  },
);
