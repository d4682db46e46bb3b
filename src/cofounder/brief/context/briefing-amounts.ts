/**
 * Whether the dollar amounts and the downloads of a briefing stand in the data that it was written from,
 * or follow from it.
 */

import { keepSentences, sentencesOf } from './kept-sentences.ts';

type UnsupportedAmount = {
  /** As the briefing writes it, without blanks. */
  text: string;
  value: number;
};

const NUMBER = '(?:\\d{1,3}(?:,\\d{3})+(?!\\d)|\\d+)(?:\\.\\d+)?';
const SCALE = '(?:\\s?(?:thousand|million|billion|bn|[kmb])\\b)?';
const AMOUNT = new RegExp(`\\$\\s?(${NUMBER}${SCALE})`, 'gi');
const ANY_NUMBER = new RegExp(`(?<![\\d.])${NUMBER}${SCALE}`, 'gi');
/** As the goals' section writes it. */
const GOAL_TARGET = new RegExp(`\\btarget\\b[^\\w\\n]{0,4}(${NUMBER}${SCALE})`, 'gi');

const FACTORS: Readonly<Record<string, number>> = { t: 1e3, k: 1e3, m: 1e6, b: 1e9 };

/** So many characters around an amount can say that it is an estimate. */
const MARK_DISTANCE = 8;

export function findUnsupportedAmounts(brief: string, context: string): UnsupportedAmount[] {
  const known = numbersIn(context);
  const amounts = valuesOf(context, AMOUNT);
  const gaps = valuesOf(context, GOAL_TARGET).flatMap((target) =>
    amounts.map((amount) => Math.abs(target - amount)),
  );
  const workedOut = workedOutFrom(context, '\\$');
  const judged = new Set<string>();
  return claimedAmounts(brief).flatMap(({ text, raw }) => {
    const value = numberIn(raw);
    if (value === 0 || judged.has(text)) return [];
    judged.add(text);
    const isKnown = isSupported(value, raw, [...known, ...gaps]) || isNearly(value, workedOut);
    return isKnown ? [] : [{ text, value }];
  });
}

/** Those that a briefing tells of a week. */
export function findUnsupportedDownloads(brief: string, data: string): UnsupportedAmount[] {
  const lines = data.split('\n').filter((line) => /downloads|installs/i.test(line));
  const told = lines.join('\n');
  const known = numbersIn(told);
  const workedOut = workedOutFrom(told, '');
  return sentencesOf(brief)
    .flatMap(downloadsIn)
    .map((raw) => ({ text: raw, value: numberIn(raw) }))
    .filter(({ text, value }) => !isSupported(value, text, known) && !isNearly(value, workedOut));
}

/**
 * What one can reckon from the figures of 7 and of 30 days: the ones before them, sums, differences and
 * averages of a day.
 */
function workedOutFrom(data: string, sign: string): number[] {
  return [7, 30].flatMap((days) => {
    // "downloads 7d: 13,752 | 30d: 110,459 (-54.7% vs the 7 days before" and "33,417 in 7 days".
    const figure = new RegExp(
      `(?:\\b${days}d\\b[^\\d\\n|$]*${sign}(${NUMBER})|${sign}(${NUMBER}) in ${days} days)(?:.*?([+-][\\d.]+)% vs the ${days} days before)?`,
      'g',
    );
    const figures = Array.from(data.matchAll(figure), ([, after, before, change = '0']) => {
      const value = numberIn(after ?? before ?? '');
      return [value, value / (1 + Number(change) / 100)];
    }).flat();
    return figures.flatMap((one) => [
      one,
      one / days,
      ...figures.flatMap((other) => [one + other, one - other]),
    ]);
  });
}

/** What is reckoned is told roundly. */
const isNearly = (value: number, workedOut: readonly number[]) =>
  workedOut.some((number) => Math.abs(number - value) <= value * 0.01);

/** All dollar amounts but those that say that they are estimates. */
function claimedAmounts(brief: string): { text: string; raw: string }[] {
  return Array.from(brief.matchAll(AMOUNT)).flatMap((match) => {
    const [written, raw = ''] = match;
    const surroundings = brief.slice(
      Math.max(match.index - MARK_DISTANCE, 0),
      match.index + written.length + MARK_DISTANCE,
    );
    const isEstimate = /\best\.|\bestimated?\b/i.test(surroundings);
    return isEstimate ? [] : [{ text: written.replace(/\s/g, ''), raw }];
  });
}

const MEASURED = '(?:revenue|mrr|arr|proceeds|sales|earnings|(?:ad )?spend(?:ing)?)';
const VALUE = `\\*{0,2}\\$\\s?(${NUMBER}${SCALE})(?![.,]?\\d|\\*{0,2} (?:a|per) )`;

/** "Revenue was $812", "MRR $812", "you spent $812" and "$812 in revenue". */
const FACT = new RegExp(
  `\\b${MEASURED}(?: (?:7d|30d|is|was|were|hit|reached|totall?ed|came to|stands at)|:)* ?${VALUE}|\\b(?:spent|earned|made|brought in) ${VALUE}|${VALUE}\\*{0,2} (?:(?:in|of) )?${MEASURED}\\b`,
  'gi',
);

/** What should or may become of a figure is a thought of the writer's own. */
const THOUGHT = /\b(?:would|could|should|may|might|can|will|if|aim|goal|target|towards?|est)\b/i;

const WEEK = /\b(?:7d|(?:7|seven) days|(?:this|last|past) week)\b/i;
const DOWNLOADS = '(?:downloads|installs)\\b';

/** "**1,204** new downloads" and "Downloads (7d): 1,204"; neither shares, changes nor rates. */
const DOWNLOADS_FACT = new RegExp(
  `(?<![\\d.$+−-])(${NUMBER})\\*{0,2} (?:(?:new|total|weekly|app store|google play|ios|android) ){0,2}${DOWNLOADS}(?! (?:a|per|each) day)|${DOWNLOADS}(?: ?\\(?7d\\)?)?(?::| were| hit| reached)? \\*{0,2}(${NUMBER})(?!\\d|\\.\\d|\\s?%|d\\b| days)`,
  'gi',
);

const factsIn = (sentence: string, fact: RegExp): string[] =>
  THOUGHT.test(sentence)
    ? []
    : Array.from(sentence.matchAll(fact), ([, ...raw]) => raw.find(Boolean) ?? '');

const downloadsIn = (sentence: string): string[] =>
  WEEK.test(sentence) ? factsIn(sentence, DOWNLOADS_FACT) : [];

/**
 * Without the sentences that tell as a fact what no data has. Advice names new amounts, and what stands
 * beside a figure of the data is reckoned from it.
 */
export function withoutInventedFigures(brief: string, data: string): string {
  const valuesIn = (found: readonly UnsupportedAmount[]) =>
    new Set(found.map(({ value }) => value));
  const amounts = valuesIn(findUnsupportedAmounts(brief, data));
  const downloads = valuesIn(findUnsupportedDownloads(brief, data));
  const isInvented = (facts: readonly string[], unsupported: ReadonlySet<number>) =>
    facts.length > 0 && facts.every((raw) => unsupported.has(numberIn(raw)));
  return keepSentences(
    brief,
    (sentence) =>
      !isInvented(factsIn(sentence, FACT), amounts) &&
      !isInvented(downloadsIn(sentence), downloads),
  );
}

/** Rounding is no invention: the fewer decimals the briefing writes, the more a figure may differ. */
export function isSupported(value: number, raw: string, known: readonly number[]): boolean {
  const decimals = /\.(\d+)/.exec(raw)?.[1]?.length ?? 0;
  const rounding = decimals >= 2 ? 0.006 : decimals === 1 ? 0.051 : 0.51;
  const tolerance = Math.max(rounding * factorOf(raw), value >= 1000 ? value * 0.005 : 0);
  return known.some((number) => Math.abs(number - value) <= tolerance);
}

const numbersIn = (text: string): number[] => valuesOf(text, ANY_NUMBER);

function valuesOf(text: string, pattern: RegExp): number[] {
  return Array.from(text.matchAll(pattern), ([written, raw = written]) => numberIn(raw));
}

function numberIn(raw: string): number {
  return Number.parseFloat(raw.replaceAll(',', '')) * factorOf(raw);
}

function factorOf(raw: string): number {
  return FACTORS[/[a-z]/i.exec(raw)?.[0].toLowerCase() ?? ''] ?? 1;
}

const listed = (amounts: readonly UnsupportedAmount[]) =>
  amounts.map(({ text }) => text).join(', ');

export const describeUnsupportedAmounts = (amounts: readonly UnsupportedAmount[]): string =>
  `These dollar amounts are not in the data: ${listed(amounts)}. Replace each with the exact figure from the data (PRODUCT TOTALS for MRR, subscribers and goal progress), or remove it. If it is your own estimate, say "est." next to it and show the inputs from the data. A price or budget that you propose stays.`;

export const describeUnsupportedDownloads = (downloads: readonly UnsupportedAmount[]): string =>
  `These numbers of downloads are not in the data: ${listed(downloads)}. Replace each with the exact figure from the data, or remove it.`;
