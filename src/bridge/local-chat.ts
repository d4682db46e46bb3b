/** Chats with a model that runs on this machine. */

export type LocalChatThread = {
  id: string;
  title: string;
  model: string | null;
  /** The app that the chat is about, as the page described it. */
  appContext: Record<string, unknown> | null;
  createdAt: string;
  updatedAt: string;
};

export type LocalChatMessage = {
  id: string;
  threadId: string;
  role: 'user' | 'assistant' | 'system';
  content: string;
  model: string | null;
  createdAt: string;
};

export type LocalChatRequests = {
  /** The 100 most recently used. */
  listLocalChatThreads: () => Promise<LocalChatThread[]>;
  /** Oldest first. */
  listLocalChatMessages: (threadId: string) => Promise<LocalChatMessage[]>;
  /** Whether there was one to delete. */
  deleteLocalChatThread: (threadId: string) => Promise<boolean>;
  deleteLocalChatMessage: (messageId: string) => Promise<boolean>;
};
