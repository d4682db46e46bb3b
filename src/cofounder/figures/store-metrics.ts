/** What an app's week and month in a store come to, for briefings. */

import { isoDaysAgo } from '#common/days.ts';
import type { DailyFigure, Figure } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';

export type StoreMetrics = {
  /** The newest day that is known of the downloads; of revenue where they are unknown. */
  freshThrough: string;
  /** Null where the store's reports haven't told. */
  downloads7d: number | null;
  downloads30d: number | null;
  revenue7d: number | null;
  revenue30d: number | null;
  /** In per cent: the seven days against those before. */
  deltaDownloadsPct: number | null;
  deltaRevenuePct: number | null;
  /** Which days the seven are. */
  downloadsWeek: Week | null;
  revenueWeek: Week | null;
  /** Day by day, for what adds up the newest days of several stores. */
  downloadsMonth: DailyFigure | null;
  revenueMonth: DailyFigure | null;
};

export type Week = Omit<Figure, 'value' | 'change'>;

export type StoreVisits = {
  impressions7d: number;
  pageViews7d: number;
  /** Page views for each impression, in per cent. */
  conversionRate7d: number | null;
  topSources: { source: string; impressions: number }[];
};

type Sold = { downloads: DailyFigure | null; revenue: DailyFigure | null };

/** Older ones say nothing of the app as it is now. */
const MAX_AGE_DAYS = 44;

/** Null where nothing is known. */
export function storeMetricsOf({ week, month }: { week: Sold; month: Sold }): StoreMetrics | null {
  const newest = week.downloads ?? week.revenue;
  if (!newest || newest.to < isoDaysAgo(MAX_AGE_DAYS)) return null;
  return {
    freshThrough: newest.to,
    downloads7d: week.downloads?.value ?? null,
    downloads30d: month.downloads?.value ?? null,
    revenue7d: inCents(week.revenue),
    revenue30d: inCents(month.revenue),
    deltaDownloadsPct: changeOfWeek(week.downloads),
    deltaRevenuePct: changeOfWeek(week.revenue),
    downloadsWeek: week.downloads && weekOf(week.downloads),
    revenueWeek: week.revenue && weekOf(week.revenue),
    downloadsMonth: month.downloads,
    revenueMonth: month.revenue,
  };
}

const inCents = (figure: Figure | null) =>
  figure && figure.value !== null ? rounded(figure.value, 2) : null;

const changeOfWeek = (figure: Figure | null) =>
  figure && figure.change !== null ? rounded(figure.change, 1) : null;

export const weekOf = ({ from, to, days, asked }: Figure): Week => ({ from, to, days, asked });

export const visitRate = (impressions: number, pageViews: number): number | null =>
  impressions > 0 ? rounded((pageViews / impressions) * 100, 1) : null;
