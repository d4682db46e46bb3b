/** What each month of the last year brought: whatever two of them a question compares, in any language. */

import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import { addDays, type DayWindow, isoDaysAgo } from '#common/days.ts';
import {
  addedUp,
  coverageInWords,
  type Figure,
  figureOf,
  type Reading,
  readingOf,
  spanOf,
} from '#common/periods.ts';
import { getKeywordIntelligencePayload } from '#main/datasets/apple-ads/keyword-intelligence.ts';
import { getRevenueCatRevenuePayload } from '#main/datasets/revenuecat/revenue.ts';
import { listStoreApps, readAppFigures, type StoreApp } from './all-apps.ts';
import { amountIn, compactNumber, dollars } from './figures.ts';

const MONTHS = 12;

/** The oldest one first; the last has begun. */
function lastMonths(): DayWindow[] {
  const months: DayWindow[] = [];
  for (let day = isoDaysAgo(0); months.length < MONTHS; day = addDays(months[0]?.from ?? day, -1)) {
    const from = `${day.slice(0, 7)}-01`;
    const next = `${addDays(from, 31).slice(0, 7)}-01`;
    months.unshift({ from, to: addDays(next, -1) });
  }
  return months;
}

const storesOf = ({ appName: name, appStoreId, packageName }: LocalChatAppContext): StoreApp[] => [
  ...(appStoreId ? [{ name, appId: appStoreId }] : []),
  ...(packageName ? [{ name, packageName }] : []),
];

/** Null while nothing of the last year is known. */
export function describeMonths(app: LocalChatAppContext | null): string | null {
  const months = lastMonths();
  const period = { from: months[0]?.from ?? '' };
  const appId = app?.appStoreId ?? app?.packageName;
  /** From the first month that is known. */
  const line = (name: string, told: readonly (string | null)[]) => {
    const inWords = months.map(({ from }, place) => `${from.slice(0, 7)} ${told[place] ?? 'n/a'}`);
    const first = told.findIndex((one) => one !== null);
    return first >= 0 && `${name}: ${inWords.slice(first).join(', ')}`;
  };
  const sums = (name: string, reading: Reading, format: (value: number | null) => string) =>
    line(
      name,
      months.map((month) => {
        const figure = figureOf(reading, month);
        return figure && format(figure.value) + partly(figure);
      }),
    );

  const stores = app ? storesOf(app) : listStoreApps();
  const figuresIn = (store: 'appId' | 'packageName') =>
    readAppFigures(
      stores.filter((one) => store in one),
      period,
    );
  const sold = figuresIn('appId');
  const downloads = sold.map((one) => one.downloads);
  const proceeds = sold.flatMap((one) => one.proceeds ?? []);
  const installs = figuresIn('packageName').map((one) => one.downloads);
  const revenue = getRevenueCatRevenuePayload({ ...period, ...(appId && { appId }) });
  const ads = months.map((month) =>
    getKeywordIntelligencePayload({ appId: appId ?? null, level: 'campaign', ...month }),
  );
  const lines = [
    sums('App Store downloads', addedUp(spanOf(downloads), downloads), compactNumber),
    sums('App Store proceeds', addedUp(spanOf(proceeds), proceeds), dollars),
    sums('Google Play installs', addedUp(spanOf(installs), installs), compactNumber),
    sums(
      `RevenueCat revenue${revenue.leftOut.length > 0 ? ` without ${revenue.leftOut.join(', ')}` : ''}`,
      readingOf(
        knownSpan(revenue.series.map((day) => day.metricDate)),
        revenue.series.map((day) => ({ ...day, metric_date: day.metricDate })),
        (day) => day.revenue,
      ),
      (value) => (value === null ? 'n/a' : amountIn(revenue.currency, value)),
    ),
    line(
      'Apple Ads spend',
      ads.map(({ cacheAvailable, currency, totals, days = 0, asked = 0 }) =>
        cacheAvailable ? amountIn(currency, totals.spend) + partly({ days, asked }) : null,
      ),
    ),
  ].filter((one) => one !== false);
  return lines.length > 0 ? ['## The last months, one by one', ...lines].join('\n') : null;
}

/** " (30 of 31 days)"; nothing for a whole month. */
function partly(figure: Pick<Figure, 'days' | 'asked'>): string {
  const coverage = coverageInWords(figure);
  return coverage ? ` (${coverage})` : '';
}

function knownSpan(days: readonly string[]): DayWindow | null {
  const [from, to] = [days[0], days.at(-1)];
  return from && to ? { from, to } : null;
}
