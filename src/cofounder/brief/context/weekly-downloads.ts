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

/** Without the sentences whose number is neither one store's nor that of both together. */
export function withoutWrongDownloads(brief: string, data: string): string {
  const told = data.split('\n').filter((line) => /downloads|installs/i.test(line));
  const weekly = Array.from(data.matchAll(/ downloads 7d: ([\d,]+)/g), ([, raw = '']) => raw);
  const total = numbersIn(weekly.join(' ')).reduce((sum, count) => sum + count, 0);
  const known = [...numbersIn(told.join('\n')), total];
  const isSound = (text: string) =>
    !WEEK.test(text) ||
    Array.from(text.matchAll(CLAIM), ([, before, after]) => before ?? after ?? '').every((raw) =>
      numbersIn(raw).every((count) => isSupported(count, raw, known)),
    );
  return keepSentences(brief, isSound);
}
