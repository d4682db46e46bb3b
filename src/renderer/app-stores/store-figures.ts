/** How the store overviews write their figures. */

import type { AppStoreFigures } from '#common/app-store-figures.ts';
import type { GooglePlayFigures } from '#common/google-play-figures.ts';
import { coverageInWords, daysBefore, type Figure } from '#common/periods.ts';
import type { KpiDelta, KpiStripItem } from '#renderer/ui/card-primitives.tsx';
import { formatCompact, formatNumber, formatPeriod } from '#renderer/ui/formatters.ts';

/** Each store's reports come at different times. */
export const appStorePeriods = (figures: Pick<AppStoreFigures, 'downloads' | 'impressions'>) => [
  { of: 'downloads and proceeds', days: figures.downloads },
  { of: 'impressions and page views', days: figures.impressions },
];

export const googlePlayPeriods = (
  figures: Pick<GooglePlayFigures, 'installs' | 'listing_visitors'>,
) => [
  { of: 'installs', days: figures.installs },
  { of: 'listing visits', days: figures.listing_visitors },
];

/** The channels add up to more visits than are shown as a whole. */
export const FROM_SEARCH_AND_BROWSE = ' from search and browse';

/** What a tile shows of a figure; its exact value and its days are told on hover. */
export function figureTile(
  figure: Figure | null,
  format: (value: number) => string = formatCompact,
  from = '',
): Pick<KpiStripItem, 'value' | 'delta' | 'hint'> {
  if (!figure || figure.value === null) return { value: '—', delta: null, hint: null };
  const { value, change } = figure;
  const coverage = coverageInWords(figure);
  const past = daysBefore(figure);
  return {
    value: format(value),
    delta: sumDelta(change),
    hint: [
      `${formatNumber(Math.round(value))}${from}, ${formatPeriod(figure.from, figure.to)}`,
      coverage && ` (${coverage})`,
      change !== null && `. The change is against ${formatPeriod(past.from, past.to)}`,
    ]
      .filter(Boolean)
      .join(''),
  };
}

/** The mark of a signed change in per cent. */
export const sumDelta = (change: number | null): KpiDelta | null =>
  change === null || change === 0 ? null : { pct: Math.abs(change), up: change > 0 };
