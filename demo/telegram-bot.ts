/**
 * A bot and its owner's chat with it. The bot's program asks for the news by long polling, or has them
 * brought to its webhook; `say` and `press` do what a thumb does.
 */

import { randomInt } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { readTelegramHtml } from './telegram-text.ts';

export type Button = { text: string; callback_data: string };

export type TelegramMessage = {
  id: number;
  from: 'bot' | 'owner';
  /** As the phone shows it. */
  text: string;
  /** Null for plain text. */
  html: string | null;
  buttons: Button[][];
  replyTo: number | null;
};

export type TelegramBot = {
  token: string;
  username: string;
  name: string;
  chatId: number;
  messages: TelegramMessage[];
  /** What the phone showed for a moment after a button was pressed. */
  notices: string[];
  /** `sentAt` is in milliseconds; now when left out. */
  say: (text: string, sentAt?: number) => void;
  press: (messageId: number, data: string) => void;
  /** The owner blocks the bot. */
  block: () => void;
  /** As after the owner got a new token from @BotFather. */
  revoke: () => void;
  /** Answers what the method gives, and raises a `Refusal`. */
  call: (method: string, asked: LooseRecord) => unknown;
};

type Webhook = {
  url: string;
  secret: string;
  lastError?: { date: number; message: string };
};

export class Refusal extends Error {
  readonly status: number;
  constructor(status: number, description: string) {
    super(description);
    this.status = status;
  }
}

const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 60_000;
const MAX_TEXT = 4096;
const MAX_BUTTON_BYTES = 64;

export function createBot(
  { token, username, name }: Pick<TelegramBot, 'token' | 'username' | 'name'>,
  ownerName: string,
): TelegramBot {
  const bot = { id: Number(token.split(':')[0]), is_bot: true, first_name: name, username };
  const [first_name = '', last_name = ''] = ownerName.split(' ');
  const owner = { id: 512_044_871, is_bot: false, first_name, last_name, username: 'mayaholm' };
  const chat = { id: owner.id, type: 'private', first_name, last_name, username: owner.username };
  const messages: TelegramMessage[] = [];
  const notices: string[] = [];
  let updates: (LooseRecord & { update_id: number })[] = [];
  // Another start is another bot for whoever remembers them.
  let lastUpdateId = randomInt(1, 900_000_000);
  let webhook: Webhook | null = null;
  /** The request that waits for news; a second one ends it. */
  let waiting: AbortController | null = null;
  let wake: (() => void) | null = null;
  let isBlocked = false;
  let isRevoked = false;
  let isDelivering = false;

  const addUpdate = (content: LooseRecord) => {
    lastUpdateId += 1;
    updates.push({ update_id: lastUpdateId, ...content });
    wake?.();
    void deliver();
  };

  /** One after another: what isn't taken comes again before the next. */
  async function deliver(): Promise<void> {
    if (isDelivering) return;
    isDelivering = true;
    for (let waitMs = FIRST_RETRY_MS; webhook && updates[0]; ) {
      const [update] = updates;
      const problem = await bring(update, webhook);
      if (problem === null) {
        updates = updates.filter((one) => one !== update);
        waitMs = FIRST_RETRY_MS;
        continue;
      }
      webhook.lastError = { date: Math.floor(Date.now() / 1000), message: problem };
      await wait(waitMs, undefined, { ref: false });
      waitMs = Math.min(waitMs * 2, LONGEST_RETRY_MS);
    }
    isDelivering = false;
  }
  const addMessage = (message: Omit<TelegramMessage, 'id'>): TelegramMessage => {
    const added = { id: messages.length + 1, ...message };
    messages.push(added);
    return added;
  };
  const wireMessage = ({ id, from, text, buttons }: TelegramMessage, sentAt = Date.now()) => ({
    message_id: id,
    from: from === 'bot' ? bot : owner,
    chat,
    date: Math.floor(sentAt / 1000),
    text,
    ...(buttons.length > 0 && { reply_markup: { inline_keyboard: buttons } }),
  });
  const messageOf = (id: unknown, missing: string): TelegramMessage => {
    const message = messages.find((one) => one.id === Number(id));
    if (!message) throw new Refusal(400, `Bad Request: ${missing}`);
    return message;
  };
  const checkChat = (id: unknown) => {
    if (Number(id) !== chat.id) throw new Refusal(400, 'Bad Request: chat not found');
    if (isBlocked) throw new Refusal(403, 'Forbidden: bot was blocked by the user');
  };

  async function getUpdates({ offset, timeout, limit }: LooseRecord): Promise<LooseRecord[]> {
    if (webhook) {
      const inUse = "can't use getUpdates method while webhook is active";
      throw new Refusal(409, `Conflict: ${inUse}; use deleteWebhook to delete the webhook first`);
    }
    waiting?.abort();
    const own = new AbortController();
    waiting = own;
    updates = updates.filter(({ update_id }) => update_id >= Number(offset ?? 0));
    if (updates.length === 0 && Number(timeout ?? 0) > 0) {
      const news = new Promise<void>((resolve) => {
        wake = resolve;
        own.signal.addEventListener('abort', () => resolve());
      });
      await Promise.race([news, wait(Number(timeout) * 1000, undefined, { ref: false })]);
    }
    if (own.signal.aborted) {
      const only = 'make sure that only one bot instance is running';
      throw new Refusal(409, `Conflict: terminated by other getUpdates request; ${only}`);
    }
    waiting = null;
    return updates.slice(0, Math.min(Number(limit ?? 100), 100));
  }

  const methods: Readonly<Record<string, (asked: LooseRecord) => unknown>> = {
    getMe: () => ({ ...bot, can_join_groups: true, can_read_all_group_messages: false }),
    getUpdates,
    setWebhook: ({ url, secret_token, drop_pending_updates }) => {
      webhook = url ? { url: allowedUrl(url), secret: allowedSecret(secret_token) } : null;
      if (drop_pending_updates === true) updates = [];
      void deliver();
      return true;
    },
    deleteWebhook: ({ drop_pending_updates }) => {
      webhook = null;
      if (drop_pending_updates === true) updates = [];
      return true;
    },
    getWebhookInfo: () => ({
      url: webhook?.url ?? '',
      has_custom_certificate: false,
      pending_update_count: updates.length,
      ...(webhook?.lastError && {
        last_error_date: webhook.lastError.date,
        last_error_message: webhook.lastError.message,
      }),
    }),
    sendMessage: (asked) => {
      checkChat(asked.chat_id);
      const replyTo = asked.reply_to_message_id ?? fieldsOf(asked.reply_parameters).message_id;
      if (replyTo !== undefined) messageOf(replyTo, 'message to be replied not found');
      const sent = addMessage({
        from: 'bot',
        ...readText(asked),
        buttons: readButtons(asked.reply_markup),
        replyTo: replyTo === undefined ? null : Number(replyTo),
      });
      return wireMessage(sent);
    },
    sendChatAction: ({ chat_id }) => {
      checkChat(chat_id);
      return true;
    },
    editMessageReplyMarkup: ({ chat_id, message_id, reply_markup }) => {
      checkChat(chat_id);
      const message = messageOf(message_id, 'message to edit not found');
      const buttons = readButtons(reply_markup);
      if (JSON.stringify(buttons) === JSON.stringify(message.buttons)) {
        const same = 'specified new message content and reply markup are exactly the same';
        throw new Refusal(400, `Bad Request: message is not modified: ${same}`);
      }
      message.buttons = buttons;
      return wireMessage(message);
    },
    answerCallbackQuery: ({ callback_query_id, text }) => {
      if (!presses.delete(String(callback_query_id))) {
        const problem = 'query is too old and response timeout expired or query ID is invalid';
        throw new Refusal(400, `Bad Request: ${problem}`);
      }
      if (text) notices.push(String(text));
      return true;
    },
  };
  const presses = new Set<string>();

  return {
    ...{ token, username, name, chatId: chat.id, messages, notices },
    say: (text: string, sentAt?: number) => {
      const message = addMessage({ from: 'owner', text, html: null, buttons: [], replyTo: null });
      addUpdate({ message: wireMessage(message, sentAt) });
    },
    press: (messageId: number, data: string) => {
      const id = `${lastUpdateId + 1}`;
      presses.add(id);
      const message = wireMessage(messageOf(messageId, 'message not found'));
      addUpdate({ callback_query: { id, from: owner, message, chat_instance: '1', data } });
    },
    block: () => {
      isBlocked = true;
    },
    revoke: () => {
      isRevoked = true;
    },
    call: (name, asked) => {
      if (isRevoked) throw new Refusal(401, 'Unauthorized');
      const method = methods[name];
      if (!method) throw new Refusal(404, 'Not Found');
      return method(asked);
    },
  };
}

/** Null once it was taken. */
async function bring(update: unknown, { url, secret }: Webhook): Promise<string | null> {
  const headers = {
    'content-type': 'application/json',
    ...(secret && { 'x-telegram-bot-api-secret-token': secret }),
  };
  try {
    const request = { method: 'POST', headers, body: JSON.stringify(update) };
    const { ok, status, statusText } = await fetch(url, request);
    return ok ? null : `Wrong response from the webhook: ${status} ${statusText}`;
  } catch {
    return 'Connection refused';
  }
}

const PORTS = ['', '80', '88', '443', '8443'];

/** A Bot API server of one's own, as one runs it on the same machine, also takes plain addresses there. */
function allowedUrl(value: unknown): string {
  const refuse = (problem: string) => new Refusal(400, `Bad Request: bad webhook: ${problem}`);
  const url = URL.parse(String(value));
  if (!url) throw refuse('invalid webhook URL specified');
  if (url.hostname === '127.0.0.1') return url.href;
  if (url.protocol !== 'https:') throw refuse('An HTTPS URL must be provided for webhook');
  if (!PORTS.includes(url.port)) {
    throw refuse('Webhook can be set up only on ports 80, 88, 443 or 8443');
  }
  return url.href;
}

function allowedSecret(value: unknown): string {
  const secret = String(value ?? '');
  if (/^[\w-]{0,256}$/.test(secret)) return secret;
  throw new Refusal(400, 'Bad Request: secret token contains unallowed characters');
}

function readText({ text, parse_mode }: LooseRecord): Pick<TelegramMessage, 'text' | 'html'> {
  const given = String(text ?? '');
  const read = String(parse_mode ?? '').toLowerCase() === 'html' ? readTelegramHtml(given) : given;
  if (typeof read !== 'string') {
    throw new Refusal(400, `Bad Request: can't parse entities: ${read.problem}`);
  }
  if (!read.trim()) throw new Refusal(400, 'Bad Request: message text is empty');
  if (read.length > MAX_TEXT) throw new Refusal(400, 'Bad Request: message is too long');
  return { text: read, html: parse_mode ? given : null };
}

function readButtons(markup: unknown): Button[][] {
  const rows = asArray(fieldsOf(markup).inline_keyboard);
  return rows.map((row) =>
    asArray(row).map((button) => {
      const { text, callback_data } = fieldsOf(button);
      const data = String(callback_data ?? '');
      if (!text) throw new Refusal(400, 'Bad Request: text buttons are unallowed');
      if (!data || Buffer.byteLength(data) > MAX_BUTTON_BYTES) {
        throw new Refusal(400, 'Bad Request: BUTTON_DATA_INVALID');
      }
      return { text: String(text), callback_data: data };
    }),
  );
}
