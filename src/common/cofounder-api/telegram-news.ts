/** What Telegram tells the hosted service's bot: messages, and buttons that were pressed. */

import { route } from './route.ts';

export const telegramNewsRoutes = {
  receiveTelegramUpdate: route<object, { received: true }>('POST', '/webhooks/telegram'),
};
