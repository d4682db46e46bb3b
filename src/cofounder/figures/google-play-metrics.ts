/** What an app has sold on Google Play and how often it was seen there. */

import { googlePlayFigures, PLAY_SALES } from '#common/google-play-figures.ts';
import { keepsUp } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { cutText } from '#common/short-text.ts';
import { getGooglePlayCredentialStatus } from '#integrations/google-play/credentials.ts';
import { optional } from '#server/optional.ts';
import { type GooglePlayApp, readGooglePlayDays } from './google-play-days.ts';
import { type StoreMetrics, type StoreVisits, storeMetricsOf, visitRate } from './store-metrics.ts';

export type GooglePlayMetrics = StoreMetrics & {
  /** Whether any sales report was read: revenue that nobody imported isn't zero. */
  revenueTracked: boolean;
  /** Where it wasn't. */
  revenueUntrackedReason: string | null;
  /** The last day of sales where later ones could not be read. */
  salesEndedOn?: string | null;
  /** What subscribers were charged, before Google's share. */
  playSubscriptionRevenue30d: number | null;
  /** Of the newest days of which both are known. */
  revenuePerInstall7d: number | null;
};

const MONTH = 30;

/** Revenue is what customers paid. */
export async function getGooglePlayFigures(
  app: GooglePlayApp,
): Promise<{ metrics: GooglePlayMetrics | null; analytics: StoreVisits | null }> {
  const days = await readGooglePlayDays(app, MONTH);
  const [week, month] = [googlePlayFigures(days, 7), googlePlayFigures(days, MONTH)];
  const { installs, revenue } = week;
  // Beside the installs of this week, the sales of an earlier one would pass for this one's.
  const lastSale = installs && revenue && !keepsUp(revenue.to, installs.to) ? revenue.to : null;
  const unread = days.missing.find(({ table }) => table === PLAY_SALES)?.days ?? [];
  const revenueTracked = revenue !== null && !lastSale;
  const metrics = storeMetricsOf({
    week: { downloads: installs, revenue: revenueTracked ? revenue : null },
    month: { downloads: month.installs, revenue: revenueTracked ? month.revenue : null },
  });
  const perInstall = revenueTracked ? week.revenue_per_install : null;
  const paidBySubscribers = revenueTracked ? month.subscription_revenue?.value : null;
  const { listing_visitors: visitors, listing_acquisitions: acquisitions } = week;
  return {
    metrics: metrics && {
      ...metrics,
      revenueTracked,
      revenueUntrackedReason: revenueTracked
        ? null
        : lastSale
          ? `The newest Play sales that are known are of ${lastSale}. Play revenue since then is unknown, not $0.`
          : await optional('the Play sales sync', null, whyRevenueIsMissing(app.ownerEmail)),
      salesEndedOn: lastSale && unread.some((day) => day > lastSale) ? lastSale : null,
      playSubscriptionRevenue30d: paidBySubscribers == null ? null : rounded(paidBySubscribers, 2),
      revenuePerInstall7d: perInstall === null ? null : rounded(perInstall, 2),
    },
    analytics: visitors && {
      impressions7d: visitors.value ?? 0,
      pageViews7d: acquisitions?.value ?? 0,
      conversionRate7d: visitRate(visitors.value ?? 0, acquisitions?.value ?? 0),
      topSources: [{ source: 'google_play_store_listing', impressions: visitors.value ?? 0 }],
    },
  };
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
