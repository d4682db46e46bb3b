/** Chats with a model on this machine, for pages. */

import { streamLocalChatMessage } from '#main/local-chat/chat.ts';
import { getLocalLlmStatus } from '#main/local-chat/ollama.ts';
import type { RequestHandlers } from './register.ts';

type Services = Parameters<typeof streamLocalChatMessage>[1];

export function localChatRequests(services: Services) {
  const { database } = services;
  return {
    localLlmStatus: getLocalLlmStatus,
    localChatSendStream: (question) => streamLocalChatMessage(question, services),
    listLocalChatThreads: database.listLocalChatThreads,
    listLocalChatMessages: database.listLocalChatMessages,
    deleteLocalChatThread: database.deleteLocalChatThread,
    deleteLocalChatMessage: database.deleteLocalChatMessage,
  } satisfies Partial<RequestHandlers>;
}
