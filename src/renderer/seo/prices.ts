/** What the owner's DataForSEO account pays, so that nobody finds out from the bill. */

import { counted } from '#common/counted.ts';
import { grouped } from '#common/figures.ts';
import { SEARCH_PRICE, type SeoProjectStats } from '#common/seo.ts';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { useIsLocalSeo } from './mode.ts';

/** In US dollars: the list prices for as many results as are asked for. */
export const PRICES = {
  /** Of one keyword, at each scan. */
  check: SEARCH_PRICE,
  ideas: 0.04,
  import: 0.04,
  competitor: 0.04,
  overview: 0.07,
  backlinks: 0.11,
} as const;

/** Empty where the hosted service asks, which has prices of its own. */
export const usePrice = (what: keyof typeof PRICES): string =>
  useIsLocalSeo() ? `Costs about ${formatUsd(PRICES[what])}.` : '';

/** Of so many more keywords, from the next scan on. */
export const useTrackingPrice = (keywords: number): string =>
  useIsLocalSeo() && keywords > 0
    ? `Each scan checks them for about ${formatUsd(keywords * PRICES.check)}.`
    : '';

/** No scan checks more. */
const MOST_CHECKED = 500;

/** "30 keywords cost about $0.53", or how many of them the rest of the day's budget pays for. */
export function scanPrice({
  keywords,
  usage,
}: Pick<SeoProjectStats, 'keywords' | 'usage'>): string {
  const { active } = keywords;
  const budget = usage.dailyBudgetCents / 100;
  const left = budget > 0 ? budget - usage.spentCentsToday / 100 : Number.POSITIVE_INFINITY;
  const checked = Math.min(active, MOST_CHECKED);
  const affordable = Math.max(Math.ceil(left / PRICES.check), 0);
  if (affordable === 0) return `The day's budget of ${formatUsd(budget)} is spent`;
  if (affordable < checked) {
    return `The day's budget of ${formatUsd(budget)} pays for ${grouped(affordable)} of ${counted(active, 'keyword')}`;
  }
  return `${counted(checked, 'keyword')} cost${checked === 1 ? 's' : ''} about ${formatUsd(checked * PRICES.check)}`;
}
