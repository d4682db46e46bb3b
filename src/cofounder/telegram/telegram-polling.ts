/**
 * Asks Telegram for the news of the owner's own bot: a machine without a public address can't be called.
 * The bot may be connected, changed and removed while this goes on.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { asArray } from '#common/loose-values.ts';
import { MINUTE_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { persistIntegrationLastError } from '../actions/executor-interface.ts';
import { decisionIn } from '../chat/chat-intents.ts';
import {
  ALLOWED_UPDATES,
  type BotReply,
  callBot,
  ownBotOf,
  sendMessage,
  type TelegramBot,
} from '../messaging/telegram-bot.ts';
import type { TelegramUpdate } from './telegram-updates.ts';

const POLL_SECONDS = 50;
const ANSWER_MS = (POLL_SECONDS + 15) * 1000;

/** How soon a bot that was connected meanwhile is noticed. */
const NO_BOT_MS = 5000;

/** Nobody waits for an answer to an older one. */
const MAX_AGE_MS = 10 * MINUTE_MS;

const log = createLogger('telegram');

/** Answers how to end it. */
export function startTelegramPolling(ownerEmail: string): () => Promise<void> {
  const stopping = new AbortController();
  const polling = poll(ownerEmail, stopping.signal);
  return async () => {
    stopping.abort();
    await polling;
  };
}

async function poll(ownerEmail: string, signal: AbortSignal): Promise<void> {
  let known: TelegramBot | null = null;
  let offset = 0;
  let listeningSince = Date.now();
  let messages = Promise.resolve();
  const pause = (ms: number) => wait(ms, undefined, { signal }).catch(() => undefined);
  while (!signal.aborted) {
    try {
      const bot = await ownBotOf(ownerEmail);
      if (!bot) {
        known = null;
        await pause(NO_BOT_MS);
        continue;
      }
      if (bot.token !== known?.token) {
        offset = 0;
        // As long as Telegram has an address to call, it answers nobody who asks.
        const deleted = await callBot(bot, 'deleteWebhook');
        if (!deleted.ok) {
          await pause(await afterRefusal(ownerEmail, deleted));
          continue;
        }
        known = bot;
      }
      const askedAt = Date.now();
      const reply = await callBot(
        bot,
        'getUpdates',
        { offset, timeout: POLL_SECONDS, allowed_updates: ALLOWED_UPDATES },
        { isRead: true, timeoutMs: ANSWER_MS, signal },
      );
      if (signal.aborted) break;
      // Nothing takes so long but a machine that slept.
      if (Date.now() - askedAt > ANSWER_MS + MINUTE_MS) listeningSince = Date.now();
      if (!reply.ok) {
        await pause(await afterRefusal(ownerEmail, reply));
        continue;
      }
      const updates = asArray(reply.result) as TelegramUpdate[];
      const last = updates.at(-1);
      if (!last) continue;
      offset = last.update_id + 1;
      // Confirmed first: what a crash cuts off isn't done a second time.
      await callBot(bot, 'getUpdates', { offset, timeout: 0, limit: 1 }, { isRead: true });
      for (const update of updates) {
        if (update.callback_query) void handle(update, bot);
        else messages = messages.then(() => handleInTurn(update, bot, listeningSince));
      }
    } catch (error) {
      log.error('asking for news failed', error);
      await pause(MINUTE_MS);
    }
  }
}

/** Needs all that chats need, which loads with the first message. */
async function handle(update: TelegramUpdate, bot: TelegramBot): Promise<void> {
  const { processTelegramUpdate } = await import('./telegram-updates.ts');
  return processTelegramUpdate(update, bot);
}

async function handleInTurn(
  update: TelegramUpdate,
  bot: TelegramBot,
  listeningSince: number,
): Promise<void> {
  const message = update.message ?? update.edited_message;
  const sentAt = 1000 * (message?.edit_date ?? message?.date ?? 0);
  // A "yes" to what the owner saw then might now approve something newer.
  const awakeSince = decisionIn(message?.text ?? '') ? listeningSince : 0;
  const oldest = Math.max(awakeSince, Date.now() - MAX_AGE_MS);
  if (!message || sentAt >= oldest) return handle(update, bot);
  await sendMessage(message.chat.id, 'I was switched off when you wrote. Please ask again.', {
    bot,
    replyToMessageId: message.message_id,
  });
}

/** How long to leave Telegram alone. */
async function afterRefusal(
  ownerEmail: string,
  { error_code, description }: BotReply,
): Promise<number> {
  log.warn(`no news: ${description}`);
  if (error_code === 401 || error_code === 404) {
    const revoked = 'Telegram does not know the bot any more. Paste its current token.';
    await persistIntegrationLastError(ownerEmail, 'telegram', revoked);
    return MINUTE_MS;
  }
  // Another machine asks for the same bot, or Telegram is in trouble.
  return error_code === 409 ? MINUTE_MS : NO_BOT_MS;
}
