/** An app's figures on Google Play, from the worker's copies: the same sums as on the screens. */

import type { DayWindow } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import {
  GOOGLE_PLAY_DAY_TABLES,
  type GooglePlayDay,
  googlePlayDays,
  googlePlayTotals,
} from '#common/google-play-days.ts';
import type { MissingDays } from '#common/missing-days.ts';
import { supabase } from '#server/database/client.ts';
import { readMissingDays } from '#server/missing-days.ts';
import { PLAY_INSTALL_COLUMNS, reportedInstalls } from '../figures/google-play-metrics.ts';

export type GooglePlayFigures = {
  packageName: string;
  totals: ReturnType<typeof googlePlayTotals>;
  /** Oldest first; empty for a package without any figure. */
  series: GooglePlayDay[];
  missing: MissingDays[];
};

type Wanted = { ownerEmail: string; userId: string; packageName: string } & DayWindow;

export async function readGooglePlayFigures({
  ownerEmail,
  userId,
  packageName,
  from,
  to,
}: Wanted): Promise<GooglePlayFigures> {
  const [{ data: statistics }, { data: listing }, { data: vitals }, missing] = await Promise.all([
    supabase
      .from('google_play_daily_metrics')
      .select(
        `metric_date, ${PLAY_INSTALL_COLUMNS}, daily_device_uninstalls, mau, crash_rate, anr_rate`,
      )
      .match({ owner_email: ownerEmail, package_name: packageName })
      .gte('metric_date', from)
      .lte('metric_date', to),
    supabase
      .from('google_play_store_performance_daily')
      .select('metric_date, store_listing_visitors, store_listing_acquisitions')
      .match({ owner_email: ownerEmail, package_name: packageName })
      .gte('metric_date', from)
      .lte('metric_date', to),
    supabase
      .from('google_play_vitals_daily')
      .select('metric_date, crash_rate, anr_rate, distinct_users')
      .match({ owner_email: ownerEmail, package_name: packageName })
      .gte('metric_date', from)
      .lte('metric_date', to),
    readMissingDays({ userId, appId: packageName, tables: GOOGLE_PLAY_DAY_TABLES, from, to }),
  ]);
  const series = googlePlayDays({
    statistics: statistics.map((row) => ({
      metric_date: row.metric_date,
      installs: reportedInstalls(row) ?? 0,
      uninstalls: row.daily_device_uninstalls ?? 0,
      mau: row.mau,
      crash_rate: row.crash_rate,
      anr_rate: row.anr_rate,
    })),
    listing: listing.map((row) => ({
      metric_date: row.metric_date,
      visitors: row.store_listing_visitors,
      acquisitions: row.store_listing_acquisitions,
    })),
    vitals,
    missing,
  });
  return { packageName, totals: googlePlayTotals(series), series, missing };
}

const COUNTRIES = 10;

/** Most installs first. */
export async function readGooglePlayCountries({
  ownerEmail,
  packageName,
  from,
  to,
}: Omit<Wanted, 'userId'>): Promise<{ country: string; installs: number }[]> {
  const { data } = await supabase
    .from('google_play_country_metrics')
    .select('country, installs, device_acquisitions')
    .match({ owner_email: ownerEmail, package_name: packageName })
    .neq('country', '')
    .gte('metric_date', from)
    .lte('metric_date', to);
  return [...Map.groupBy(data, ({ country }) => country)]
    .map(([country, days]) => ({
      country,
      installs: sumOf(days.map((day) => day.installs ?? day.device_acquisitions ?? 0)),
    }))
    .sort((one, other) => other.installs - one.installs)
    .slice(0, COUNTRIES);
}
