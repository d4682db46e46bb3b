import type { PageType } from '#common/seo-outreach.ts';

/** In the order in which they are offered. */
export const PAGE_TYPE_LABELS: Readonly<Record<PageType, string>> = {
  problem: 'Problem',
  vs: 'Comparison',
  alternative: 'Alternative',
  roundup: 'Roundup',
  use_case: 'Use case',
};

const RULES: readonly (readonly [RegExp, PageType])[] = [
  [/\b(vs|versus)\b/, 'vs'],
  [/alternative|similar to|instead of|apps? like/, 'alternative'],
  [/^best\b|\btop\b|roundup/, 'roundup'],
  [/\b(for|with|without|that)\b/, 'use_case'],
];

/** What people who search so want to read. */
export const guessPageType = (keyword: string): PageType =>
  RULES.find(([pattern]) => pattern.test(keyword.toLowerCase()))?.[1] ?? 'problem';
