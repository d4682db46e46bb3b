/**
 * The bot through which the co-founder writes to owners: one for everybody at the hosted service, one of
 * the owner's own on their machine. Its refusals are answers, never raised.
 */

import { createHmac } from 'node:crypto';
import { errorMessage } from '#common/error-message.ts';
import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { type Patience, requestJson, usualPatience } from '#node/request.ts';
import { isSameText } from '#node/same-text.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { decryptCredentials } from '#server/integration-credentials.ts';
import { optional } from '#server/optional.ts';
import { noteTold } from './telegram-chats.ts';
import { markdownToTelegramHtml, splitForTelegram, telegramHtmlToPlain } from './telegram-text.ts';

export type TelegramBot = { token: string; username: string };

export type BotReply = {
  ok: boolean;
  result?: unknown;
  description?: string;
  /** That of HTTP; undefined when no answer came. */
  error_code?: number;
};

const log = createLogger('telegram');

const INTEGRATION_COLUMNS = 'encrypted_credentials, config';

/** Null when there is none to write through. */
export async function botOf(ownerEmail: string): Promise<TelegramBot | null> {
  return serviceBot() ?? ownBotOf(ownerEmail);
}

/** The bot that the owner connected. */
export async function ownBotOf(ownerEmail: string): Promise<TelegramBot | null> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select(INTEGRATION_COLUMNS)
    .eq('provider', 'telegram')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data && ownBot(data);
}

async function botOfChat(chatId: string): Promise<TelegramBot | null> {
  const shared = serviceBot();
  if (shared) return shared;
  const { data } = await supabase
    .from('cofounder_integrations')
    .select(INTEGRATION_COLUMNS)
    .eq('provider', 'telegram')
    .eq('oauth_external_id', chatId)
    .order('updated_at', { ascending: false })
    .limit(1);
  return data[0] ? ownBot(data[0]) : null;
}

/** Null where it isn't configured, as on an owner's machine. */
export function serviceBot(): TelegramBot | null {
  const { botToken, botUsername } = config.telegram;
  return botToken ? { token: botToken, username: botUsername } : null;
}

function ownBot(row: { encrypted_credentials: unknown; config: unknown }): TelegramBot | null {
  const { botToken } = decryptCredentials(row.encrypted_credentials);
  const { botUsername } = fieldsOf(row.config);
  return typeof botToken === 'string' && botToken
    ? { token: botToken, username: String(botUsername ?? '') }
    : null;
}

/** Telegram says in the answer how long to wait. */
const patience: Patience = (failure, attempt) => {
  const seconds = Number(fieldsOf(failure.body?.parameters).retry_after);
  const retryAfterMs = failure.retryAfterMs ?? (seconds ? seconds * 1000 : null);
  return usualPatience({ ...failure, retryAfterMs }, attempt);
};

type CallOptions = { isRead?: boolean; timeoutMs?: number; signal?: AbortSignal };

export async function callBot(
  bot: TelegramBot | null,
  method: string,
  body: LooseRecord = {},
  options: CallOptions = {},
): Promise<BotReply> {
  if (!bot) return { ok: false, description: 'TELEGRAM_BOT_TOKEN not configured' };
  let refusal: BotReply | undefined;
  try {
    return await requestJson<BotReply>('telegram', `/bot${bot.token}/${method}`, {
      method: 'POST',
      body,
      patience,
      toError: ({ body: answer, status, message }) => {
        const description = String(answer?.description || message);
        refusal = { ok: false, description, ...(status !== null && { error_code: status }) };
        return new Error(description);
      },
      ...options,
    });
  } catch (error) {
    return refusal ?? { ok: false, description: errorMessage(error) };
  }
}

/** Whether a token that the owner pasted is that of a bot, and of which. */
export async function probeTelegramBot(
  token: string,
): Promise<{ ok: true; bot: TelegramBot } | { ok: false; error: string }> {
  const bot = { token: token.trim(), username: '' };
  // Anything else would change the address.
  if (!/^\d+:[\w-]+$/.test(bot.token)) {
    return {
      ok: false,
      error: "This is no bot token. @BotFather's message has it, after “HTTP API”.",
    };
  }
  const { ok, result, description, error_code } = await callBot(bot, 'getMe', {}, { isRead: true });
  const { username } = fieldsOf(result);
  if (ok && typeof username === 'string') return { ok: true, bot: { ...bot, username } };
  const isWrong = error_code === 401 || error_code === 404;
  const wrong = 'Telegram does not know this token. Ask @BotFather for the current one.';
  return { ok: false, error: isWrong ? wrong : (description ?? 'Telegram gave no answer.') };
}

export type InlineButton = { text: string; callback_data: string };

export type MessageOptions = {
  /** "rich" is the agent's markdown; without any the text stands as it is. */
  parseMode?: 'rich' | 'HTML' | 'none';
  disablePreview?: boolean;
  replyToMessageId?: number;
  inlineKeyboard?: InlineButton[][];
  /** The answer of a stored turn, which a "yes" may be about. */
  isTurn?: boolean;
  /** That of the chat's owner when left out. */
  bot?: TelegramBot;
};

export type SentMessage = { ok: boolean; messageId?: number; error?: string };

export async function sendMessage(
  chatId: string | number,
  text: string,
  options: MessageOptions = {},
): Promise<SentMessage> {
  const { parseMode = 'none', disablePreview = true, replyToMessageId, inlineKeyboard } = options;
  const bot = options.bot ?? (await botOfChat(String(chatId)));
  const isHtml = parseMode !== 'none';
  const pieces = splitForTelegram(parseMode === 'rich' ? markdownToTelegramHtml(text) : text);
  if (!options.isTurn) {
    await optional('the note of a message', undefined, noteTold(String(chatId)));
  }
  let messageId: number | undefined;
  for (const [place, piece] of pieces.entries()) {
    const message = {
      chat_id: chatId,
      disable_web_page_preview: disablePreview,
      ...(place === 0 && replyToMessageId && { reply_to_message_id: replyToMessageId }),
      ...(place === pieces.length - 1 &&
        inlineKeyboard?.length && { reply_markup: { inline_keyboard: inlineKeyboard } }),
    };
    let reply = await callBot(bot, 'sendMessage', {
      ...message,
      text: piece,
      ...(isHtml && { parse_mode: 'HTML' }),
    });
    if (!reply.ok && isHtml && reply.error_code === 400) {
      log.warn(`parse_mode rejected, resending as plain text: ${reply.description}`);
      reply = await callBot(bot, 'sendMessage', { ...message, text: telegramHtmlToPlain(piece) });
    }
    if (!reply.ok) return { ok: false, error: reply.description ?? 'send failed' };
    messageId ??= Number(asRecord(reply.result)?.message_id);
  }
  return { ok: true, ...(messageId && { messageId }) };
}

/** Go ahead; approve or reject an action; apply or dismiss a suggestion. */
const VERBS = ['y', 'a', 'r', 'pa', 'pr'] as const;

type TelegramVerb = (typeof VERBS)[number];

/** With verb and id it stays within the 64 bytes that a button may carry. */
const SIG_LENGTH = 16;

/** The id is that of a turn, an action or a suggestion. */
export type TelegramPress = { verb: TelegramVerb; actionId: string };

type Signed = { verb: TelegramVerb; id: string; chatId: string | number };

/** A button is good for its own chat, verb and id. */
function signatureOf(bot: TelegramBot, { verb, id, chatId }: Signed): string {
  return createHmac('sha256', bot.token)
    .update(`${verb}:${id}:${chatId}`)
    .digest('base64url')
    .slice(0, SIG_LENGTH);
}

export function signTelegramCallback(bot: TelegramBot, signed: Signed): string {
  return `cf:${signed.verb}:${signed.id}:${signatureOf(bot, signed)}`;
}

export function parseTelegramCallbackData(
  bot: TelegramBot,
  data: string,
  chatId: string | number,
): TelegramPress | null {
  const [mark, name, id = '', signature = '', ...others] = data.split(':');
  const verb = VERBS.find((one) => one === name);
  if (mark !== 'cf' || !verb || others.length > 0) return null;
  return isSameText(signature, signatureOf(bot, { verb, id, chatId }))
    ? { verb, actionId: id }
    : null;
}

export const ALLOWED_UPDATES = ['message', 'edited_message', 'callback_query'];
