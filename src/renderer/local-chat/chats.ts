/** Chats and models on this machine, as the pages read them. */

import { useQuery } from '@tanstack/react-query';
import { desktop } from '#renderer/data/bridge.ts';
import { readInParts } from '#renderer/data/in-parts.ts';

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
    queryFn: () =>
      threadId ? readInParts((offset) => desktop().listLocalChatMessages(threadId, offset)) : [],
  });

/** Changes outside of the application. */
export const statusQuery = {
  queryKey: ['local-chat', 'status'],
  queryFn: () => desktop().localLlmStatus(),
  staleTime: 0,
};

export const useLocalLlmStatus = () => useQuery(statusQuery);
