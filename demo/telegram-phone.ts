/** The owner's chat with the bot, as a page for whoever tries the demo. */

import { html, raw } from 'hono/html';
import type { TelegramMessage } from './telegram-bot.ts';

export function chatPage(
  bot: string,
  messages: readonly TelegramMessage[],
  notices: readonly string[],
) {
  return html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <title>${bot}</title>
      <style>
        body { display: flex; flex-direction: column; max-width: 420px; min-height: 90vh; margin: 24px auto; font: 14px/1.45 system-ui; background: #e7ebf0; }
        main { flex: 1; }
        p { width: fit-content; max-width: 85%; margin: 8px 0; padding: 8px 12px; border-radius: 12px; background: #fff; white-space: pre-wrap; overflow-wrap: anywhere; }
        .owner { margin-left: auto; background: #d9fdd3; }
        form { display: flex; gap: 4px; margin: 4px 0; }
        button { flex: 1; padding: 8px; border: 0; border-radius: 8px; background: #b9cfe2; }
        input { flex: 4; padding: 10px; border: 0; border-radius: 8px; }
      </style>
      <main>
        ${messages.map(
          (
            message,
          ) => html`<p class="${message.from}">${message.html === null ? message.text : raw(message.html)}</p>
            ${message.buttons.map(
              (row) => html`<form method="post">
                <input type="hidden" name="message" value="${message.id}" />
                ${row.map(({ text, callback_data }) => html`<button name="data" value="${callback_data}">${text}</button>`)}
              </form>`,
            )}`,
        )}
        <small>${notices.at(-1) ?? ''}</small>
      </main>
      <form method="post"><input name="text" placeholder="Message" autofocus /><button>Send</button></form>
      <script>
        const shown = document.querySelector('main');
        shown.lastElementChild.scrollIntoView();
        setInterval(async () => {
          const page = new DOMParser().parseFromString(await (await fetch(location)).text(), 'text/html');
          const next = page.querySelector('main').innerHTML;
          if (next !== shown.innerHTML) shown.innerHTML = next;
        }, 1000);
      </script>
    </html>`;
}
