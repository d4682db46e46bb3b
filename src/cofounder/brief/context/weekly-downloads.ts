/** Whether a briefing tells the downloads of the last week as the stores do. */

import { isSupported, NUMBER, numbersIn } from './briefing-amounts.ts';
import { keepSentences } from './kept-sentences.ts';

const WEEK = /\b(?:7d|(?:7|seven) days|(?:this|last|past) week)\b/i;
const DOWNLOADS = '(?:downloads|installs)\\b';

/** "**1,204** new downloads" and "Downloads (7d): 1,204"; neither shares, changes nor rates. */
const CLAIM = new RegExp(
  `(?<![\\d.$+−-])(${NUMBER})\\*{0,2} (?:(?:new|total|weekly|app store|google play|ios|android) ){0,2}${DOWNLOADS}(?! (?:a|per|each) day)|${DOWNLOADS}(?: ?\\(?7d\\)?)?(?::| were| hit| reached)? \\*{0,2}(${NUMBER})(?!\\d|\\.\\d|\\s?%|d\\b| days)`,
  'gi',
);

/** Without the sentences whose number the data doesn't have. */
export function withoutWrongDownloads(brief: string, data: string): string {
  const told = data.split('\n').filter((line) => /downloads|installs/i.test(line));
  const known = numbersIn(told.join('\n'));
  const isSound = (text: string) =>
    !WEEK.test(text) ||
    Array.from(text.matchAll(CLAIM), ([, before, after]) => before ?? after ?? '').every((raw) =>
      numbersIn(raw).every((count) => isSupported(count, raw, known)),
    );
  return keepSentences(brief, isSound);
}
