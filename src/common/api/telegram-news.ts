/** What Telegram tells the hosted service's bot: messages, and buttons that were pressed. */

import { coreRoute } from './route.ts';

export const telegramNewsRoutes = {
  receiveTelegramUpdate: coreRoute<object, { received: true }>()(
    'POST',
    '/cofounder/webhooks/telegram',
  ),
};
