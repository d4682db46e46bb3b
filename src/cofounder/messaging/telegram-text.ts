/** The agent's markdown as the HTML that Telegram reads, and texts in pieces of the length that it takes. */

/** The limit counts what is left without tags. */
export const TELEGRAM_MAX_CHARS = 4096;

export function escapeTelegramHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

export function markdownToTelegramHtml(markdown: string): string {
  const fragments: string[] = [];
  /** No text holds this character, so nothing else is taken for a place. */
  const protect = (html: string) => `\0${fragments.push(html) - 1}\0`;
  const escaped = escapeTelegramHtml(
    markdown
      .replaceAll('\0', '')
      .replace(/`([^`\n]+)`|\\([!-/:-@[-`{-~])/g, (_, code, sign) =>
        protect(code ? `<code>${escapeTelegramHtml(code)}</code>` : escapeTelegramHtml(sign)),
      )
      .replace(/\[([^\]\n]+)\]\((https?:[^\s)]+)\)/g, (_, label, url) => {
        const address = escapeTelegramHtml(url).replaceAll('"', '&quot;');
        return protect(`<a href="${address}">${escapeTelegramHtml(label)}</a>`);
      }),
  );
  const restored = (html: string): string =>
    html.replace(/\0(\d+)\0/g, (_, place) => restored(fragments[Number(place)] ?? ''));
  const formatted = escaped
    .split('\n')
    .map(formatLine)
    .join('\n')
    .replace(/\*\*(\S(?:[^\n]*?\S)?)\*\*/g, '<b>$1</b>')
    .replace(/\*([^\s*](?:[^\n*]*[^\s*])?)\*/g, '<b>$1</b>')
    .replace(/(^|[\s(])_([^\s_](?:[^\n_]*[^\s_])?)_(?=$|[\s.,;:!?)])/gm, '$1<i>$2</i>');
  return restored(formatted);
}

function formatLine(line: string): string {
  const heading = /^ {0,3}#{1,6} +(.+?)(?: +#+)? *$/.exec(line)?.[1];
  if (heading) return `<b>${heading.replaceAll('*', '')}</b>`;
  return line.replace(/^(\s*)[-*+] /, '$1• ');
}

export function telegramHtmlToPlain(html: string): string {
  return html
    .replace(/<[^>]*>/g, '')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&amp;', '&');
}

/** Cut between paragraphs, lines or words, whichever leaves at least half a message. */
export function splitForTelegram(text: string, max = TELEGRAM_MAX_CHARS): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > max) {
    const window = rest.slice(0, max);
    const breaks = ['\n\n', '\n'].map((mark) => window.lastIndexOf(mark));
    const blank = window.lastIndexOf(' ');
    const place = breaks.find((one) => one >= max / 2) ?? (blank > 0 ? blank : max);
    pieces.push(rest.slice(0, place).trimEnd());
    rest = rest.slice(place).trimStart();
  }
  return [...pieces, rest];
}
