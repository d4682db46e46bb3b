/** The local service's process: starts when the main process says where, and ends with it. */

import { Server, Socket } from 'node:net';
import type {
  FromLocalService,
  LocalServiceQuestions,
  ToLocalService,
} from '#common/local-service-messages.ts';
import { giveIdleMemoryBack } from '#node/idle-memory.ts';
import { onNotice, takeNotices } from '#node/notices.ts';
import { listenToParent, sendToParent } from '#node/parent-process.ts';
import { answerQuestions } from '#node/process-questions.ts';
import { seoOfMainProcess, setOwnerSeo } from '#server/owner-seo.ts';
import { runningWorkDone } from '#server/running-work.ts';
import { accountsOfLocalService, setStoreAccountSource } from '#server/store-accounts.ts';
import { type LocalService, mediaFolderIn, startLocalService } from './server.ts';

/** The main process waits five seconds for the end. */
const LONGEST_WORK_MS = 3000;
/** The start belongs to the owner. */
const OWN_WORK_AFTER_MS = 3000;

const tell = (message: FromLocalService) => sendToParent(message);
onNotice(() => {
  for (const sentence of takeNotices()) tell({ type: 'notice', sentence });
});
setStoreAccountSource(accountsOfLocalService);
setOwnerSeo(seoOfMainProcess);
const secret = Promise.withResolvers<string>();
let service: LocalService | null = null;

async function end(): Promise<never> {
  await runningWorkDone(LONGEST_WORK_MS);
  await service?.close();
  process.exit();
}

listenToParent<ToLocalService>((message, handle) => {
  if (message.type === 'secret') secret.resolve(message.secret);
  // A caller may have gone meanwhile.
  else if (message.type === 'caller' && handle instanceof Socket) service?.answer(handle);
  else if (message.type === 'start' && handle instanceof Server) {
    const opened = startLocalService({ ...message, door: handle, secret: secret.promise });
    service = opened;
    setTimeout(async () => {
      const { startOwnWork } = await import('./own-work.ts');
      startOwnWork(opened.database, mediaFolderIn(message.folder));
    }, OWN_WORK_AFTER_MS).unref();
  }
});
answerQuestions<LocalServiceQuestions>(
  { send: tell, onMessage: (listener) => process.on('message', listener) },
  {
    adAccounts: async (of) => {
      if (!service) throw new Error('The local service is starting. Try again in a moment.');
      return service.adAccounts(of);
    },
  },
);
process.on('SIGTERM', end);
giveIdleMemoryBack();
