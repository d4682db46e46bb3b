/** Letters of Japanese, Chinese and Korean are as wide, and take as long to say, as two of others. */

import { onFirstUse } from './on-first-use.ts';

const WIDE =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303F\u30FC\uFF01-\uFF60]/u;

export const isWideLetter = (letter: string): boolean => WIDE.test(letter);

/** How long a text is, in narrow letters. */
export const lettersIn = (text: string): number =>
  Array.from(text).reduce((sum, letter) => sum + (isWideLetter(letter) ? 2 : 1), 0);

const segmenter = onFirstUse(() => new Intl.Segmenter());

/** What readers take for one letter or emoji, however many characters it is made of. */
export const graphemesOf = (text: string): string[] =>
  Array.from(segmenter().segment(text), ({ segment }) => segment);
