/** Whether a change did anything: the days after it against those before. */

import { meanOf, sumOf } from '#common/figures.ts';
import { per } from '#common/per.ts';
import { rounded } from '#common/rounded.ts';
import type { AdFigures } from './ad-figures.ts';
import { type FiguresAround, FOLLOW_UP_DAYS } from './outcome-window.ts';

export type Verdict = {
  outcome: 'won' | 'lost' | 'neutral' | 'inconclusive';
  summary: string;
  /** In per cent; null where there was nothing before. */
  deltaPct: number | null;
  /** Figures that aren't here yet may still decide it. */
  isOpen?: true;
};

/** What is smaller is no change. */
const MIN_CHANGE = 0.1;
/** With figures, on each side. */
const MIN_DAYS = 7;

const count = new Intl.NumberFormat('en-US', { maximumSignificantDigits: 4 });
const money = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' });

const AMOUNTS = {
  downloads: { label: 'Downloads', format: count },
  revenue: { label: 'Revenue', format: money },
};

export const NO_VERDICT: Verdict = {
  outcome: 'inconclusive',
  summary: 'Too few days have figures to compare.',
  deltaPct: null,
  isOpen: true,
};

export function verdictOn(figures: FiguresAround, metric: keyof typeof AMOUNTS): Verdict {
  const known = (side: 'before' | 'after') => figures[side].flatMap((day) => day[metric] ?? []);
  const [before, after] = [known('before'), known('after')];
  if (Math.min(before.length, after.length) < MIN_DAYS) return NO_VERDICT;
  const [from, to] = [meanOf(before) ?? 0, meanOf(after) ?? 0];
  const change = to - from;
  const isChange =
    change !== 0 &&
    Math.abs(change) >= MIN_CHANGE * from &&
    Math.abs(change) > 2 * Math.hypot(uncertaintyOf(before), uncertaintyOf(after));
  const deltaPct = from > 0 ? rounded((change / from) * 100, 1) : null;
  const { label, format } = AMOUNTS[metric];
  const percent = deltaPct === null ? '' : ` (${deltaPct >= 0 ? '+' : ''}${deltaPct}%)`;
  return {
    outcome: isChange ? (change > 0 ? 'won' : 'lost') : 'neutral',
    summary: `${label} a day: ${format.format(from)} → ${format.format(to)}${percent}, over ${before.length} days before and ${after.length} after.`,
    deltaPct,
  };
}

const NO_AD_FIGURES: Verdict = {
  outcome: 'inconclusive',
  summary: 'Nothing is known of what these ads cost before.',
  deltaPct: null,
};

const NO_INSTALLS: Verdict = {
  outcome: 'inconclusive',
  summary: 'These ads brought no installs, neither before nor after.',
  deltaPct: null,
};

/**
 * Cheaper installs are a success, however many there are. Where one side has none, the spend counts, but not
 * for whoever wanted to spend more.
 */
export function verdictOnAds(
  before: AdsBefore,
  after: AdFigures | null,
  { isRaise = false } = {},
): Verdict {
  if (!after) return NO_VERDICT;
  if (before.spend === 0) return NO_AD_FIGURES;
  const cost = per(before.spend, before.installs);
  if (cost !== null && after.cpa !== null) {
    const chance = 2 * Math.hypot(before.installs ** -0.5, after.installs ** -0.5);
    return verdictOnCost('Cost per install', cost, after.cpa, Math.max(MIN_CHANGE, chance));
  }
  if (isRaise && before.installs + after.installs === 0) return NO_INSTALLS;
  const verdict = verdictOnCost('Spend', before.spend, after.spend, MIN_CHANGE);
  if (after.installs > 0) return { ...verdict, outcome: 'won' };
  const isWasted = before.installs > 0 && after.spend > 0;
  return isWasted ? { ...verdict, outcome: 'lost' } : verdict;
}

export type AdsBefore = Pick<AdFigures, 'spend' | 'installs'>;

function verdictOnCost(what: string, from: number, to: number, minChange: number): Verdict {
  const change = to / from - 1;
  const deltaPct = rounded(change * 100, 1);
  const percent = `${deltaPct >= 0 ? '+' : ''}${deltaPct}%`;
  return {
    outcome: Math.abs(change) < minChange ? 'neutral' : change < 0 ? 'won' : 'lost',
    summary: `${what}, in the account's currency: ${count.format(from)} → ${count.format(to)} (${percent}), over ${FOLLOW_UP_DAYS} days before and after.`,
    deltaPct,
  };
}

/** How far the mean of such days is off by chance. */
function uncertaintyOf(values: readonly number[]): number {
  const mean = meanOf(values) ?? 0;
  const squares = sumOf(values.map((value) => (value - mean) ** 2));
  return Math.sqrt(squares / (values.length - 1) / values.length);
}
