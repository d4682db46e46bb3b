/**
 * What an app has sold on Google Play and how often it was seen there. Google's install statistics come
 * days later than its other figures, so these stand in for them on the last days.
 */

import type { TableRow } from '#common/database.ts';
import { addDays, type DayWindow, daysBetween, isoDay, isoDaysAgo } from '#common/days.ts';
import { meanOf, percentChange, sumOf } from '#common/figures.ts';
import { PLAY_INSTALLS } from '#common/google-play-figures.ts';
import { rounded } from '#common/rounded.ts';
import { cutText } from '#common/short-text.ts';
import { getGooglePlayCredentialStatus } from '#integrations/google-play/credentials.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import type { AscAnalyticsSummary, AscMetricsSummary } from './asc-figures.ts';

export type GooglePlayMetrics = AscMetricsSummary & {
  /** Whether any sales report was read: revenue that nobody imported isn't zero. */
  revenueTracked: boolean;
  /** Where it wasn't. */
  revenueUntrackedReason: string | null;
  installsThrough: string | null;
  installsProxyFrom: string | null;
  installsProxyKind: 'sales_orders' | 'store_acquisitions' | null;
  /** What subscribers were charged, before Google's share. */
  playSubscriptionRevenue30d: number | null;
  window7d: DayWindow;
  installsCoverageDays7d: number;
  revenuePerInstall7d: number | null;
};

export type GooglePlayStoreAnalytics = AscAnalyticsSummary & {
  coverageDays: number;
  freshThrough: string;
};

/** After so many days without installs their end is a gap in the reports. */
const STALE_INSTALLS_DAYS = 3;

/** Of the last seven, for a figure that divides by their installs. */
const MIN_COVERED_DAYS = 6;

type PlayTable = TableRow<'google_play_daily_metrics'>;

/** `PLAY_INSTALLS` as a query names them. */
export const PLAY_INSTALL_COLUMNS =
  'installs, daily_device_installs, device_acquisitions, daily_user_installs, user_acquisitions';

/** Null for a day whose statistics aren't there. */
export function reportedInstalls(
  row: Pick<PlayTable, (typeof PLAY_INSTALLS)[number]>,
): number | null {
  return PLAY_INSTALLS.map((column) => row[column]).find((value) => value !== null) ?? null;
}

type PlayDay = Pick<
  PlayTable,
  | (typeof PLAY_INSTALLS)[number]
  | 'metric_date'
  | 'estimated_revenue'
  | 'subscription_revenue'
  | 'sales_orders'
>;

type ListingDay = Pick<
  TableRow<'google_play_store_performance_daily'>,
  'metric_date' | 'store_listing_acquisitions'
>;

/** Null where no figure is known. */
export async function getGooglePlayMetrics(
  ownerEmail: string,
  packageName: string,
  days = 30,
): Promise<GooglePlayMetrics | null> {
  const [{ data: rows }, { data: listingDays }] = await Promise.all([
    supabase
      .from('google_play_daily_metrics')
      .select(
        `metric_date, ${PLAY_INSTALL_COLUMNS}, estimated_revenue, subscription_revenue, sales_orders`,
      )
      .eq('owner_email', ownerEmail)
      .eq('package_name', packageName)
      .gte('metric_date', isoDaysAgo(days))
      .order('metric_date', { ascending: false }),
    supabase
      .from('google_play_store_performance_daily')
      .select('metric_date, store_listing_acquisitions')
      .eq('owner_email', ownerEmail)
      .eq('package_name', packageName)
      .gte('metric_date', isoDaysAgo(days)),
  ]);
  const metrics = summarizePlayDays(rows, listingDays, days);
  if (!metrics || metrics.revenueTracked) return metrics;
  const reason = await optional('the Play sales sync', null, whyRevenueIsMissing(ownerEmail));
  return { ...metrics, revenueUntrackedReason: reason };
}

async function whyRevenueIsMissing(ownerEmail: string): Promise<string> {
  const status = await getGooglePlayCredentialStatus(ownerEmail);
  const { salesSyncStatus, salesSyncError } = status.connected
    ? status
    : { salesSyncStatus: null, salesSyncError: null };
  if (!['failed', 'error'].includes(salesSyncStatus?.toLowerCase() ?? '')) {
    return 'No Play sales report of this period has been imported. Play revenue is unknown, not $0.';
  }
  const error = salesSyncError ? ` (${cutText(salesSyncError, 140)})` : '';
  return `Play financial reports could not be read${error} — the service account needs "View financial data" on the Play developer account. Until then Play revenue is unknown.`;
}

/** The days come newest first. */
export function summarizePlayDays(
  rows: readonly PlayDay[],
  listingDays: readonly ListingDay[],
  days: number,
  now = Date.now(),
): GooglePlayMetrics | null {
  const installDays = installsOf(rows, listingDays);
  const pricedDays = rows.flatMap(({ metric_date: date, estimated_revenue: value }) =>
    value === null ? [] : [{ date, value }],
  );
  const newest = rows[0];
  if (!newest || installDays.length + pricedDays.length === 0) return null;

  const [weekStart, middle] = [isoDaysAgo(7, now), isoDaysAgo(Math.floor(days / 2), now)];
  const sumFrom = (figures: readonly Figure[], from: string) =>
    sumOf(figures.filter(({ date }) => date >= from).map(({ value }) => value));
  const change = (figures: readonly Figure[], from = '') => {
    const recent = sumFrom(figures, middle);
    return percentChange(sumFrom(figures, from) - recent, recent);
  };
  const proxies = installDays.filter(({ kind }) => kind !== 'reported');
  const installsThrough = installDays[0]?.date ?? null;
  const isStale = (installsThrough ?? '') < isoDaysAgo(STALE_INSTALLS_DAYS, now);
  const installs7d = sumFrom(installDays, weekStart);
  const revenue7d = sumFrom(pricedDays, weekStart);
  const coveredDays = installDays.filter(({ date }) => date >= weekStart).length;
  const subscriptionRevenue = rows.flatMap((row) => row.subscription_revenue ?? []);
  return {
    freshThrough: newest.metric_date,
    downloads7d: installs7d,
    downloads30d: sumFrom(installDays, ''),
    revenue7d: rounded(revenue7d, 2),
    revenue30d: rounded(sumFrom(pricedDays, ''), 2),
    subscriptionsActive: 0,
    // What is missing at the end is no fall: as many days are compared with as many.
    deltaDownloadsPct:
      isStale || !installsThrough
        ? 0
        : change(installDays, addDays(middle, -daysBetween(middle, installsThrough).length)),
    deltaRevenuePct: change(pricedDays),
    revenueTracked: pricedDays.length > 0,
    revenueUntrackedReason: null,
    installsThrough,
    installsProxyFrom: proxies.at(-1)?.date ?? null,
    installsProxyKind:
      (['sales_orders', 'store_acquisitions'] as const).find((kind) =>
        proxies.some((day) => day.kind === kind),
      ) ?? null,
    playSubscriptionRevenue30d:
      subscriptionRevenue.length > 0 ? rounded(sumOf(subscriptionRevenue), 2) : null,
    window7d: { from: weekStart, to: isoDay(now) },
    installsCoverageDays7d: coveredDays,
    revenuePerInstall7d:
      pricedDays.length > 0 && coveredDays >= MIN_COVERED_DAYS && installs7d > 0
        ? rounded(revenue7d / installs7d, 2)
        : null,
  };
}

type Figure = { date: string; value: number };
type Installs = Figure & { kind: 'reported' | 'store_acquisitions' | 'sales_orders' };

/** Of the days that have any. A hole within the reported days stays one. */
function installsOf(rows: readonly PlayDay[], listingDays: readonly ListingDay[]): Installs[] {
  const reportedThrough = rows.find((row) => reportedInstalls(row) !== null)?.metric_date ?? '';
  const acquisitions = new Map(
    listingDays.map((day) => [day.metric_date, day.store_listing_acquisitions]),
  );
  return rows.flatMap((row): Installs[] => {
    const date = row.metric_date;
    const reported = reportedInstalls(row);
    if (reported !== null) return [{ date, value: reported, kind: 'reported' }];
    if (date <= reportedThrough) return [];
    const acquired = acquisitions.get(date) ?? null;
    if (acquired !== null) return [{ date, value: acquired, kind: 'store_acquisitions' }];
    return row.sales_orders === null
      ? []
      : [{ date, value: row.sales_orders, kind: 'sales_orders' }];
  });
}

export async function getGooglePlayStoreAnalytics(
  ownerEmail: string,
  packageName: string,
  days = 7,
): Promise<GooglePlayStoreAnalytics | null> {
  const { data } = await supabase
    .from('google_play_store_performance_daily')
    .select(
      'metric_date, store_listing_acquisitions, store_listing_visitors, store_listing_conversion_rate',
    )
    .eq('owner_email', ownerEmail)
    .eq('package_name', packageName)
    .gte('metric_date', isoDaysAgo(days))
    .order('metric_date', { ascending: false });
  const newest = data[0];
  if (!newest) return null;
  const visitors = sumOf(data.map((day) => day.store_listing_visitors ?? 0));
  const rate = meanOf(data.map((day) => day.store_listing_conversion_rate ?? 0)) ?? 0;
  return {
    impressions7d: visitors,
    pageViews7d: sumOf(data.map((day) => day.store_listing_acquisitions ?? 0)),
    conversionRate7d: rounded(rate * 100, 1),
    topSources: [{ source: 'google_play_store_listing', impressions: visitors }],
    coverageDays: data.length,
    freshThrough: newest.metric_date,
  };
}
