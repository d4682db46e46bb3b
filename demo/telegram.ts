/**
 * Telegram with two bots: the owner's own, and the one through which a hosted service writes to all. Each
 * bot's public page shows the owner's chat with it to the demo's user.
 */

import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';
import { createBot, Refusal, type TelegramBot } from './telegram-bot.ts';
import { chatPage } from './telegram-phone.ts';

export type TelegramService = DemoService &
  Omit<TelegramBot, 'token' | 'username' | 'name' | 'call'> & {
    variables: Record<string, string>;
    botToken: string;
    botUsername: string;
    hostedBot: TelegramBot;
  };

export async function startTelegram(company: Company): Promise<TelegramService> {
  const own = {
    token: '7104455201:AAF-lanternrow_demo_bot_token_000001',
    username: 'lantern_row_bot',
    name: 'Launchmate',
  };
  const hosted = {
    token: '7104455202:AAF-orvanta_demo_bot_token_000000002',
    username: 'orvanta_demo_bot',
    name: 'Launchmate by Orvanta',
  };
  const [ownBot, hostedBot] = [createBot(own, company.owner), createBot(hosted, company.owner)];
  const bots = [ownBot, hostedBot];

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.all('/:bot{bot[^/]+}/:method', async (c) => {
    const bot = bots.find(({ token }) => c.req.param('bot') === `bot${token}`);
    if (!bot) return refuse(c, 401, 'Unauthorized');
    try {
      const result = await bot.call(c.req.param('method'), await argumentsOf(c));
      return c.json({ ok: true, result });
    } catch (error) {
      if (error instanceof Refusal) return refuse(c, error.status, error.message);
      throw error;
    }
  });
  for (const { username, name, messages, notices, say, press } of bots) {
    app.get(`/${username}`, (c) => {
      const code = c.req.query('start');
      if (code === undefined) return c.html(chatPage(name, messages, notices));
      say(`/start ${code}`.trim());
      return c.redirect(`/${username}`);
    });
    app.post(`/${username}`, async (c) => {
      const { text, message, data } = await c.req.parseBody();
      if (typeof data === 'string') press(Number(message), data);
      else if (typeof text === 'string' && text.trim()) say(text.trim());
      return c.redirect(`/${username}`, 303);
    });
  }

  const service = await startService(app, (status) => errorBody(status, FAILURES[status]));
  const { token: botToken, username: botUsername, name: _, call: _call, ...phone } = ownBot;
  return {
    ...service,
    variables: addressVariables({ telegram: service.address, 'telegram-web': service.address }),
    botToken,
    botUsername,
    ...phone,
    hostedBot,
  };
}

/** What the failures say that a test orders by their status. */
const FAILURES: Readonly<Record<number, string>> = {
  401: 'Unauthorized',
  409: 'Conflict: terminated by other getUpdates request',
  429: 'Too Many Requests: retry after 0',
  502: 'Bad Gateway',
};

const errorBody = (error_code: number, description = 'Internal Server Error') => ({
  ok: false,
  error_code,
  description,
  ...(error_code === 429 && { parameters: { retry_after: 0 } }),
});

const refuse = (c: Context, status: number, description: string) =>
  c.json(errorBody(status, description), status as ContentfulStatusCode);

/** Methods take JSON, a form or the address's query. */
async function argumentsOf(c: Context): Promise<LooseRecord> {
  if (c.req.method === 'GET') return c.req.query();
  if (c.req.header('content-type')?.startsWith('application/json')) {
    return parseRecord(await c.req.text()) ?? {};
  }
  return c.req.parseBody();
}
