/** Texts that people agree to: they see all that there is, and nothing else goes out. */

/** Without what joins letters and emoji, or says which way a word is written. */
const INVISIBLE = /(?![\u200C-\u200F]|[\uFE0E\uFE0F])\p{Default_Ignorable_Code_Point}|\u2800/gu;

/** Pushes what follows out of sight. */
const GAP = /\n(?:[^\S\n]*\n){3,}/g;

/** Every text of a record or list without characters that nobody sees. */
export function withoutHidden<Value>(value: Value): Value;
export function withoutHidden(value: unknown): unknown {
  if (typeof value === 'string') return value.replace(INVISIBLE, '').replace(GAP, '\n\n');
  if (Array.isArray(value)) return value.map(withoutHidden);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, withoutHidden(member)]),
  );
}

/** Where they would hide a part, or make something else of it. */
const MARKS = /[\\`*_[\]<|~]|&(?=#?\w+;)|(?<=^\s*)[-+=#>]|(?<=^\s*\d+)[.)]/gm;

/** In markdown, to be read as it stands. */
export const literalMarkdown = (text: string): string => text.replace(MARKS, '\\$&');

/** With the address of each markdown link in the open: whoever wrote the text chose the words before it. */
export const withOpenLinks = (text: string): string =>
  text.replace(/!?\[([^\]\n]*)\]\(\s*([^\s)]+)[^)\n]*\)/g, '$1 ($2)');
