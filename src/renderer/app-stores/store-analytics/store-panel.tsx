/** What one build's store tells of it. */

import { Database } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useDeferredValue, useState } from 'react';
import type { GooglePlayAnalyticsPayload, StoreAnalyticsPayload } from '#bridge/local-data.ts';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatCompact, formatUsd } from '#renderer/ui/formatters.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { formatShortUsd, formatUsdTick } from '#renderer/ui/money.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { PeriodNote } from '../period-note.tsx';
import { fmtPct, periodChange, sourceNote, storeDays, sumDelta } from '../store-figures.ts';
import { type DailyMetric, DailyMetrics } from './daily-metrics.tsx';
import { useGooglePlayAnalytics, useStoreAnalytics } from './queries.ts';

// They bring the chart library along, which the figures above them don't wait for.
const AppStoreAcquisition = lazy(async () => ({
  default: (await import('../asc-analytics-overview.tsx')).AcquisitionCard,
}));
const GooglePlayAcquisition = lazy(async () => ({
  default: (await import('../google-play-analytics-overview.tsx')).AcquisitionCard,
}));

type AppleStoreAnalyticsProps = {
  app: UserApp;
  storePlatform?: StorePlatform;
  rangeDays: number;
  /** Fills the local store. */
  emptyAction?: ReactNode;
};

export function AppleStoreAnalytics({
  app,
  storePlatform = 'apple',
  rangeDays,
  emptyAction,
}: AppleStoreAnalyticsProps) {
  const isApple = storePlatform === 'apple';
  const figures = useStoreAnalytics(app.store_app_id, rangeDays);
  const { data: before } = useStoreAnalytics(app.store_app_id, rangeDays, 1);
  const listing = useGooglePlayAnalytics(isApple ? null : app.store_app_id, rangeDays);
  // What lies below the chart is drawn after it.
  const isRestDue = useDeferredValue(Boolean(figures.data), false);
  return (
    <QueryView
      query={figures}
      failure={`Your ${platformLabel(storePlatform)} figures did not load`}
      isEmpty={({ cacheAvailable }) => !cacheAvailable}
      empty={<NoFigures platform={storePlatform} isLive={app.is_live} action={emptyAction} />}
    >
      {(data) => (
        <>
          <PeriodNote provider={isApple ? 'app_store_connect' : 'google_play'} {...data} />
          <DailyMetrics
            metrics={
              isApple
                ? appStoreMetrics(data, before)
                : googlePlayMetrics(data, before, listing.data)
            }
          />
          {isRestDue && (
            <div className="mt-2 grid items-start gap-x-4 gap-y-6 lg:grid-cols-2">
              <Countries data={data} hasProceeds={isApple} />
              <DashboardSection title="Acquisition">
                <Suspense fallback={<Skeleton className="h-80" />}>
                  {isApple ? (
                    <AppStoreAcquisition {...data} />
                  ) : (
                    <QueryView
                      query={listing}
                      loading={<Skeleton className="h-80" />}
                      failure="The store listing's figures did not load"
                      dense
                    >
                      {(visits) => <GooglePlayAcquisition {...visits} />}
                    </QueryView>
                  )}
                </Suspense>
              </DashboardSection>
            </div>
          )}
        </>
      )}
    </QueryView>
  );
}

const EMPTY = {
  apple: {
    title: 'No App Store figures for this period',
    description:
      'Sync App Store Connect to see impressions, page views, downloads and proceeds here.',
  },
  google: {
    title: 'No Google Play figures for this period',
    description: 'Sync the Play Console reports to see installs and listing visitors here.',
  },
};

type NoFiguresProps = { platform: StorePlatform; isLive: boolean; action: ReactNode };

const NoFigures = ({ platform, isLive, action }: NoFiguresProps) =>
  isLive ? (
    <EmptyState icon={Database} {...EMPTY[platform]} action={action} />
  ) : (
    <EmptyState
      icon={Database}
      title={`Not in ${platform === 'apple' ? 'the App Store' : 'Google Play'} yet`}
      description="Its figures will be here once it is."
    />
  );

type Series = 'impressions' | 'page_views' | 'downloads' | 'proceeds';

type Before = StoreAnalyticsPayload | undefined;

const COMPARED = 'The change is by day, against as many days before.';

function daily(data: StoreAnalyticsPayload, before: Before, key: Series) {
  const days = storeDays(data.series);
  const change = periodChange(data, before, key);
  const exact = Math.round(data.totals[key]).toLocaleString() + sourceNote(key);
  return {
    key,
    delta: sumDelta(change),
    hint: change === null ? exact : `${exact}. ${COMPARED}`,
    // The newest days may not be reported yet.
    points: days
      .slice(0, days.findLastIndex((day) => day[key] !== null) + 1)
      .map(({ metric_date: date, [key]: value }) => ({ date, value })),
  };
}

function appStoreMetrics(data: StoreAnalyticsPayload, before: Before): DailyMetric[] {
  const { impressions, page_views: pageViews, downloads, proceeds } = data.totals;
  return [
    {
      ...daily(data, before, 'downloads'),
      label: 'Downloads',
      value: formatCompact(downloads),
      title: 'Downloads a day',
      emptyLabel: 'downloads',
    },
    {
      ...daily(data, before, 'proceeds'),
      label: 'Proceeds',
      value: formatShortUsd(proceeds),
      title: 'Proceeds a day, US dollars',
      formatTick: formatUsdTick,
      formatExact: formatUsd,
      emptyLabel: 'proceeds',
    },
    {
      ...daily(data, before, 'impressions'),
      label: 'Impressions',
      value: formatCompact(impressions),
      title: 'Impressions a day',
      emptyLabel: 'impressions',
    },
    {
      ...daily(data, before, 'page_views'),
      label: 'Page views',
      value: formatCompact(pageViews),
      title: 'Product page views a day',
      emptyLabel: 'page views',
    },
  ];
}

type Listing = GooglePlayAnalyticsPayload | undefined;

function googlePlayMetrics(
  data: StoreAnalyticsPayload,
  before: Before,
  listing: Listing,
): DailyMetric[] {
  const { page_views: visitors, downloads } = data.totals;
  const conversions = listing?.series.flatMap(
    ({ metric_date: date, listing_visitors: seen, listing_acquisitions: won }) =>
      seen && won !== null ? { date, value: Math.min(1, won / seen) } : [],
  );
  return [
    {
      ...daily(data, before, 'downloads'),
      label: 'Installs',
      value: formatCompact(downloads),
      title: 'Installs a day',
      emptyLabel: 'installs',
    },
    {
      ...daily(data, before, 'page_views'),
      key: 'listing_visitors',
      label: 'Listing visitors',
      value: formatCompact(visitors),
      title: 'Listing visitors a day',
      emptyLabel: 'listing visitors',
    },
    {
      key: 'conversion',
      label: 'Conversion',
      value: conversions?.length ? fmtPct(listing?.totals.conversion_rate ?? 0) : '—',
      delta: null,
      hint: 'Acquisitions ÷ listing visitors',
      points: conversions ?? [],
      title: 'Conversion by day',
      formatTick: (value) => fmtPct(value, 0),
      formatExact: fmtPct,
      emptyLabel: 'conversion',
    },
  ];
}

type CountriesProps = { data: StoreAnalyticsPayload; hasProceeds: boolean };

const FIRST_COUNTRIES = 10;
/** So few more aren't worth a button. */
const SHORT_REST = 2;

function Countries({ data, hasProceeds }: CountriesProps) {
  const { totals, countries } = data;
  const [isWhole, setIsWhole] = useState(false);
  const total = totals.downloads;
  const rest = countries.length - FIRST_COUNTRIES;
  const hidden = isWhole || rest <= SHORT_REST ? 0 : rest;
  if (countries.length === 0) return null;
  return (
    <DashboardTablePanel
      title="Countries"
      footer={
        hidden > 0 && (
          <Button
            type="button"
            variant="ghost"
            size="sm"
            onClick={() => setIsWhole(true)}
            className="self-center"
          >
            Show {hidden} more
          </Button>
        )
      }
    >
      <TableHeader>
        <TableRow>
          <TableHead>Country</TableHead>
          <TableHead className="text-right">{hasProceeds ? 'Downloads' : 'Installs'}</TableHead>
          <TableHead className="text-right">Share</TableHead>
          {hasProceeds && <TableHead className="text-right">Proceeds</TableHead>}
        </TableRow>
      </TableHeader>
      <TableBody>
        {countries.slice(0, countries.length - hidden).map(({ country, downloads, proceeds }) => (
          <TableRow key={country}>
            <TableCell>
              <span className="flex items-center gap-2">
                <CountryFlag code={country} className="h-[1.2em] w-[1.8em]" />
                {countryDisplayName(country)}
                <span className="text-caption text-muted uppercase">{country}</span>
              </span>
            </TableCell>
            <TableCell className="text-right">
              <ShortFigure value={downloads} />
            </TableCell>
            <TableCell className="text-right">
              {fmtPct(total > 0 ? downloads / total : 0)}
            </TableCell>
            {hasProceeds && <TableCell className="text-right">{formatUsd(proceeds)}</TableCell>}
          </TableRow>
        ))}
      </TableBody>
    </DashboardTablePanel>
  );
}
