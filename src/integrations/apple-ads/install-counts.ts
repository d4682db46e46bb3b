/** Installs by how they came about: what Apple Ads call each kind, and the columns that keep them. */

import type { AppleAdsInstallBreakdown } from '#common/ads-payloads.ts';
import { type LooseRecord, pickNumber } from '#common/loose-values.ts';

const INSTALL_COUNTS = [
  {
    field: 'installsTapThrough',
    column: 'installs_tap_through',
    keys: ['tapInstalls', 'latOffInstalls', 'installsTapThrough'],
  },
  {
    field: 'installsViewThrough',
    column: 'installs_view_through',
    keys: ['viewInstalls', 'latOnInstalls', 'installsViewThrough'],
  },
  {
    field: 'newDownloadsTotal',
    column: 'new_downloads_total',
    keys: ['totalNewDownloads', 'newDownloads'],
  },
  {
    field: 'redownloadsTotal',
    column: 'redownloads_total',
    keys: ['totalRedownloads', 'redownloads'],
  },
  {
    field: 'newDownloadsTapThrough',
    column: 'new_downloads_tap_through',
    keys: ['tapNewDownloads', 'newDownloadsTapThrough'],
  },
  {
    field: 'redownloadsTapThrough',
    column: 'redownloads_tap_through',
    keys: ['tapRedownloads', 'redownloadsTapThrough'],
  },
  {
    field: 'newDownloadsViewThrough',
    column: 'new_downloads_view_through',
    keys: ['viewNewDownloads', 'newDownloadsViewThrough'],
  },
  {
    field: 'redownloadsViewThrough',
    column: 'redownloads_view_through',
    keys: ['viewReDownloads', 'redownloadsViewThrough'],
  },
  {
    field: 'preOrdersTotal',
    column: 'pre_orders_total',
    keys: ['totalPreOrdersPlaced', 'preOrdersTotal'],
  },
  {
    field: 'preOrdersTapThrough',
    column: 'pre_orders_tap_through',
    keys: ['tapPreOrdersPlaced', 'preOrdersTapThrough'],
  },
  {
    field: 'preOrdersViewThrough',
    column: 'pre_orders_view_through',
    keys: ['viewPreOrdersPlaced', 'preOrdersViewThrough'],
  },
] as const satisfies readonly {
  field: keyof AppleAdsInstallBreakdown;
  column: string;
  keys: readonly string[];
}[];

export function breakdownOf(
  count: (entry: (typeof INSTALL_COUNTS)[number]) => number,
): AppleAdsInstallBreakdown {
  const counts = {} as AppleAdsInstallBreakdown;
  for (const entry of INSTALL_COUNTS) counts[entry.field] = count(entry);
  return counts;
}

export const EMPTY_APPLE_ADS_INSTALL_BREAKDOWN: Readonly<AppleAdsInstallBreakdown> = breakdownOf(
  () => 0,
);

export function parseAppleAdsInstallBreakdown(
  sources: readonly (LooseRecord | null)[],
): AppleAdsInstallBreakdown {
  return breakdownOf(({ keys }) => pickNumber(sources, keys));
}

export function sumInstallBreakdown(
  one: AppleAdsInstallBreakdown,
  other: AppleAdsInstallBreakdown,
): AppleAdsInstallBreakdown {
  return breakdownOf(({ field }) => one[field] + other[field]);
}

type InstallColumn = (typeof INSTALL_COUNTS)[number]['column'];

export const INSTALL_COLUMNS: readonly InstallColumn[] = INSTALL_COUNTS.map(({ column }) => column);

export type InstallMetricsColumns = Record<InstallColumn, number> & {
  avg_cpm: number | null;
  conversion_rate_tap_through: number | null;
};

/** The columns in which the Apple Ads tables keep a row's breakdown. */
export function appleAdsInstallBreakdownDbFields(
  row: AppleAdsInstallBreakdown & {
    avgCpm?: number | null;
    conversionRateTapThrough?: number | null;
  },
): InstallMetricsColumns {
  const counts = {} as Record<InstallColumn, number>;
  for (const { field, column } of INSTALL_COUNTS) counts[column] = row[field];
  return {
    ...counts,
    avg_cpm: row.avgCpm ?? null,
    conversion_rate_tap_through: row.conversionRateTapThrough ?? null,
  };
}
