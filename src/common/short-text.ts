/** Texts cut to a length, and to what can be stored. */

/** The first `max` characters; half of a two-part character is no text, and databases refuse it. */
export function cutText(text: string, max: number): string {
  return text.length <= max ? text : text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '');
}

/** Without the characters that databases refuse; pasted texts and models bring them. */
export function storableText(text: string): string {
  return text.toWellFormed().replaceAll('\0', '');
}

/** With "…" in place of what is cut. */
export function shortText(text: string, max: number): string {
  const trimmed = text.trim();
  return trimmed.length <= max ? trimmed : `${cutText(trimmed, max - 1).trimEnd()}…`;
}

/** The same on one line. */
export const clipText = (text: string, max: number): string =>
  shortText(text.replace(/\s+/g, ' '), max);
