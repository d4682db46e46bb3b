/** One question to a model on this machine, answered from the local figures where they hold the answer. */

import type { ConnectorStatus } from '#bridge/connector.ts';
import type {
  LocalChatMessage,
  LocalChatQuestion,
  LocalChatStreamEvent,
} from '#bridge/local-chat.ts';
import { errorMessage } from '#common/error-message.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { clipText, cutText, storableText } from '#common/short-text.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { optional } from '#server/optional.ts';
import { buildLocalSystemPrompt, type ReadFigureParts, readFigureParts } from './context.ts';
import { isOfAllApps } from './intents.ts';
import type { ReadKeywords } from './keywords.ts';
import { callOllamaChatStream, withoutReasoning } from './ollama.ts';
import { type AnswerFromFigures, periodsAskedFor, routeLocalTools } from './routing.ts';

const MAX_PROMPT = 24_000;
const MAX_HISTORY_MESSAGES = 12;
const TITLE_LENGTH = 60;

type ChatOptions = {
  database: DesktopDatabase;
  connectorStatus: () => ConnectorStatus;
  emit: (event: LocalChatStreamEvent) => void;
  answer?: AnswerFromFigures;
  readFigures?: ReadFigureParts;
  readKeywords?: ReadKeywords;
};

export async function streamLocalChatMessage(
  question: LocalChatQuestion,
  { emit, ...services }: ChatOptions,
): Promise<void> {
  const { requestId } = question;
  try {
    await runLocalChatMessage(question, { ...services, emit });
  } catch (error) {
    emit({ requestId, type: 'error', error: errorMessage(error) });
    throw error;
  }
}

async function runLocalChatMessage(
  question: LocalChatQuestion,
  {
    database,
    connectorStatus,
    emit,
    answer: answerOf,
    readFigures = readFigureParts,
    readKeywords: keywordsOf = async () => [],
  }: ChatOptions,
): Promise<void> {
  const { requestId, includeLocalContext, appContext } = question;
  const model = question.model.trim();
  const prompt = cutText(storableText(question.prompt).trim(), MAX_PROMPT);
  if (!model) throw new Error('Select an Ollama model first.');
  if (!prompt) throw new Error('Message is required.');
  const app = isOfAllApps(normalizeIntentText(prompt)) ? null : appContext;

  const stored = question.threadId ? database.getLocalChatThread(question.threadId) : null;
  const earlier = stored ? database.listLocalChatMessages(stored.id) : [];
  const thread = stored
    ? (database.touchLocalChatThread(stored.id, { model, appContext }) ?? stored)
    : database.createLocalChatThread({
        title: clipText(prompt, TITLE_LENGTH),
        model,
        appContext,
      });
  const add = (role: LocalChatMessage['role'], content: string) =>
    database.addLocalChatMessage({ threadId: thread.id, role, content, model });
  const userMessage = add('user', prompt);
  emit({ requestId, type: 'started', thread, userMessage });

  const readKeywords: ReadKeywords = (of) =>
    optional('the keywords that the owner follows', [], keywordsOf(of));
  const tell = (delta: string) => emit({ requestId, type: 'delta', delta });
  try {
    const ready =
      simpleGreetingReply(prompt) ??
      (await routeLocalTools(prompt, app, earlier, { answer: answerOf, readKeywords }));
    if (ready) tell(ready);
    const answer = ready ?? (await askModel());
    if (!database.getLocalChatThread(thread.id)) throw new Error('This chat was deleted.');
    const assistantMessage = add('assistant', answer);
    const last = database.getLocalChatThread(thread.id) ?? thread;
    emit({ requestId, type: 'done', thread: last, assistantMessage });
  } catch (error) {
    if (stored) database.deleteLocalChatMessage(userMessage.id);
    else database.deleteLocalChatThread(thread.id);
    throw error;
  }

  async function askModel(): Promise<string> {
    const periods = periodsAskedFor(prompt, earlier);
    const context = includeLocalContext
      ? { database, connector: connectorStatus(), app, prompt, periods, readFigures, readKeywords }
      : null;
    const said = earlier
      .slice(-MAX_HISTORY_MESSAGES)
      .map(({ role, content }) => ({ role, content: withoutReasoning(content) }));
    return callOllamaChatStream(
      model,
      [
        { role: 'system', content: await buildLocalSystemPrompt(context, earlier) },
        ...said,
        { role: 'user', content: prompt },
      ],
      tell,
    );
  }
}

const GREETINGS: readonly (readonly [greetings: string, reply: string])[] = [
  ['merhaba|selam|sa|slm|gunaydin|iyi aksamlar|iyi geceler', 'Merhaba. Nasıl yardımcı olayım?'],
  ['hi|hello|hey|yo', 'Hello. How can I help?'],
];

function simpleGreetingReply(prompt: string): string | null {
  const text = normalizeIntentText(prompt);
  return GREETINGS.find(([greetings]) => greetings.split('|').includes(text))?.[1] ?? null;
}
