/** Questions to the co-founder in a paired chat. */

import { proposedTextLines } from '#common/action-types.ts';
import type { AskResult } from '#common/api/ask.ts';
import { errorMessage } from '#common/error-message.ts';
import { clipText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { resolveAppFromQuestion } from '../chat/app-context.ts';
import { askCofounder } from '../chat/ask/ask.ts';
import { recordAskFailure } from '../chat/ask/failures.ts';
import { loadAskHistoryUntil, loadRecentAskHistory } from '../chat/ask/threads.ts';
import {
  callBot,
  type InlineButton,
  type MessageOptions,
  type SentMessage,
  sendMessage,
  signTelegramCallback,
  type TelegramBot,
} from '../messaging/telegram-bot.ts';
import { ownerForChat } from '../messaging/telegram-chats.ts';
import { escapeTelegramHtml, markdownToTelegramHtml } from '../messaging/telegram-text.ts';
import { appOfConversation, pickCurrentApp } from './telegram-apps.ts';

const HISTORY_TURNS = 4;
const MAX_PROPOSAL_BUTTONS = 4;
/** Long ones fill several messages. */
const MAX_PROPOSED_CHARS = 4000;
const SOURCE = { sourceChannel: 'telegram' } as const;

const log = createLogger('telegram');

type Question = {
  chatId: string;
  messageId: number;
  text: string;
  /** The turn whose offer a button accepts. */
  offerId?: string;
};

export async function handleConversation(
  bot: TelegramBot,
  { chatId, messageId, text: question, offerId }: Question,
): Promise<void> {
  const reply = (text: string, options: MessageOptions = {}) =>
    sendMessage(chatId, text, { bot, replyToMessageId: messageId, ...options });
  const ownerEmail = await ownerForChat(chatId);
  if (!ownerEmail) {
    await reply("This chat isn't paired with any account. Send /start to learn how to connect.");
    return;
  }
  // Newer turns may have offered something else meanwhile.
  const offer = offerId ? await loadAskHistoryUntil(ownerEmail, offerId, HISTORY_TURNS) : null;
  const [ongoing, current, history] = await Promise.all([
    offer?.appId ?? appOfConversation(ownerEmail),
    pickCurrentApp(ownerEmail),
    offer?.history ?? loadRecentAskHistory(ownerEmail, 'telegram', HISTORY_TURNS),
  ]);
  const usual = ongoing ?? current;
  if (!usual) {
    await reply(
      "I don't have any briefing context yet for this account. Let your first daily briefing finish, then ask me anything.",
    );
    return;
  }
  // The answer waits for no sign that it is coming.
  void callBot(bot, 'sendChatAction', { chat_id: chatId, action: 'typing' });
  const { appId, appName, apps } = await resolveAppFromQuestion(ownerEmail, question, usual);
  const reportId = await newestReport(ownerEmail, appId);
  const turn = { ownerEmail, appId, question, offerId, ...SOURCE };
  try {
    const result = await askCofounder({
      ...turn,
      appName: appName ?? undefined,
      reportId: reportId ?? undefined,
      portfolioApps: apps,
      conversationHistory: history,
    });
    await sendAnswer(bot, chatId, result, { replyToMessageId: messageId });
  } catch (error) {
    log.error('ask failed', error);
    await recordAskFailure({ ownerEmail, appId, question, error, ...SOURCE });
    const reason = errorMessage(error).replace(/\.$/, '');
    await reply(`⚠️ Sorry, I couldn't answer that — ${reason}.`);
  }
}

/** With buttons for what it proposes. */
export function sendAnswer(
  bot: TelegramBot,
  chatId: string,
  result: AskResult,
  options: MessageOptions = {},
): Promise<SentMessage> {
  const texts = [markdownToTelegramHtml(result.answer), ...textsToApprove(result)];
  return sendMessage(chatId, texts.join('\n\n'), {
    bot,
    parseMode: 'HTML',
    inlineKeyboard: keyboardFor(bot, chatId, result),
    ...options,
  });
}

/** Literally, and above the buttons. */
function textsToApprove({ proposedActions }: AskResult): string[] {
  return proposedActions.slice(0, MAX_PROPOSAL_BUTTONS).flatMap(({ title, text }) => {
    const lines = proposedTextLines(text, MAX_PROPOSED_CHARS);
    return lines ? [`<b>${escapeTelegramHtml(title)}</b>\n${escapeTelegramHtml(lines)}`] : [];
  });
}

/** A row of buttons for each change that was queued, else one that accepts what was offered. */
function keyboardFor(
  bot: TelegramBot,
  chatId: string,
  { proposedActions, offersAction, threadId }: AskResult,
): InlineButton[][] {
  const button = (text: string, verb: 'a' | 'r' | 'y', id: string) => ({
    text,
    callback_data: signTelegramCallback(bot, { verb, id, chatId }),
  });
  if (proposedActions.length === 0) {
    return offersAction && threadId ? [[button('✅ Do it', 'y', threadId)]] : [];
  }
  return proposedActions.slice(0, MAX_PROPOSAL_BUTTONS).map(({ id, title }) => {
    const label = proposedActions.length === 1 ? 'Approve' : clipText(title, 28);
    return [button(`✅ ${label}`, 'a', id), button('Skip', 'r', id)];
  });
}

async function newestReport(ownerEmail: string, appId: string): Promise<string | null> {
  const { data } = await supabase
    .from('cofounder_reports')
    .select('id')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .order('created_at', { ascending: false })
    .limit(1);
  return data[0]?.id ?? null;
}
