/**
 * What the local data view shows of each dataset. Sidebar and command palette offer the datasets that
 * have a panel here.
 */

import type { ReactNode } from 'react';
import type { AdNetwork } from '#common/ad-connections.ts';
import { LOCAL_DATASETS } from '#common/datasets.ts';
import type { DatasetPanelProps } from '#renderer/app-stores/local-data/panel-header.tsx';
import type { SeoPlace } from '#renderer/seo/workspace/context.tsx';
import { lazyScreen } from '#renderer/ui/screen.tsx';
import { placeActions } from '../use-place.ts';

type DatasetPanel = (offered: DatasetPanelProps) => ReactNode;

export const RevenueCatPanel: DatasetPanel = lazyScreen(
  async () =>
    (await import('#renderer/app-stores/revenuecat-dashboard.tsx')).RevenueCatLocalDataPanel,
  (offered) => offered,
);

const networkPanel = (network: AdNetwork): DatasetPanel =>
  lazyScreen(
    async () => (await import('#renderer/ads/intelligence-screen/network-view.tsx')).NetworkAdsView,
    (offered) => ({ ...offered, network }),
  );

/** By the dataset's id. */
export const DATASET_PANELS: Readonly<Record<string, DatasetPanel>> = {
  revenuecat: RevenueCatPanel,
  'asc-analytics': lazyScreen(
    async () =>
      (await import('#renderer/app-stores/local-data/asc-analytics-panel.tsx')).AscAnalyticsPanel,
    (offered) => offered,
  ),
  'apple-ads': lazyScreen(
    async () => (await import('#renderer/ads/intelligence-screen/ads-view.tsx')).AdsView,
    (offered) => offered,
  ),
  'meta-ads': networkPanel('meta_ads'),
  'tiktok-ads': networkPanel('tiktok_ads'),
  'google-play': lazyScreen(
    async () =>
      (await import('#renderer/app-stores/local-data/google-play-panel.tsx')).GooglePlayLocalPanel,
    (offered) => offered,
  ),
  'seo-growth': lazyScreen(
    async () =>
      (await import('#renderer/seo/local-data/seo-growth-panel.tsx')).SeoGrowthLocalDataPanel,
    (offered) => ({ ...offered, onOpenSeo: (place: SeoPlace) => placeActions.goTo('seo', place) }),
  ),
};

export const OFFERED_DATASETS = LOCAL_DATASETS.filter(({ id }) =>
  Object.hasOwn(DATASET_PANELS, id),
);
