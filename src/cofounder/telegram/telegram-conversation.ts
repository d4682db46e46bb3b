/** Questions to the co-founder in a paired chat. */

import { proposedTextLines } from '#common/action-types.ts';
import type { AskResult } from '#common/api/ask.ts';
import { errorMessage } from '#common/error-message.ts';
import { clipText } from '#common/short-text.ts';
import { MINUTE_MS } from '#common/times.ts';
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
import { lastTold, ownerForChat } from '../messaging/telegram-chats.ts';
import { escapeTelegramHtml, markdownToTelegramHtml } from '../messaging/telegram-text.ts';
import { pickCurrentApp } from './telegram-apps.ts';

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
  /** The latest that it may have been, in milliseconds: Telegram tells whole seconds. */
  sentAt: number;
  /** The turn whose button was pressed. */
  pressedTurnId?: string;
};

/** A later "yes" answers something else. */
const CONVERSATION_MS = 30 * MINUTE_MS;

/** The turn of the conversation that goes on, and whether it was the last thing there by then. */
async function ongoingTurn(ownerEmail: string, sentAt: number) {
  const { data } = await supabase
    .from('cofounder_ask_threads')
    .select('id, app_id, created_at')
    .eq('owner_email', ownerEmail)
    .eq('source_channel', 'telegram')
    .gte('created_at', new Date(Date.now() - CONVERSATION_MS).toISOString())
    .order('created_at', { ascending: false })
    .limit(1);
  const [turn] = data;
  if (!turn) return null;
  const answeredAt = Date.parse(turn.created_at);
  const toldAt = Date.parse((await lastTold(ownerEmail)) ?? '') || 0;
  return { ...turn, isLast: toldAt < answeredAt && answeredAt < sentAt };
}

export async function handleConversation(
  bot: TelegramBot,
  { chatId, messageId, text: question, sentAt, pressedTurnId }: Question,
): Promise<void> {
  const reply = (text: string, options: MessageOptions = {}) =>
    sendMessage(chatId, text, { bot, replyToMessageId: messageId, ...options });
  const ownerEmail = await ownerForChat(chatId);
  if (!ownerEmail) {
    await reply("This chat isn't paired with any account. Send /start to learn how to connect.");
    return;
  }
  // Newer turns may have offered something else meanwhile.
  const pressed = pressedTurnId
    ? await loadAskHistoryUntil(ownerEmail, pressedTurnId, HISTORY_TURNS)
    : null;
  const [ongoing, current, history] = await Promise.all([
    ongoingTurn(ownerEmail, sentAt),
    pickCurrentApp(ownerEmail),
    pressed?.history ?? loadRecentAskHistory(ownerEmail, 'telegram', HISTORY_TURNS),
  ]);
  const seenTurnId = pressedTurnId ?? (ongoing?.isLast ? ongoing.id : null);
  const usual = pressed?.appId ?? ongoing?.app_id ?? current;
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
  const turn = { ownerEmail, appId, question, seenTurnId, ...SOURCE };
  try {
    const result = await askCofounder({
      ...turn,
      appName: appName ?? undefined,
      reportId: reportId ?? undefined,
      portfolioApps: apps,
      conversationHistory: history,
    });
    await sendAnswer(bot, chatId, result, { replyToMessageId: messageId, isTurn: true });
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
