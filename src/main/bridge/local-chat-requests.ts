/** Chats with a model on this machine, for pages. */

import { readElsewhere } from '#main/heavy-reads/pool.ts';
import type { streamLocalChatMessage } from '#main/local-chat/chat.ts';
import { type RequestHandlers, whenAsked } from './register.ts';

/** Others have their turn between the parts of a long chat. */
const MESSAGES_AT_ONCE = 200;

type Services = Parameters<typeof streamLocalChatMessage>[1];

export function localChatRequests(services: Services) {
  const { database } = services;
  return {
    localLlmStatus: whenAsked(
      async () => (await import('#main/local-chat/ollama.ts')).getLocalLlmStatus,
    ),
    localChatSendStream: async (question) => {
      const chat = await import('#main/local-chat/chat.ts');
      return chat.streamLocalChatMessage(question, {
        ...services,
        answer: (...asked) => readElsewhere('localChatAnswer', asked),
        readFigures: (...asked) => readElsewhere('localChatContext', asked),
      });
    },
    listLocalChatThreads: database.listLocalChatThreads,
    listLocalChatMessages: (threadId, offset) =>
      database.listLocalChatMessages(threadId, { offset, limit: MESSAGES_AT_ONCE }),
    deleteLocalChatThread: database.deleteLocalChatThread,
    deleteLocalChatMessage: database.deleteLocalChatMessage,
  } satisfies Partial<RequestHandlers>;
}
