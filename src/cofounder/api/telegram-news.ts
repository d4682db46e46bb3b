/** Whoever knows the secret that the bot's webhook was registered with is Telegram. */

import type { telegramNewsRoutes } from '#common/api/telegram-news.ts';
import { isSameText } from '#node/same-text.ts';
import type { Handler } from '#server/api/area.ts';
import { config } from '#server/config/config.ts';
import { error, ok } from '#server/http.ts';
import { processTelegramUpdate, type TelegramUpdate } from '../telegram/telegram-updates.ts';

export const receiveTelegramUpdate: Handler<typeof telegramNewsRoutes.receiveTelegramUpdate> = (
  c,
) => {
  const { webhookSecret } = config.telegram;
  const given = c.req.header('X-Telegram-Bot-Api-Secret-Token') ?? '';
  if (!webhookSecret || !isSameText(given, webhookSecret)) {
    return error(c, 'INVALID_SIGNATURE', 'The secret of the webhook is wrong.', 401);
  }
  // An answer takes a while, and Telegram repeats what isn't confirmed soon.
  void processTelegramUpdate(c.get('body') as TelegramUpdate);
  return ok(c, { received: true });
};
