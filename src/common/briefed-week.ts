/** The week that a briefing tells of, under the names that pages, messages and prompts all use. */

import type { DailyReport } from './daily-report-schemas.ts';
import { spanInWords } from './day-span.ts';
import type { DayWindow } from './days.ts';
import { coverageInWords, type Figure, spanOf } from './periods.ts';

type Health = DailyReport['health'];

export type HeadlineFigure = {
  label: string;
  value: number | null;
  /** In per cent, against the week before. */
  change: number | null;
  days: DayWindow | null;
  /** "5 of 7 days" where the others could not be read. */
  coverage: string | null;
};

/** "7d, Dec 24 – 30" or "5 of 7 days, Dec 24 – 30"; older briefings don't tell which days. */
export const periodInWords = ({ days, coverage }: HeadlineFigure): string =>
  [coverage ?? '7d', ...(days ? [spanInWords(days)] : [])].join(', ');

const coverageOf = ({ days, asked }: Partial<Pick<Figure, 'days' | 'asked'>> = {}) =>
  days === undefined || asked === undefined ? null : coverageInWords({ days, asked });

export const weekOfDownloads = (health: Health): HeadlineFigure => ({
  label: health.downloadsLabel ?? 'Downloads',
  value: health.downloadsLast7d ?? null,
  change: health.downloadsLast7dDeltaPct ?? null,
  days: health.downloadsWeek ?? null,
  coverage: coverageOf(health.downloadsWeek),
});

/** Older briefings have one store's, and don't say whose. */
export const weekOfRevenue = (health: Health): HeadlineFigure => ({
  label: health.revenueLabel ?? 'Store revenue',
  value: health.revenueLast7d ?? null,
  change: health.revenueLast7dDeltaPct ?? null,
  days: health.revenueWeek ?? null,
  coverage: coverageOf(health.revenueWeek),
});

/** Null for a briefing without figures. */
export const daysBriefed = ({ downloadsWeek, revenueWeek }: Health): DayWindow | null =>
  spanOf([downloadsWeek ?? null, revenueWeek ?? null]);
