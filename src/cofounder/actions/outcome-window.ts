/**
 * An app's figures in the days before a change and in those after it. The day of the change belongs to
 * neither, and a day that no report tells of is left out: it isn't one without downloads.
 */

import { addDays, type DayWindow, daysBetween, isoDay } from '#common/days.ts';
import { meanOf, sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { readMissingDays } from '#server/missing-days.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { PLAY_INSTALL_COLUMNS, reportedInstalls } from '../figures/google-play-days.ts';

/** How long a change is measured, and the app left alone. */
export const FOLLOW_UP_DAYS = 14;

/** The day of the change belongs to neither. */
export function windowsAround(
  changeDate: string,
  days: number = FOLLOW_UP_DAYS,
): { changed: string; before: DayWindow; after: DayWindow } {
  const changed = isoDay(Date.parse(changeDate));
  return {
    changed,
    before: { from: addDays(changed, -days), to: addDays(changed, -1) },
    after: { from: addDays(changed, 1), to: addDays(changed, days) },
  };
}

export type MetadataImpact = {
  impressionsBeforePerDay: number;
  impressionsAfterPerDay: number;
  /** Page views for each impression, in per cent; null without impressions. */
  conversionBefore: number | null;
  conversionAfter: number | null;
  downloadsBeforePerDay: number;
  downloadsAfterPerDay: number;
};

export type ActionOutcomeWindow = MetadataImpact & {
  windowDays: number;
  hasData: boolean;
  /** In US dollars. */
  revenueBeforePerDay: number;
  revenueAfterPerDay: number;
};

type SalesDay = { day: string; downloads: number; revenue: number };
type VisitDay = { day: string; impressions: number; pageViews: number };

/** Only days that a report tells of, those without a sale or visit among them. */
type StoreDays = {
  sales: SalesDay[];
  visits: VisitDay[];
  hasData: boolean;
  /** The reports of sales reach the last day. */
  isComplete: boolean;
};

type Sides<Day> = { before: Day[]; after: Day[] };

export type FiguresAround = {
  windowDays: number;
  hasData: boolean;
  isComplete: boolean;
  sales: Sides<SalesDay>;
  visits: Sides<VisitDay>;
};

/** Null for an owner who isn't known. A Google Play app may also be named by its package. */
export async function readFiguresAround(
  ownerEmail: string,
  appId: string,
  changeDate: string,
  days: number = FOLLOW_UP_DAYS,
): Promise<FiguresAround | null> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return null;
  const windowDays = Math.max(1, Math.round(days));
  const { changed, before, after } = windowsAround(changeDate, windowDays);
  const window = { from: before.from, to: after.to };
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  const { sales, visits, ...state } = await (platform === 'google'
    ? readGooglePlayDays(ownerEmail, storeAppId, window)
    : readAppStoreDays(userId, storeAppId, window));
  const sidesOf = <Day extends { day: string }>(all: readonly Day[]): Sides<Day> => ({
    before: all.filter(({ day }) => day < changed),
    after: all.filter(({ day }) => day > changed),
  });
  return { windowDays, ...state, sales: sidesOf(sales), visits: sidesOf(visits) };
}

async function readAppStoreDays(
  userId: string,
  appId: string,
  window: DayWindow,
): Promise<StoreDays> {
  const [sales, visits, salesDays, visitDays] = await Promise.all([
    supabase
      .from('asc_daily_metrics')
      .select('metric_date, downloads, revenue')
      .eq('user_id', userId)
      .eq('app_apple_id', appId)
      .gte('metric_date', window.from)
      .lte('metric_date', window.to),
    supabase
      .from('asc_analytics_daily_metrics')
      .select('metric_date, impressions_unique, page_views_unique')
      .eq('user_id', userId)
      .eq('app_apple_id', appId)
      .gte('metric_date', window.from)
      .lte('metric_date', window.to),
    reportedDays('asc_daily_metrics', userId, appId, window),
    reportedDays('asc_analytics_daily_metrics', userId, appId, window),
  ]);
  const soldOn = new Map(sales.data.map((row) => [row.metric_date, row]));
  const visitedOn = new Map(visits.data.map((row) => [row.metric_date, row]));
  return {
    sales: salesDays.days.map((day) => ({
      day,
      downloads: soldOn.get(day)?.downloads ?? 0,
      revenue: soldOn.get(day)?.revenue ?? 0,
    })),
    visits: visitDays.days.map((day) => ({
      day,
      impressions: visitedOn.get(day)?.impressions_unique ?? 0,
      pageViews: visitedOn.get(day)?.page_views_unique ?? 0,
    })),
    hasData: soldOn.size + visitedOn.size > 0,
    isComplete: salesDays.isComplete,
  };
}

/** The reports leave out an app on which nothing happened, so how far they reach is told by all apps. */
async function reportedDays(
  table: 'asc_daily_metrics' | 'asc_analytics_daily_metrics',
  userId: string,
  appId: string,
  { from, to }: DayWindow,
): Promise<{ days: string[]; isComplete: boolean }> {
  const endOf = (ascending: boolean) =>
    supabase
      .from(table)
      .select('metric_date')
      .eq('user_id', userId)
      .order('metric_date', { ascending })
      .limit(1)
      .maybeSingle();
  const [{ data: first }, { data: last }, missing] = await Promise.all([
    endOf(true),
    endOf(false),
    readMissingDays({ userId, appId, tables: [table], from }),
  ]);
  if (!first || !last) return { days: [], isComplete: false };
  const unread = new Set(missing.flatMap(({ days }) => days));
  const known = daysBetween(
    from > first.metric_date ? from : first.metric_date,
    to < last.metric_date ? to : last.metric_date,
  );
  return {
    days: known.filter((day) => !unread.has(day)),
    isComplete: last.metric_date >= to,
  };
}

/** Google tells of every day, of the last ones some days late. */
async function readGooglePlayDays(
  ownerEmail: string,
  packageName: string,
  { from, to }: DayWindow,
): Promise<StoreDays> {
  const [{ data: rows }, { data: listing }] = await Promise.all([
    supabase
      .from('google_play_daily_metrics')
      .select(`metric_date, ${PLAY_INSTALL_COLUMNS}, estimated_revenue`)
      .eq('owner_email', ownerEmail)
      .eq('package_name', packageName)
      .gte('metric_date', from),
    supabase
      .from('google_play_store_performance_daily')
      .select('metric_date, store_listing_visitors')
      .eq('owner_email', ownerEmail)
      .eq('package_name', packageName)
      .gte('metric_date', from)
      .lte('metric_date', to),
  ]);
  const sales = rows.flatMap((row) => {
    const downloads = reportedInstalls(row);
    return downloads === null
      ? []
      : { day: row.metric_date, downloads, revenue: row.estimated_revenue ?? 0 };
  });
  return {
    sales: sales.filter(({ day }) => day <= to),
    // Only visitors of the listing are counted there.
    visits: listing.map((row) => ({
      day: row.metric_date,
      impressions: 0,
      pageViews: row.store_listing_visitors ?? 0,
    })),
    hasData: sales.length + listing.length > 0,
    isComplete: sales.some(({ day }) => day >= to),
  };
}

export function outcomeOf({
  windowDays,
  hasData,
  sales,
  visits,
}: FiguresAround): ActionOutcomeWindow {
  const impressions = perDay(visits, (day) => day.impressions);
  const downloads = perDay(sales, (day) => day.downloads);
  const revenue = perDay(sales, (day) => day.revenue);
  return {
    windowDays,
    hasData,
    impressionsBeforePerDay: Math.round(impressions.before),
    impressionsAfterPerDay: Math.round(impressions.after),
    conversionBefore: conversionOf(visits.before),
    conversionAfter: conversionOf(visits.after),
    downloadsBeforePerDay: Math.round(downloads.before),
    downloadsAfterPerDay: Math.round(downloads.after),
    revenueBeforePerDay: rounded(revenue.before, 2),
    revenueAfterPerDay: rounded(revenue.after, 2),
  };
}

/** Days without figures don't count; 0 where no day has any. */
export const perDay = <Day>({ before, after }: Sides<Day>, figure: (day: Day) => number) => ({
  before: meanOf(before.map(figure)) ?? 0,
  after: meanOf(after.map(figure)) ?? 0,
});

function conversionOf(visits: readonly VisitDay[]): number | null {
  const impressions = sumOf(visits.map((day) => day.impressions));
  const pageViews = sumOf(visits.map((day) => day.pageViews));
  return impressions > 0 ? rounded((pageViews / impressions) * 100, 1) : null;
}

/** Null for an owner who isn't known. */
export async function measureActionOutcomeWindow(
  ownerEmail: string,
  appId: string,
  changeDate: string,
  windowDays: number = FOLLOW_UP_DAYS,
): Promise<ActionOutcomeWindow | null> {
  const figures = await readFiguresAround(ownerEmail, appId, changeDate, windowDays);
  return figures && outcomeOf(figures);
}
