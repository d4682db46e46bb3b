/** Whether the dollar amounts of a briefing stand in the data that it was written from. */

import { keepSentences } from './kept-sentences.ts';

type UnsupportedAmount = {
  /** As the briefing writes it, without blanks. */
  text: string;
  value: number;
};

export const NUMBER = '(?:\\d{1,3}(?:,\\d{3})+(?!\\d)|\\d+)(?:\\.\\d+)?';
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
  const judged = new Set<string>();
  return claimedAmounts(brief).flatMap(({ text, raw }) => {
    const value = numberIn(raw);
    if (value === 0 || judged.has(text)) return [];
    judged.add(text);
    const isKnown = isSupported(value, raw, known) || isSupported(value, raw, gaps);
    return isKnown ? [] : [{ text, value }];
  });
}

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

/** Without the sentences that tell as earned or spent what no data has. Advice names new amounts. */
export function withoutFalseAmounts(brief: string, context: string): string {
  const unsupported = new Set(findUnsupportedAmounts(brief, context).map(({ value }) => value));
  if (unsupported.size === 0) return brief;
  const isSound = (text: string) =>
    THOUGHT.test(text) ||
    Array.from(text.matchAll(FACT), ([, ...raw]) => raw.find(Boolean) ?? '').every(
      (raw) => !unsupported.has(numberIn(raw)),
    );
  return keepSentences(brief, isSound);
}

/** Rounding is no invention: the fewer decimals the briefing writes, the more a figure may differ. */
export function isSupported(value: number, raw: string, known: readonly number[]): boolean {
  const decimals = /\.(\d+)/.exec(raw)?.[1]?.length ?? 0;
  const rounding = decimals >= 2 ? 0.006 : decimals === 1 ? 0.051 : 0.51;
  const tolerance = Math.max(rounding * factorOf(raw), value >= 1000 ? value * 0.005 : 0);
  return known.some((number) => Math.abs(number - value) <= tolerance);
}

export const numbersIn = (text: string): number[] => valuesOf(text, ANY_NUMBER);

function valuesOf(text: string, pattern: RegExp): number[] {
  return Array.from(text.matchAll(pattern), ([written, raw = written]) => numberIn(raw));
}

function numberIn(raw: string): number {
  return Number.parseFloat(raw.replaceAll(',', '')) * factorOf(raw);
}

function factorOf(raw: string): number {
  return FACTORS[/[a-z]/i.exec(raw)?.[0].toLowerCase() ?? ''] ?? 1;
}

export function describeUnsupportedAmounts(amounts: readonly UnsupportedAmount[]): string {
  const list = amounts.map(({ text }) => text).join(', ');
  return `These dollar amounts are not in the data: ${list}. Replace each with the exact figure from the data (PRODUCT TOTALS for MRR, subscribers and goal progress), or remove it. If it is your own estimate, say "est." next to it and show the inputs from the data.`;
}
