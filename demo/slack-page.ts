/** What the app has written in Slack, as a page for whoever tries the demo. */

import { html } from 'hono/html';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import type { SlackMessage } from './slack.ts';

export function workspacePage(name: string, messages: readonly SlackMessage[]) {
  return html`<!doctype html>
    <meta charset="utf-8" />
    <title>${name} in Slack</title>
    <style>
      body { max-width: 640px; margin: 32px auto; padding: 0 16px; font: 15px/1.5 system-ui; }
      article { margin: 12px 0; padding-bottom: 12px; border-bottom: 1px solid #ddd; }
      .reply { margin-left: 32px; }
      p { margin: 4px 0; white-space: pre-wrap; overflow-wrap: anywhere; }
      a { display: inline-block; margin: 4px 8px 4px 0; padding: 4px 12px; border: 1px solid #bbb; border-radius: 4px; color: inherit; text-decoration: none; }
    </style>
    <h1>${name} in Slack</h1>
    ${messages.length === 0 ? html`<p>No message yet.</p>` : ''}
    ${messages.map(
      ({ text, blocks, threadTs }) => html`<article class="${threadTs ? 'reply' : ''}">
        ${blocks.length === 0 ? html`<p>${written(text)}</p>` : blocks.map(fieldsOf).map(blockOf)}
      </article>`,
    )}`;
}

function blockOf({ text, elements }: Record<string, unknown>) {
  const buttons = asArray(elements).map(fieldsOf);
  const { type, text: said = '' } = fieldsOf(text);
  return html`<p>${type === 'mrkdwn' ? written(String(said)) : said}</p>
    ${buttons.map(({ url, text: label }) =>
      url ? html`<a href="${url}">${fieldsOf(label).text}</a>` : '',
    )}`;
}

/** As Slack shows it: what stands in angle brackets calls people, or is a link. */
const written = (text: string) =>
  text.split(/(<[^<>]+>)/).map((part) => {
    const [, command, shown] = /^<([^|]+)\|?(.*)>$/.exec(part) ?? [];
    if (!command) {
      return part.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&');
    }
    return /^[!@#]/.test(command)
      ? html`<mark>@${shown || command.slice(1)}</mark>`
      : html`<a href="${command}">${shown || command}</a>`;
  });
