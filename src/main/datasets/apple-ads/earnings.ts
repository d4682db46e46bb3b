/** What Apple Ads cost and earned at one level, from what the syncs have stored of both. */

import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import type { DayWindow } from '#common/days.ts';
import type { Figure } from '#common/periods.ts';
import { joinRevenue } from '#integrations/apple-ads/level-revenue.ts';
import type { MetricLevel } from '#integrations/apple-ads/report-rows.ts';
import type { StoreReader } from '#main/databases/store-reader.ts';
import { readKeptShares, readSegmentRevenue } from '#main/datasets/revenuecat/attribution.ts';
import { type AdsCampaign, adsWindow, readAdsCampaigns, readAdsEntities } from './entities.ts';

type Wanted = {
  days: number;
  from?: string | undefined;
  to?: string | undefined;
  /** Of one app alone. */
  appId?: string | null;
  /** Without the trend and the kinds of installs. */
  isBrief?: boolean;
};

type Earnings = Pick<Figure, 'days' | 'asked'> & {
  /** The days that both are known of. */
  window: DayWindow;
  /** Highest spend first. */
  rows: AdsPerformanceRow[];
  warnings: string[];
};

export function readAdsEarnings(
  store: StoreReader,
  level: MetricLevel,
  { appId, isBrief = false, ...period }: Wanted,
): Earnings {
  const { window, days, asked, stopped } = adsWindow(store, period);
  const campaigns = readAdsCampaigns(store, window);
  const isOther = ({ appAdamId }: AdsCampaign) => appAdamId !== null && appAdamId !== appId;
  const others = appId ? [...campaigns.values()].filter(isOther) : [];
  const wanted = { window, campaigns, others: others.map(({ campaignId }) => campaignId), isBrief };
  const joined = joinRevenue(level, readAdsEntities(store, level, wanted), {
    campaigns,
    segments: (name) =>
      readSegmentRevenue(store, name, window).filter(({ projectId }) => !stopped.has(projectId)),
    kept: readKeptShares(store, window),
    byCountry: () => readAdsEntities(store, 'campaign_country', wanted),
  });
  const names = [...stopped.values()].join(', ');
  return {
    window,
    days,
    asked,
    rows: joined.rows.sort((one, other) => other.spend - one.spend),
    warnings: [
      ...(names
        ? [`RevenueCat's figures of ${names} don't reach these days: their revenue is unknown.`]
        : []),
      ...joined.warnings,
    ],
  };
}
