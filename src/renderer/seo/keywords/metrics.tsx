/** What the market knows of a keyword, wherever one stands. */

import type { SearchIntent } from '#common/seo.ts';

const INTENTS: Readonly<Record<SearchIntent, string>> = {
  informational: 'Info',
  navigational: 'Navigational',
  commercial: 'Commercial',
  transactional: 'Buying',
};

/** What those want who search for it. */
export const Intent = ({ of }: { of: SearchIntent | null | undefined }) =>
  of ? <span className="text-caption text-faint">{INTENTS[of] ?? of}</span> : null;

const HARD = 60;
const EASY = 30;

/** From 0 to 100. */
export function Difficulty({ value }: { value: number | null | undefined }) {
  if (value === null || value === undefined) return <span className="text-muted">—</span>;
  const tone = value >= HARD ? 'text-destructive' : value >= EASY ? 'text-warning' : 'text-success';
  return <span className={tone}>{Math.round(value)}</span>;
}

export const HINTS = {
  position: 'Where the website stands among the results of Google.',
  appStorePosition: 'Where the app’s store page stands in the same results.',
  change: 'Places won or lost since the check before.',
  volume: 'Searches a month.',
  difficulty: 'How hard it is to get into the first ten, from 0 to 100.',
  cpc: 'What advertisers pay for a click.',
} as const;
