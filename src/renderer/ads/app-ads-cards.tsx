/** Whether any app advertises, where, and since when: one card for each public ad library. */

import type { ReactNode } from 'react';
import { MOST_META_ADS } from '#common/ad-libraries.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDateLong, formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import {
  isAppStoreId,
  placementLabel,
  publisherLabel,
  useAppleAds,
  useMetaAds,
} from './competitor-ads.ts';

type AdsCardProps = {
  title: string;
  isLoading: boolean;
  isAdvertising: boolean;
  /** Said where the app doesn't advertise. */
  nothing: string;
  onViewAds?: (() => void) | undefined;
  /** The figures. */
  children: ReactNode;
  /** Under them. */
  details?: ReactNode;
};

function AdsCard(props: AdsCardProps) {
  const { title, isLoading, isAdvertising, nothing, onViewAds, children, details } = props;
  if (isLoading) return <Skeleton className="h-28" />;
  return (
    <DashboardPanel
      title={title}
      action={
        isAdvertising && (
          <>
            <Badge variant="success">Active</Badge>
            {onViewAds && (
              <Button variant="ghost" size="xs" onClick={onViewAds}>
                View all ads
              </Button>
            )}
          </>
        )
      }
      className="bg-card"
    >
      {isAdvertising ? (
        <>
          <MetricStrip className="rounded-none border-0 bg-transparent">{children}</MetricStrip>
          {details}
        </>
      ) : (
        <EmptyState tone="plain" dense title={nothing} />
      )}
    </DashboardPanel>
  );
}

type AppAdsCardProps = {
  /** The store's. */
  appId: string;
  onViewAds?: () => void;
};

/** Nothing where the app isn't in the App Store, or Apple doesn't answer. */
export function AppleAdsCard({ appId, onViewAds }: AppAdsCardProps) {
  const { data, isError, isLoading } = useAppleAds(appId);
  if (!isAppStoreId(appId) || isError) return null;
  const { isAdvertising = false, totalAds, countries = [], placements = {} } = data?.summary ?? {};
  const places = Object.keys(placements).map(placementLabel);
  return (
    <AdsCard
      title="Apple Ads"
      nothing="No Apple ads found for this period."
      {...{ isLoading, isAdvertising, onViewAds }}
      details={
        countries.length > 0 && (
          <ul className="flex flex-wrap gap-1.5 border-t border-border px-4 py-2">
            {countries.map(({ code, adCount }) => (
              <li key={code}>
                <Badge variant="outline">
                  <CountryFlag code={code} />
                  {code} ×{adCount}
                </Badge>
              </li>
            ))}
          </ul>
        )
      }
    >
      <KpiTile label="Ads" value={formatNumber(totalAds)} />
      <KpiTile label="Countries" value={countries.length} />
      <KpiTile
        label="Placements"
        value={places.length}
        meta={places.join(', ')}
        title={places.join(', ')}
      />
      <KpiTile
        label="Last seen"
        value={formatDateLong(data?.summary.lastImpressionDate)}
        meta={`First seen ${formatDateLong(data?.summary.firstImpressionDate)}`}
      />
    </AdsCard>
  );
}

/** Nothing where Meta's library can't be read. */
export function MetaAdsCard({
  appId,
  country = 'us',
  onViewAds,
}: AppAdsCardProps & { country?: string }) {
  const { data, isError, isLoading } = useMetaAds(appId, country, 'ACTIVE');
  if (isError) return null;
  const ads = data?.ads ?? [];
  const pages = [...new Set(ads.map(({ pageName }) => pageName ?? data?.pageName ?? ''))];
  const platforms = [...new Set(ads.flatMap((ad) => ad.platforms))];
  const started = ads.flatMap(({ deliveryStartTime }) => deliveryStartTime ?? []).sort();
  return (
    <AdsCard
      title="Meta Ads"
      isLoading={isLoading}
      isAdvertising={ads.length > 0}
      nothing="No Meta ads found for this app."
      onViewAds={onViewAds}
    >
      <KpiTile
        label="Ads"
        value={`${formatNumber(ads.length)}${ads.length < MOST_META_ADS ? '' : '+'}`}
        meta={`${formatNumber(ads.filter(({ active }) => active).length)} active`}
      />
      <KpiTile label="Pages" value={pages.length} meta={pages[0]} />
      <KpiTile
        label="Platforms"
        value={platforms.length}
        meta={platforms.slice(0, 3).map(publisherLabel).join(', ')}
      />
      <KpiTile
        label="Last seen"
        value={formatDateLong(started.at(-1))}
        meta={started[0] && `First ${formatDateLong(started[0])}`}
      />
    </AdsCard>
  );
}
