/** An app's days in the App Store, from the copies of the store syncs. */

import { allRows } from '#common/all-rows.ts';
import { APP_STORE_DAY_TABLES, type AppStoreDays } from '#common/app-store-figures.ts';
import { sumOf } from '#common/figures.ts';
import { daysToRead, type Period, spanOf } from '#common/periods.ts';
import { isAscAcquisitionSource } from '#integrations/app-store-connect/sales-reports.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { readMissingDays } from '#server/missing-days.ts';

/** Figures are kept by the account of whoever synced them: several owners may have the same app. */
export type AppOfUser = { userId: string; appId: string };

type SourceDay = {
  metric_date: string;
  source: string;
  impressions_unique: number | null;
  page_views_unique: number | null;
};

type SalesDay = AppStoreDays['sales'][number] & { subscriptions: number | null };

export type AppStoreDaysInDetail = Omit<AppStoreDays, 'sales'> & {
  sales: SalesDay[];
  sources: SourceDay[];
};

/** Those of the period and of as many days before. */
export async function readAppStoreDays(
  { userId, appId }: AppOfUser,
  period: Period,
): Promise<AppStoreDaysInDetail> {
  const of = { user_id: userId, app_apple_id: appId };
  const [isSold, sales, visits] = await Promise.all([
    knownDaysIn('asc_daily_metrics', of),
    // One report has the sales of all apps.
    knownDaysIn('asc_daily_metrics', { user_id: userId }),
    knownDaysIn('asc_analytics_source_metrics', of),
  ]);
  const known = { sales: isSold || visits ? sales : null, visits };
  const days = spanOf(Object.values(known).map((window) => daysToRead(window, period)));
  if (!days) return { known, sales: [], visits: [], sources: [], missing: [] };
  const [{ data: sold }, sources, missing] = await Promise.all([
    supabase
      .from('asc_daily_metrics')
      .select('metric_date, downloads, revenue, subscriptions')
      .match(of)
      .gte('metric_date', days.from)
      .lte('metric_date', days.to),
    allRows((from, to) =>
      supabase
        .from('asc_analytics_source_metrics')
        .select('metric_date, source, impressions_unique, page_views_unique')
        .match(of)
        .gte('metric_date', days.from)
        .lte('metric_date', days.to)
        .order('metric_date')
        .order('source')
        .range(from, to),
    ),
    readMissingDays({ userId, appId, tables: APP_STORE_DAY_TABLES, ...days }),
  ]);
  return { known, sales: sold, visits: visitsByDay(sources), sources, missing };
}

function visitsByDay(sources: readonly SourceDay[]): AppStoreDays['visits'] {
  return [...Map.groupBy(sources, (row) => row.metric_date)].map(([metric_date, rows]) => {
    const acquired = rows.filter(({ source }) => isAscAcquisitionSource(source));
    const sum = (of: readonly SourceDay[], name: 'impressions_unique' | 'page_views_unique') =>
      sumOf(of.map((row) => row[name] ?? 0));
    return {
      metric_date,
      impressions: sum(acquired, 'impressions_unique'),
      page_views: sum(acquired, 'page_views_unique'),
      all_impressions: sum(rows, 'impressions_unique'),
      all_page_views: sum(rows, 'page_views_unique'),
    };
  });
}
