/**
 * The question that is being answered, for as long as the page is there: whoever leaves the screen and
 * comes back finds the answer where it is by then.
 */

import type { QueryClient } from '@tanstack/react-query';
import { create } from 'zustand';
import type {
  LocalChatAppContext,
  LocalChatMessage,
  LocalChatStreamEvent,
} from '#bridge/local-chat.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { getErrorMessage } from '#renderer/ui/states.tsx';
import { LOCAL_CHAT_THREADS_KEY, messagesKey, statusQuery } from './chats.ts';

export type Turn = {
  requestId: string;
  /** Null until the chat that it begins is stored. */
  threadId: string | null;
  isFirst: boolean;
  prompt: string;
  /** Made up until the stored one is known. */
  question: LocalChatMessage;
  answer: string;
};

/** What goes along with a question: an app's data, or those of all. */
export type Attachment = { app: LocalChatAppContext | null };

type Conversation = {
  input: string;
  /** From the press on "Send" on. */
  isSending: boolean;
  turn: Turn | null;
  error: string | null;
  /** What the user has chosen for the next question of a chat; others bring what they did before. */
  chosen: { threadId: string | null; attachment: Attachment | null } | null;
};

const NOTHING: Conversation = {
  input: '',
  isSending: false,
  turn: null,
  error: null,
  chosen: null,
};

export const useConversation = create<Conversation>()(() => NOTHING);

export const changeInput = (input: string) => useConversation.setState({ input });

type Page = {
  queryClient: QueryClient;
  /** Shows another chat where this one is shown. */
  moveChat: (from: string | null, to: string | null) => void;
};

let page: Page | null = null;

/** Once, when the page starts. */
export function bindLocalChat(given: Page): void {
  page = given;
  desktop().onLocalChatStream(follow);
}

export type Question = {
  threadId: string | null;
  model: string;
  attachment: Attachment | null;
};

export async function sendMessage({ threadId, model, attachment }: Question): Promise<void> {
  const { input, isSending } = useConversation.getState();
  const prompt = input.trim();
  if (!prompt || isSending) return;
  useConversation.setState({ isSending: true, error: null });
  const refusal = await whyNot(model);
  if (refusal) {
    useConversation.setState({ isSending: false, error: refusal });
    return;
  }
  const requestId = crypto.randomUUID();
  const question: LocalChatMessage = {
    id: `pending-user-${requestId}`,
    threadId: threadId ?? '',
    role: 'user',
    content: prompt,
    model,
    createdAt: new Date().toISOString(),
  };
  const turn = { requestId, threadId, isFirst: threadId === null, prompt, question, answer: '' };
  useConversation.setState({ turn, input: '' });
  try {
    await desktop().localChatSendStream({
      requestId,
      threadId,
      model,
      prompt,
      includeLocalContext: attachment !== null,
      appContext: attachment?.app ?? null,
    });
  } catch (error) {
    // Mostly the event has told of it already.
    takeBack(requestId, getErrorMessage(error) ?? 'Local chat failed');
  }
}

/** A sentence when the model can't be asked now. */
async function whyNot(model: string): Promise<string | null> {
  try {
    const status = await page?.queryClient.fetchQuery(statusQuery);
    if (!status?.installed) return NOT_INSTALLED;
    if (!status.running) return 'Ollama is not running. Start Ollama and try again.';
    const isThere = status.models.some(({ name }) => name === model);
    return isThere ? null : `Selected model "${model}" is not available in Ollama anymore.`;
  } catch (error) {
    return getErrorMessage(error) ?? 'Local chat failed';
  }
}

export const NOT_INSTALLED = 'Ollama is not installed. Install it first, then refresh Local Chat.';

function follow(event: LocalChatStreamEvent): void {
  const { turn } = useConversation.getState();
  if (!turn || event.requestId !== turn.requestId) return;
  switch (event.type) {
    case 'started': {
      const threadId = event.thread.id;
      useConversation.setState({ turn: { ...turn, threadId, question: event.userMessage } });
      if (turn.isFirst) moveChat(null, threadId);
      break;
    }
    case 'delta':
      useConversation.setState({ turn: { ...turn, answer: turn.answer + event.delta } });
      return;
    case 'done': {
      const said = [turn.question, event.assistantMessage];
      page?.queryClient.setQueryData<LocalChatMessage[]>(
        messagesKey(turn.threadId),
        (earlier) => earlier && [...earlier.filter(({ id }) => id !== turn.question.id), ...said],
      );
      useConversation.setState({ turn: null, isSending: false });
      page?.queryClient.invalidateQueries({ queryKey: messagesKey(turn.threadId) });
      break;
    }
    case 'error':
      takeBack(event.requestId, event.error);
  }
  page?.queryClient.invalidateQueries({ queryKey: LOCAL_CHAT_THREADS_KEY });
}

/** As if it had never been sent: the main process has done the same with what it had stored. */
function takeBack(requestId: string, error: string): void {
  const { turn, input } = useConversation.getState();
  if (turn?.requestId !== requestId) return;
  useConversation.setState({
    turn: null,
    isSending: false,
    input: input.trim() ? input : turn.prompt,
    error,
  });
  if (turn.isFirst && turn.threadId) moveChat(turn.threadId, null);
  page?.queryClient.invalidateQueries({ queryKey: messagesKey(turn.threadId) });
  page?.queryClient.invalidateQueries(statusQuery);
}

function moveChat(from: string | null, to: string | null): void {
  const { chosen } = useConversation.getState();
  if (chosen?.threadId === from) {
    useConversation.setState({ chosen: { ...chosen, threadId: to } });
  }
  page?.moveChat(from, to);
}

export type ShownMessage = LocalChatMessage & { isPending?: boolean };

/** Those of the chat, and at their end the question that is being answered in it. */
export function shownMessages(
  stored: readonly LocalChatMessage[],
  turn: Turn | null,
  threadId: string | null,
): ShownMessage[] {
  if (!turn || turn.threadId !== threadId) return [...stored];
  const { question, requestId, answer } = turn;
  return [
    ...stored.filter(({ id }) => id !== question.id),
    question,
    {
      ...question,
      id: `pending-assistant-${requestId}`,
      role: 'assistant',
      content: answer,
      isPending: true,
    },
  ];
}
