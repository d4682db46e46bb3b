/** Chats with a model on this machine, for pages. */

import { readElsewhere } from '#main/heavy-reads/pool.ts';
import { streamLocalChatMessage } from '#main/local-chat/chat.ts';
import { getLocalLlmStatus } from '#main/local-chat/ollama.ts';
import type { RequestHandlers } from './register.ts';

type Services = Parameters<typeof streamLocalChatMessage>[1];

export function localChatRequests(services: Services) {
  const { database } = services;
  return {
    localLlmStatus: getLocalLlmStatus,
    localChatSendStream: (question) =>
      streamLocalChatMessage(question, {
        ...services,
        answer: (...asked) => readElsewhere('localChatAnswer', asked),
        readFigures: (...asked) => readElsewhere('localChatContext', asked),
      }),
    listLocalChatThreads: database.listLocalChatThreads,
    listLocalChatMessages: database.listLocalChatMessages,
    deleteLocalChatThread: database.deleteLocalChatThread,
    deleteLocalChatMessage: database.deleteLocalChatMessage,
  } satisfies Partial<RequestHandlers>;
}
