import type { ComponentProps } from 'react';
import { AppleAdsCard, MetaAdsCard } from '#renderer/ads/app-ads-cards.tsx';
import { AdsOfApp } from '#renderer/ads/competitor-ads-tab.tsx';
import { IntelligenceView } from '#renderer/app-stores/app-intelligence/intelligence-view.tsx';

type IntelligenceViewProps = ComponentProps<typeof IntelligenceView>;

const ADS: IntelligenceViewProps['ads'] = {
  inShort: ({ appId, country, onViewAds }) => (
    <>
      <AppleAdsCard appId={appId} onViewAds={onViewAds} />
      <MetaAdsCard appId={appId} country={country} onViewAds={onViewAds} />
    </>
  ),
  all: (app) => <AdsOfApp {...app} />,
};

export const IntelligenceScreen = (props: Omit<IntelligenceViewProps, 'ads'>) => (
  <IntelligenceView {...props} ads={ADS} />
);
