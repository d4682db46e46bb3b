/** An app's days on Google Play, from the copies of the store syncs. */

import type { TableRow } from '#common/database.ts';
import {
  GOOGLE_PLAY_DAY_TABLES,
  type GooglePlayDays,
  PLAY_INSTALLS,
} from '#common/google-play-figures.ts';
import { daysToRead, type Period, spanOf } from '#common/periods.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { readMissingDays } from '#server/missing-days.ts';

/** `PLAY_INSTALLS` as a query names them. */
export const PLAY_INSTALL_COLUMNS =
  'installs, daily_device_installs, device_acquisitions, daily_user_installs, user_acquisitions';

/** Null for a day whose statistics aren't there. */
export function reportedInstalls(
  row: Pick<TableRow<'google_play_daily_metrics'>, (typeof PLAY_INSTALLS)[number]>,
): number | null {
  return PLAY_INSTALLS.map((column) => row[column]).find((value) => value !== null) ?? null;
}

export type GooglePlayApp = { ownerEmail: string; userId: string; packageName: string };

/** Those of the period and of as many days before. */
export async function readGooglePlayDays(
  { ownerEmail, userId, packageName }: GooglePlayApp,
  period: Period,
): Promise<GooglePlayDays> {
  const of = { owner_email: ownerEmail, package_name: packageName };
  const [installs, listingDays, vitalsDays, sales] = await Promise.all([
    knownDaysIn('google_play_daily_metrics', of),
    knownDaysIn('google_play_store_performance_daily', of),
    knownDaysIn('google_play_vitals_daily', of),
    // One report has the sales of all apps.
    knownDaysIn('google_play_daily_metrics', { owner_email: ownerEmail }, ['estimated_revenue']),
  ]);
  const known = { installs, listing: listingDays, vitals: vitalsDays, sales };
  const days = spanOf(Object.values(known).map((window) => daysToRead(window, period)));
  if (!days) return { known, statistics: [], listing: [], vitals: [], missing: [] };
  const [{ data: statistics }, { data: listing }, { data: vitals }, missing] = await Promise.all([
    supabase
      .from('google_play_daily_metrics')
      .select(
        `metric_date, ${PLAY_INSTALL_COLUMNS}, daily_device_uninstalls, estimated_revenue, subscription_revenue`,
      )
      .match(of)
      .gte('metric_date', days.from)
      .lte('metric_date', days.to),
    supabase
      .from('google_play_store_performance_daily')
      .select('metric_date, store_listing_visitors, store_listing_acquisitions')
      .match(of)
      .gte('metric_date', days.from)
      .lte('metric_date', days.to),
    supabase
      .from('google_play_vitals_daily')
      .select('metric_date, crash_rate, anr_rate, distinct_users')
      .match(of)
      .gte('metric_date', days.from)
      .lte('metric_date', days.to),
    readMissingDays({ userId, appId: packageName, tables: GOOGLE_PLAY_DAY_TABLES, ...days }),
  ]);
  return {
    known,
    statistics: statistics.map((row) => ({
      metric_date: row.metric_date,
      installs: reportedInstalls(row),
      uninstalls: row.daily_device_uninstalls,
      revenue: row.estimated_revenue,
      subscription_revenue: row.subscription_revenue,
    })),
    listing: listing.map((row) => ({
      metric_date: row.metric_date,
      visitors: row.store_listing_visitors,
      acquisitions: row.store_listing_acquisitions,
    })),
    vitals,
    missing,
  };
}
