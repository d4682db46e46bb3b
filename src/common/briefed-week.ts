/** The week that a briefing tells of, under the names that pages, messages and prompts all use. */

import type { DailyReport } from './daily-report-schemas.ts';
import type { DayWindow } from './days.ts';
import { spanOf } from './periods.ts';

type Health = DailyReport['health'];

export type HeadlineFigure = {
  label: string;
  value: number | null;
  /** In per cent, against the week before. */
  change: number | null;
  days: DayWindow | null;
};

export const weekOfDownloads = (health: Health): HeadlineFigure => ({
  label: health.downloadsLabel ?? 'Downloads',
  value: health.downloadsLast7d ?? null,
  change: health.downloadsLast7dDeltaPct ?? null,
  days: health.downloadsWeek ?? null,
});

/** Older briefings have one store's, and don't say whose. */
export const weekOfRevenue = (health: Health): HeadlineFigure => ({
  label: health.revenueLabel ?? 'Store revenue',
  value: health.revenueLast7d ?? null,
  change: health.revenueLast7dDeltaPct ?? null,
  days: health.revenueWeek ?? null,
});

/** Null for a briefing without figures. */
export const daysBriefed = ({ downloadsWeek, revenueWeek }: Health): DayWindow | null =>
  spanOf([downloadsWeek ?? null, revenueWeek ?? null]);
