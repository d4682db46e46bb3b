/** Expo's push service with the phones that it reaches. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import type { LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { type DemoService, startService } from './service.ts';

type ExpoPushService = DemoService & {
  variables: Record<string, string>;
  notices: LooseRecord[];
  /** Tokens of phones on which the application was deleted. */
  gone: Set<string>;
};

const MAX_MESSAGES = 100;
const TOKEN = /^ExponentPushToken\[.+\]$/;

export async function startExpoPush(): Promise<ExpoPushService> {
  const notices: LooseRecord[] = [];
  const gone = new Set<string>();
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.post('/--/api/v2/push/send', async (c) => {
    const given = await c.req.json<LooseRecord | LooseRecord[]>();
    const messages = [given].flat();
    if (messages.length > MAX_MESSAGES) {
      return c.json(errorBody('PUSH_TOO_MANY_NOTIFICATIONS'), 400);
    }
    const tickets = messages.map((message) => {
      const to = String(message.to);
      if (!TOKEN.test(to) || gone.has(to)) {
        const error = 'DeviceNotRegistered';
        const text = `"${to}" is not a registered push notification recipient`;
        return { status: 'error', message: text, details: { error } };
      }
      notices.push(message);
      return { status: 'ok', id: crypto.randomUUID() };
    });
    return c.json({ data: Array.isArray(given) ? tickets : tickets[0] });
  });
  const service = await startService(app, (status) => errorBody(String(status)));
  return { ...service, variables: addressVariables({ expo: service.address }), notices, gone };
}

const errorBody = (code: string) => ({ errors: [{ code, message: code }] });
