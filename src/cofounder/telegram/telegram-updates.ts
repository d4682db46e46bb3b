/** What the bot does with each piece of news: messages, commands and presses of its buttons. */

import type { ExternalAction } from '#common/action-schemas.ts';
import type { ActionStatus } from '#common/action-types.ts';
import { unlessRefused } from '#common/database.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { asShownTo, loadOpenProposals } from '../chat/ask-tools-proposals.ts';
import { approvePendingAction, rejectPendingAction } from '../chat/chat-commands.ts';
import { applyPatch, getPatch, rejectPatch } from '../knowledge/patches.ts';
import {
  callBot,
  parseTelegramCallbackData,
  sendMessage,
  serviceBot,
  type TelegramBot,
  type TelegramPress,
} from '../messaging/telegram-bot.ts';
import { ownerForChat, type TelegramChat } from '../messaging/telegram-chats.ts';
import { answerCommand } from './telegram-commands.ts';
import { handleConversation, sendAnswer } from './telegram-conversation.ts';

type TelegramMessage = {
  message_id: number;
  /** In seconds, as is the date of an edit. */
  date: number;
  edit_date?: number;
  chat: TelegramChat;
  from?: { is_bot?: boolean };
  text?: string;
};

export type TelegramUpdate = {
  update_id: number;
  message?: TelegramMessage;
  edited_message?: TelegramMessage;
  callback_query?: { id: string; data?: string; message?: TelegramMessage };
};

const MAX_REMEMBERED_UPDATES = 1000;

/** The owner says yes to what the agent offered in that reply. */
const GO_AHEAD_TEXT = 'Yes, do it.';

const log = createLogger('telegram');

const seenUpdates = new Set<string>();

/** False for one that came before: Telegram repeats what it believes undelivered. */
function rememberUpdate({ token }: TelegramBot, { update_id }: TelegramUpdate): boolean {
  const key = `${token} ${update_id}`;
  if (seenUpdates.has(key)) return false;
  seenUpdates.add(key);
  const [oldest = ''] = seenUpdates;
  if (seenUpdates.size > MAX_REMEMBERED_UPDATES) seenUpdates.delete(oldest);
  return true;
}

/** Never fails: whoever brings the news can't do anything about it. */
export async function processTelegramUpdate(
  update: TelegramUpdate,
  bot: TelegramBot | null = serviceBot(),
): Promise<void> {
  if (!bot || !rememberUpdate(bot, update)) return;
  try {
    const message = update.message ?? update.edited_message;
    if (update.callback_query) await handleCallbackQuery(bot, update.callback_query);
    else if (message) await handleMessage(bot, message);
  } catch (error) {
    log.error('an update failed', error);
  }
}

async function handleMessage(bot: TelegramBot, message: TelegramMessage): Promise<void> {
  const { chat, message_id: messageId, from } = message;
  const text = message.text?.trim();
  if (!text || from?.is_bot) return;
  if (chat.type !== 'private') {
    if (!text.startsWith('/start')) return;
    const notice =
      "I only work in a private chat. Open my profile and press Start, or use the 'Connect Telegram' link from your Orvanta dashboard to pair one-to-one.";
    await sendMessage(chat.id, notice, { bot });
    return;
  }
  const say = (notice: string) => sendMessage(chat.id, notice, { bot });
  const reply = await answerCommand(text, chat, say);
  if (reply) {
    const parseMode = reply.isRich ? 'rich' : 'none';
    await sendMessage(chat.id, reply.text, { bot, parseMode, replyToMessageId: messageId });
  } else {
    const sentAt = 1000 * (message.date + 1);
    await handleConversation(bot, { chatId: String(chat.id), messageId, text, sentAt });
  }
}

/** What was pressed and isn't done yet: many a thumb taps twice. */
const underWay = new Set<string>();

async function handleCallbackQuery(
  bot: TelegramBot,
  { id, data = '', message }: NonNullable<TelegramUpdate['callback_query']>,
): Promise<void> {
  const acknowledge = (text?: string) =>
    callBot(bot, 'answerCallbackQuery', { callback_query_id: id, ...(text && { text }) });
  if (message?.chat.type !== 'private') {
    await acknowledge();
    return;
  }
  const pressed = parseTelegramCallbackData(bot, data, String(message.chat.id));
  if (!pressed) {
    await acknowledge('This button is no longer valid.');
    return;
  }
  const { actionId } = pressed;
  if (underWay.has(actionId)) {
    await acknowledge('On it…');
    return;
  }
  underWay.add(actionId);
  try {
    await handlePress(bot, pressed, message, acknowledge);
  } finally {
    underWay.delete(actionId);
  }
}

async function handlePress(
  bot: TelegramBot,
  { verb, actionId }: TelegramPress,
  { message_id: messageId, chat }: TelegramMessage,
  acknowledge: (text: string) => Promise<unknown>,
): Promise<void> {
  const chatId = String(chat.id);
  const removeButtons = () =>
    callBot(bot, 'editMessageReplyMarkup', { chat_id: chat.id, message_id: messageId });
  if (verb === 'y') {
    await Promise.all([acknowledge('On it…'), removeButtons()]);
    const yes = { text: GO_AHEAD_TEXT, sentAt: Date.now(), pressedTurnId: actionId };
    await handleConversation(bot, { chatId, messageId, ...yes });
    return;
  }
  const ownerEmail = await ownerForChat(chatId);
  if (!ownerEmail) {
    await acknowledge("This chat isn't paired anymore.");
    return;
  }
  const isSuggestion = verb === 'pa' || verb === 'pr';
  const find = isSuggestion ? findSuggestion : findAction;
  const isAccepted = verb === 'a' || verb === 'pa';
  const asked = await find(ownerEmail, actionId, isAccepted);
  if (!asked) {
    await acknowledge(isSuggestion ? 'Suggestion not found.' : 'Action not found.');
    return;
  }
  if (!asked.isOpen) {
    await Promise.all([acknowledge(`Already ${asked.status}.`), removeButtons()]);
    return;
  }
  await Promise.all([acknowledge(asked.notice), removeButtons()]);
  const answer = await asked.decide();
  // What would be replaced has changed: the owner sees that, and decides again.
  const ids = isSuggestion ? [] : [actionId];
  const open = await optional('what still waits', [], loadOpenProposals(ownerEmail, ids));
  const proposedActions = open.map(asShownTo(null));
  const result = { answer, proposedActions, threadId: null, offersAction: false };
  await sendAnswer(bot, chatId, result, { replyToMessageId: messageId });
}

type Asked = {
  status: string;
  isOpen: boolean;
  notice: string;
  /** Answers what came of it. */
  decide: () => Promise<string>;
};

async function findAction(
  ownerEmail: string,
  id: string,
  isApproval: boolean,
): Promise<Asked | null> {
  const reading = supabase
    .from('cofounder_actions')
    .select('id, app_id, action_type, payload, status, created_at, last_error')
    .eq('owner_email', ownerEmail)
    .eq('id', id)
    .overrideTypes<{ payload: ExternalAction; status: ActionStatus }>()
    .maybeSingle();
  const action = (await unlessRefused('no such value', reading))?.data;
  if (!action) return null;
  const { status, app_id: appId } = action;
  const decide = isApproval ? approvePendingAction : rejectPendingAction;
  return {
    status,
    isOpen: status === 'proposed' || status === 'approved',
    notice: isApproval ? 'Approving…' : 'Rejecting…',
    decide: () => decide({ ownerEmail, appId: appId ?? '' }, action),
  };
}

async function findSuggestion(
  ownerEmail: string,
  id: string,
  isApplied: boolean,
): Promise<Asked | null> {
  const patch = await getPatch(ownerEmail, id);
  if (!patch) return null;
  return {
    status: patch.status,
    isOpen: patch.status === 'pending' || patch.status === 'stale',
    notice: isApplied ? 'Applying…' : 'Dismissing…',
    decide: () => (isApplied ? applySuggestion(ownerEmail, id) : dismiss(ownerEmail, id)),
  };
}

async function applySuggestion(ownerEmail: string, id: string): Promise<string> {
  const outcome = await applyPatch(ownerEmail, id);
  if (outcome.status === 'applied') {
    return "✅ Applied. I'll use the updated version from the next brief on.";
  }
  return outcome.status === 'stale'
    ? "You edited this since I suggested it, so I didn't overwrite it. Compare the two in Orvanta Desktop."
    : `⚠️ Couldn't apply: ${outcome.reason}.`;
}

async function dismiss(ownerEmail: string, id: string): Promise<string> {
  return (await rejectPatch(ownerEmail, id))
    ? "Dismissed. I'll keep using what you have written."
    : "⚠️ Couldn't dismiss that. Try again in Orvanta Desktop.";
}
