/** Chats and models on this machine, as the pages read them. */

import { useQuery } from '@tanstack/react-query';
import type { LocalChatMessage } from '#bridge/local-chat.ts';
import { desktop } from '#renderer/data/bridge.ts';

export const LOCAL_CHAT_THREADS_KEY = ['local-chat', 'threads'];

export const messagesKey = (threadId: string | null) => ['local-chat', 'messages', threadId];

export const useLocalChatThreads = () =>
  useQuery({
    queryKey: LOCAL_CHAT_THREADS_KEY,
    queryFn: () => desktop().listLocalChatThreads(),
  });

/** None for a new chat. */
export const useLocalChatMessages = (threadId: string | null) =>
  useQuery({
    queryKey: messagesKey(threadId),
    queryFn: () => (threadId ? readMessages(threadId) : []),
  });

async function readMessages(threadId: string): Promise<LocalChatMessage[]> {
  const messages: LocalChatMessage[] = [];
  for (;;) {
    const next = await desktop().listLocalChatMessages(threadId, messages.length);
    if (next.length === 0) return messages;
    messages.push(...next);
  }
}

/** Changes outside of the application. */
export const statusQuery = {
  queryKey: ['local-chat', 'status'],
  queryFn: () => desktop().localLlmStatus(),
  staleTime: 0,
};

export const useLocalLlmStatus = () => useQuery(statusQuery);
