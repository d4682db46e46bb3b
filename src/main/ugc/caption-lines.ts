/** How the texts of captions become words and lines, in every script. */

import { isWideLetter, lettersIn } from '#common/letters.ts';

/** What fits beside the margins at the style's size, in letters. */
export const LINE_CHARS = { caption: 24, hook: 20, cta: 24 };

/**
 * Begins a word that follows the last one without a blank, as all do in Japanese, Chinese and Thai: there
 * a whole sentence would count as one word and run out of the picture.
 */
const GLUE = '\u2060';

const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

const segmenter = new Intl.Segmenter('ja', { granularity: 'word' });

export const words = (text: string): string[] =>
  text
    .split(/\s+/)
    .filter(Boolean)
    .flatMap((word) => (UNSPACED.test(word) ? unspacedWords(word) : word));

const OPENING = /[\p{Ps}\p{Pi}]/u;
const ENDING = /^\p{Script=Hiragana}{1,7}$/u;
const WITHIN_FOREIGN_WORD = /[\p{Script=Katakana}ー]\n[\p{Script=Katakana}ー]/u;

/** No line begins with what belongs to the word before: its endings, its punctuation, its other half. */
function unspacedWords(text: string): string[] {
  const found: string[] = [];
  for (const { segment, isWordLike } of segmenter.segment(text)) {
    const last = found.at(-1) ?? '';
    const belongsToLast = isWordLike
      ? OPENING.test(last.at(-1) ?? '') ||
        ENDING.test(segment) ||
        WITHIN_FOREIGN_WORD.test(`${last}\n${segment}`)
      : !OPENING.test(segment);
    if (last && belongsToLast) found[found.length - 1] = last + segment;
    else found.push(last ? GLUE + segment : segment);
  }
  return found;
}

/** A word may have a command in braces before it. */
export const joinWords = (line: readonly string[]): string =>
  line.join(' ').replace(/(?:^| )(\{[^}]*\})?\u2060/g, '$1');

const lengthOf = (line: readonly string[]): number => lettersIn(joinWords(line));

/** About how wide the captions' font draws a line, in heights of a letter. */
export const widthOf = (line: readonly string[]): number =>
  Array.from(joinWords(line)).reduce((sum, sign) => sum + signWidth(sign), 0);

function signWidth(sign: string): number {
  if (/\p{M}/u.test(sign)) return 0;
  if (/[\sijlIfrt1.,:;!'’|()/]/.test(sign)) return 0.33;
  return isWideLetter(sign) || /[mwMW%@—…жшщюМШЩЮЖ]/.test(sign) ? 0.95 : 0.64;
}

/** Words in as few lines of even length as fit. */
export function wrapWords(
  list: readonly string[],
  max = 6,
  maxChars = LINE_CHARS.caption,
): string[][] {
  if (list.length === 0) return [];
  let count = list.length <= max + 1 ? 1 : Math.ceil(list.length / max);
  let lines = balanced(list, count);
  while (
    count < list.length &&
    lines.some((line) => line.length > 1 && lengthOf(line) > maxChars)
  ) {
    count += 1;
    lines = balanced(list, count);
  }
  return lines;
}

function balanced(list: readonly string[], count: number): string[][] {
  if (count <= 1) return [[...list]];
  const target = lengthOf(list) / count;
  const most = list.length - count + 1;
  let size = 1;
  while (
    size < most &&
    lengthOf(list.slice(0, size + 1)) - target <= target - lengthOf(list.slice(0, size))
  ) {
    size += 1;
  }
  return [list.slice(0, size), ...balanced(list.slice(size), count - 1)];
}
