/** Chats with a model that runs on this machine. */

import type { StorePlatform } from '#common/store-platform.ts';

/** One of the owner's apps, in one store. */
export type LocalChatAppContext = {
  rowId: string;
  appName: string;
  platform: StorePlatform;
  appStoreId: string | null;
  packageName: string | null;
  bundleId: string | null;
};

export type LocalChatThread = {
  id: string;
  title: string;
  model: string | null;
  /** The app that the chat is about. */
  appContext: LocalChatAppContext | null;
  createdAt: string;
  updatedAt: string;
};

export type LocalChatMessage = {
  id: string;
  threadId: string;
  role: 'user' | 'assistant' | 'system';
  /** A model's reasoning stands between `<think>` and `</think>`. */
  content: string;
  model: string | null;
  createdAt: string;
};

export type LocalLlmModel = { name: string; size: number | null };

/** The server that runs the models. */
export type LocalLlmStatus = {
  installed: boolean;
  running: boolean;
  /** Null where the user's shell finds the program by its name alone, and without one. */
  executablePath: string | null;
  /** Those that are there to chat with, by name. */
  models: LocalLlmModel[];
};

export type LocalChatQuestion = {
  /** Which the events of its answer carry. */
  requestId: string;
  /** Null begins a chat. */
  threadId: string | null;
  model: string;
  prompt: string;
  /** Whether the model gets the data on this machine. */
  includeLocalContext: boolean;
  /** From now on the chat is about this app, or about none. */
  appContext: LocalChatAppContext | null;
};

export type LocalChatStreamEvent = { requestId: string } & (
  | { type: 'started'; thread: LocalChatThread; userMessage: LocalChatMessage }
  | { type: 'delta'; delta: string }
  | { type: 'done'; thread: LocalChatThread; assistantMessage: LocalChatMessage }
  /** The question and a chat that began with it are gone again. */
  | { type: 'error'; error: string }
);

export type LocalChatRequests = {
  localLlmStatus: () => Promise<LocalLlmStatus>;
  /** Done with the answer, and fails where the `error` event has told of it. */
  localChatSendStream: (question: LocalChatQuestion) => Promise<void>;
  /** The 100 most recently used. */
  listLocalChatThreads: () => Promise<LocalChatThread[]>;
  /** Oldest first. */
  /** From the oldest on, some at a time: `offset` is how many are there already. */
  listLocalChatMessages: (threadId: string, offset: number) => Promise<LocalChatMessage[]>;
  /** Whether there was one to delete. */
  deleteLocalChatThread: (threadId: string) => Promise<boolean>;
  deleteLocalChatMessage: (messageId: string) => Promise<boolean>;
};
