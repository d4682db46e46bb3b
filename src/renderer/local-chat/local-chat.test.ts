import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, test, vi } from 'vitest';
import type { LocalChatMessage, LocalChatStreamEvent, LocalLlmStatus } from '#bridge/local-chat.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { appContextFor, mentionAt, withMentionTrigger, withoutMention } from './attachments.ts';
import { messagesKey } from './chats.ts';
import { bindLocalChat, sendMessage, shownMessages, useConversation } from './conversation.ts';
import { splitReasoningContent } from './reasoning-text.ts';

test.each([
  ['Hello', null, 'Hello'],
  ['<think>Hm', 'Hm', ''],
  ['A <think> b </think> c', 'b', 'A\n\nc'],
  ['A<think></think>b', null, 'A\n\nb'],
  ['<think>a</think><think>b</think>', 'a', '<think>b</think>'],
])('%s', (content, reasoning, answer) => {
  expect(splitReasoningContent(content)).toEqual({ reasoning, answer });
});

test('an "@" that begins a word asks for local data', () => {
  expect(mentionAt('How is @tide', 12)).toEqual({ start: 7, end: 12, query: 'tide' });
  expect(mentionAt('@', 1)?.query).toBe('');
  expect([mentionAt('a@b', 3), mentionAt('@a b', 4)]).toEqual([null, null]);
  const mention = mentionAt('How is @ti doing', 10);
  expect(mention && withoutMention('How is @ti doing', mention)).toEqual({
    text: 'How is doing',
    caret: 7,
  });
  expect(withMentionTrigger('How', 3, 3)).toEqual({ text: 'How @', caret: 5 });
  expect(withMentionTrigger('How is', 4, 6)).toEqual({ text: 'How @', caret: 5 });
  expect(withMentionTrigger('@a', 2, 2)).toBe(null);
});

test.each([
  [
    { platform: 'Android', store_app_id: 'com.a' },
    { platform: 'google', packageName: 'com.a' },
  ],
  [
    { platform: 'ios', store_app_id: 'com.a' },
    { platform: 'google', appStoreId: null },
  ],
  [
    { platform: 'ios', store_app_id: '' },
    { platform: 'apple', appStoreId: '7' },
  ],
])('the app %o', (app, context) => {
  expect(appContextFor({ id: 'r', app_id: 7, ...app } as UserApp)).toMatchObject(context);
});

// Turns

const moveChat = vi.fn();
const queryClient = new QueryClient();
let tell: (event: LocalChatStreamEvent) => void;
let status: LocalLlmStatus;
let sent: { requestId: string }[] = [];
let reply: PromiseWithResolvers<void>;

const message = (id: string, role: 'user' | 'assistant', content: string): LocalChatMessage => ({
  id,
  threadId: 't',
  role,
  content,
  model: 'm',
  createdAt: '',
});
const thread = { id: 't', title: '', model: 'm', appContext: null, createdAt: '', updatedAt: '' };

beforeEach(() => {
  sent = [];
  reply = Promise.withResolvers();
  status = {
    installed: true,
    running: true,
    executablePath: null,
    models: [{ name: 'm', size: null }],
  };
  vi.stubGlobal('window', {
    orvantaDesktop: {
      onLocalChatStream: (listener: typeof tell) => {
        tell = listener;
      },
      localLlmStatus: async () => status,
      localChatSendStream: (question: { requestId: string }) => {
        sent.push(question);
        return reply.promise;
      },
    },
  });
  queryClient.clear();
  moveChat.mockClear();
  bindLocalChat({ queryClient, moveChat });
  useConversation.setState({ input: ' Why? ', turn: null, error: null, isSending: false });
  return () => vi.unstubAllGlobals();
});

const ask = async (threadId: string | null = null) => {
  void sendMessage({ threadId, model: 'm', attachment: null });
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  return sent[0]?.requestId ?? '';
};
const texts = (threadId: string | null) => {
  const stored = queryClient.getQueryData<LocalChatMessage[]>(messagesKey(threadId)) ?? [];
  return shownMessages(stored, useConversation.getState().turn, threadId).map((one) => one.content);
};

test('an answer grows where its chat is shown, and stays there', async () => {
  const requestId = await ask();
  expect([texts(null), texts('t')]).toEqual([['Why?', ''], []]);
  const userMessage = message('q', 'user', 'Why?');
  tell({ requestId, type: 'started', thread, userMessage });
  expect(moveChat).toHaveBeenCalledWith(null, 't');
  // The page loads the chat meanwhile.
  queryClient.setQueryData(messagesKey('t'), [userMessage]);
  tell({ requestId: 'other', type: 'delta', delta: 'x' });
  for (const delta of ['Be', 'cause']) tell({ requestId, type: 'delta', delta });
  expect([texts(null), texts('t')]).toEqual([[], ['Why?', 'Because']]);
  tell({
    requestId,
    type: 'done',
    thread,
    assistantMessage: message('a', 'assistant', 'Because.'),
  });
  reply.resolve();
  expect(texts('t')).toEqual(['Why?', 'Because.']);
  expect(useConversation.getState()).toMatchObject({ input: '', isSending: false, error: null });
});

test('a failed answer leaves the question in the box, unless something else stands there', async () => {
  const requestId = await ask();
  tell({ requestId, type: 'started', thread, userMessage: message('q', 'user', 'Why?') });
  tell({ requestId, type: 'error', error: 'Out of memory' });
  reply.reject(new Error('Out of memory'));
  expect(moveChat).toHaveBeenLastCalledWith('t', null);
  expect(useConversation.getState()).toMatchObject({ input: 'Why?', error: 'Out of memory' });

  sent = [];
  reply = Promise.withResolvers();
  await ask('t');
  useConversation.setState({ input: 'Next' });
  moveChat.mockClear();
  reply.reject(new Error('Gone'));
  await vi.waitFor(() => expect(useConversation.getState().error).toBe('Gone'));
  expect(useConversation.getState()).toMatchObject({ input: 'Next', turn: null });
  expect(moveChat).not.toHaveBeenCalled();
});

test.each([
  [{ installed: false, running: false }, 'Ollama is not installed.'],
  [{ running: false }, 'Ollama is not running.'],
  [{ models: [] }, 'Selected model "m" is not available'],
])('with %o nothing is sent', async (change, sentence) => {
  status = { ...status, ...change };
  await sendMessage({ threadId: null, model: 'm', attachment: null });
  expect(sent).toEqual([]);
  expect(useConversation.getState().error).toContain(sentence);
  expect(useConversation.getState()).toMatchObject({ input: ' Why? ', isSending: false });
});
