/** The ads of the apps that compete with one of the owner's, and of that one too. */

import { Megaphone } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  type AppleRepositoryAd,
  META_AD_STATUSES,
  type MetaAdStatus,
  type MetaLibraryAd,
  MOST_META_ADS,
  NO_META_READER,
} from '#common/ad-libraries.ts';
import { counted } from '#common/counted.ts';
import { sumOf } from '#common/figures.ts';
import { useCompetitors } from '#renderer/app-stores/competitors/queries.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { resolveTrendsAppId } from '#renderer/data/hosted-api/store-data.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, ErrorState, Skeleton } from '#renderer/ui/states.tsx';
import { AppleGridCard, MetaGridCard } from './competitor-ad-card.tsx';
import { AppleAdDetailDialog, MetaAdDetailDialog } from './competitor-ad-details.tsx';
import { isAppStoreId, useAppleAds, useMetaAds } from './competitor-ads.ts';

const GRID = 'grid gap-3 sm:grid-cols-2 lg:grid-cols-4';
const PLACEHOLDERS = Array.from({ length: 8 }, (_, index) => index);

type AppAdsTabProps = {
  userId: string;
  /** Whose watch list names the competitors. */
  app: UserApp;
  builds: readonly UserApp[];
  /** The storefront in which Meta's ads are looked for. */
  country: string;
};

export function AppAdsTab({ userId, app, builds, country }: AppAdsTabProps) {
  const competitors = useCompetitors({ userId, appId: app.id });
  const [chosen, setChosen] = useState<string | null>(null);
  return (
    <QueryView
      query={competitors}
      loading={<AdPlaceholders />}
      failure="Failed to load competitors"
    >
      {(watched) => {
        const apps = [
          ...watched.map((one) => ({
            value: one.competitor_store_app_id,
            label: one.name,
          })),
          ...builds.map((build) => ({
            value: resolveTrendsAppId(build, normalizePlatform(build.platform)),
            label: `${build.app_name} (yours)`,
          })),
        ].filter(({ value }) => value !== '');
        const shown = apps.find(({ value }) => value === chosen) ?? apps[0];
        return shown ? (
          <AdsOfApp
            key={shown.value}
            appId={shown.value}
            country={country}
            picker={
              <Choice
                size="sm"
                aria-label="App"
                options={apps}
                value={shown.value}
                onChange={setChosen}
              />
            }
          />
        ) : (
          <EmptyState
            tone="plain"
            icon={Megaphone}
            title="No app to look at"
            description="Add one under Competitors: the ads that it runs will stand here."
          />
        );
      }}
    </QueryView>
  );
}

type Source = 'all' | 'meta' | 'apple';

const STATUS_LABELS: Readonly<Record<MetaAdStatus, string>> = {
  ACTIVE: 'Meta · Active',
  ALL: 'Meta · All',
  INACTIVE: 'Meta · Inactive',
};

const NOTHING_FOUND: Readonly<Record<Source, string>> = {
  all: 'No ads found for this app',
  meta: 'No Meta ads found for this app',
  apple: 'No Apple ads found for this period',
};

type AdsOfAppProps = {
  /** The store's. */
  appId: string;
  country: string;
  /** Leads to the ads of others. */
  picker?: ReactNode;
};

export function AdsOfApp({ appId, country, picker }: AdsOfAppProps) {
  const [source, setSource] = useState<Source>('all');
  const [status, setStatus] = useState<MetaAdStatus>('ACTIVE');
  const [storefront, setStorefront] = useState('all');
  const isApple = isAppStoreId(appId);
  const apple = useAppleAds(appId);
  const meta = useMetaAds(appId, country, status);
  const isMetaShown = source !== 'apple';
  const isAppleShown = source !== 'meta' && isApple;
  const shown = [...(isMetaShown ? [meta] : []), ...(isAppleShown ? [apple] : [])];

  const storefronts = apple.data?.summary.countries ?? [];
  const metaAds = (isMetaShown && meta.data?.ads) || [];
  const appleAds = ((isAppleShown && apple.data?.ads) || []).filter(
    (ad) => storefront === 'all' || ad.countryOrRegion === storefront,
  );
  const count = metaAds.length + appleAds.length;
  const isLoading = shown.some((query) => query.isPending);
  const metaCount = meta.data?.ads.length;
  const mayBeMore = (metaCount ?? 0) >= MOST_META_ADS;
  const appleCount = apple.data?.summary.totalAds;
  const known = [metaCount, appleCount].filter((one) => one !== undefined);
  const failed = shown.filter((query) => query.isError && !query.data);
  const retry = failed.some(({ error }) => !isWithoutReader(error)) && {
    onRetry: () => failed.forEach((query) => void query.refetch()),
    retrying: failed.some((query) => query.isFetching),
  };
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-wrap items-center gap-2">
        {picker}
        <SegmentedControl
          aria-label="Ad source"
          value={source}
          onValueChange={setSource}
          options={[
            {
              value: 'all',
              label: withCount(
                'All',
                isLoading || known.length === 0 ? undefined : sumOf(known),
                mayBeMore,
              ),
            },
            { value: 'meta', label: withCount('Meta', metaCount, mayBeMore) },
            ...(isApple
              ? [{ value: 'apple', label: withCount('Apple', appleCount) } as const]
              : []),
          ]}
        />
        {isMetaShown && (
          <Choice
            size="sm"
            aria-label="Meta status"
            options={META_AD_STATUSES.map((value) => ({ value, label: STATUS_LABELS[value] }))}
            value={status}
            onChange={setStatus}
          />
        )}
        {isAppleShown && storefronts.length > 1 && (
          <Choice
            size="sm"
            aria-label="Storefront"
            options={[
              { value: 'all', label: 'Apple · All EU countries' },
              ...storefronts.map(({ code, adCount }) => ({
                value: code,
                label: `${countryDisplayName(code)} (${adCount})`,
              })),
            ]}
            value={storefront}
            onChange={setStorefront}
          />
        )}
      </div>
      {isLoading ? (
        <AdPlaceholders />
      ) : count === 0 && failed[0] ? (
        <ErrorState
          title="Couldn't load ads"
          description={null}
          error={failed[0].error}
          {...retry}
        />
      ) : (
        <>
          {failed[0] && (
            <p className="flex flex-wrap items-center gap-2 text-label text-muted">
              Without {failed[0] === meta ? 'Meta’s' : 'Apple’s'} ads: {failed[0].error?.message}
              {retry && (
                <Button
                  size="xs"
                  variant="outline"
                  disabled={retry.retrying}
                  onClick={retry.onRetry}
                >
                  Try again
                </Button>
              )}
            </p>
          )}
          {count === 0 ? (
            <EmptyState dense title={NOTHING_FOUND[source]} />
          ) : (
            <AdGrid {...{ metaAds, appleAds }} />
          )}
        </>
      )}
    </div>
  );
}

const isWithoutReader = (error: Error | null) =>
  error instanceof ApiError && error.code === NO_META_READER;

const withCount = (label: string, count: number | undefined, mayBeMore = false) =>
  count === undefined ? label : `${label} ${formatNumber(count)}${mayBeMore ? '+' : ''}`;

type AdGridProps = { metaAds: readonly MetaLibraryAd[]; appleAds: readonly AppleRepositoryAd[] };

function AdGrid({ metaAds, appleAds }: AdGridProps) {
  const [metaAd, setMetaAd] = useState<MetaLibraryAd | null>(null);
  const [appleAd, setAppleAd] = useState<AppleRepositoryAd | null>(null);
  return (
    <>
      <p className="text-muted">
        {counted(metaAds.length + appleAds.length, 'ad')}
        {metaAds.length >= MOST_META_ADS && `, of Meta’s only the first ${MOST_META_ADS}`}
      </p>
      <div className={GRID}>
        {metaAds.map((ad) => (
          <MetaGridCard key={`meta-${ad.libraryId}`} ad={ad} onSelect={() => setMetaAd(ad)} />
        ))}
        {appleAds.map((ad) => (
          <AppleGridCard
            key={`apple-${ad.adId}-${ad.countryOrRegion}`}
            ad={ad}
            onSelect={() => setAppleAd(ad)}
          />
        ))}
      </div>
      {metaAd && <MetaAdDetailDialog ad={metaAd} onClose={() => setMetaAd(null)} />}
      {appleAd && <AppleAdDetailDialog ad={appleAd} onClose={() => setAppleAd(null)} />}
    </>
  );
}

const AdPlaceholders = () => (
  <div className={GRID}>
    {PLACEHOLDERS.map((place) => (
      <Skeleton key={place} className="h-100 rounded-panel" />
    ))}
  </div>
);
