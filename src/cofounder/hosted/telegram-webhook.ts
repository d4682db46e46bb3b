/** Where Telegram brings the news of the hosted service's bot. A machine without a public address asks for them. */

import { asRecord } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { config } from '#server/config/config.ts';
import { ALLOWED_UPDATES, callBot, serviceBot } from '../messaging/telegram-bot.ts';

type WebhookHealth = {
  ok: boolean;
  expectedUrl: string;
  url: string | null;
  pendingUpdateCount: number;
  lastErrorDate: string | null;
  lastErrorMessage: string | null;
  repaired: boolean;
  reason: string | null;
};

const log = createLogger('telegram');

/** To be asked now and then: without it the bot hears nothing. */
export const keepWebhook = (): Promise<WebhookHealth> =>
  checkAndRepairWebhook(
    `${config.oauth.baseUrl.replace(/\/$/, '')}/v1/cofounder/webhooks/telegram`,
  );

async function setWebhook(
  url: string,
  { dropPendingUpdates = true } = {},
): Promise<{ ok: boolean; error?: string }> {
  const { ok, description } = await callBot(serviceBot(), 'setWebhook', {
    url,
    secret_token: config.telegram.webhookSecret,
    allowed_updates: ALLOWED_UPDATES,
    drop_pending_updates: dropPendingUpdates,
  });
  return ok ? { ok } : { ok, error: description ?? 'setWebhook failed' };
}

async function checkAndRepairWebhook(expectedUrl: string): Promise<WebhookHealth> {
  const unknown: WebhookHealth = {
    ok: false,
    expectedUrl,
    url: null,
    pendingUpdateCount: 0,
    lastErrorDate: null,
    lastErrorMessage: null,
    repaired: false,
    reason: null,
  };
  const { botToken, webhookSecret } = config.telegram;
  if (!botToken) return { ...unknown, reason: 'TELEGRAM_BOT_TOKEN not configured' };
  if (!webhookSecret) return { ...unknown, reason: 'TELEGRAM_WEBHOOK_SECRET not configured' };
  const reply = await callBot(serviceBot(), 'getWebhookInfo', {}, { isRead: true });
  const info = asRecord(reply.result);
  if (!reply.ok || !info) {
    return { ...unknown, reason: `getWebhookInfo failed: ${reply.description}` };
  }
  const { url, pending_update_count, last_error_date, last_error_message } = info;
  const health: WebhookHealth = {
    ...unknown,
    ok: true,
    url: String(url ?? ''),
    pendingUpdateCount: Number(pending_update_count ?? 0),
    lastErrorDate: last_error_date ? new Date(Number(last_error_date) * 1000).toISOString() : null,
    lastErrorMessage: last_error_message ? String(last_error_message) : null,
  };
  if (url === expectedUrl) return health;
  log.warn('telegram webhook points elsewhere — re-registering');
  const registered = await setWebhook(expectedUrl, { dropPendingUpdates: false });
  return registered.ok
    ? { ...health, url: expectedUrl, repaired: true }
    : { ...health, ok: false, reason: `setWebhook failed: ${registered.error}` };
}
