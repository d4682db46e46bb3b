/** What one build's store tells of it. */

import { Database } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useDeferredValue, useState } from 'react';
import type { GooglePlayAnalyticsPayload, StoreAnalyticsPayload } from '#bridge/local-data.ts';
import type { DailyFigure } from '#common/periods.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import {
  formatCompact,
  formatPercent,
  formatShortUsd,
  formatUsd,
  formatUsdTick,
} from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { PeriodNote } from '../period-note.tsx';
import {
  appStorePeriods,
  FROM_SEARCH_AND_BROWSE,
  figureTile,
  googlePlayPeriods,
} from '../store-figures.ts';
import { type DailyMetric, DailyMetrics } from './daily-metrics.tsx';
import { useGooglePlayAnalytics, useStoreAnalytics } from './queries.ts';

// They bring the chart library along, which the figures above them don't wait for.
const AppStoreAcquisition = lazy(async () => ({
  default: (await import('../asc-analytics-overview.tsx')).AcquisitionCard,
}));
const GooglePlayAcquisition = lazy(async () => ({
  default: (await import('../google-play-analytics-overview.tsx')).AcquisitionCard,
}));

type StorePanelProps = {
  app: UserApp;
  rangeDays: number;
  /** Fills the local store. */
  emptyAction?: ReactNode;
};

export function AppStorePanel({ app, rangeDays, emptyAction }: StorePanelProps) {
  const figures = useStoreAnalytics(app.store_app_id, rangeDays);
  return (
    <QueryView
      query={figures}
      failure="Your App Store figures did not load"
      isEmpty={({ cacheAvailable }) => !cacheAvailable}
      empty={<NoFigures platform="apple" isLive={app.is_live} action={emptyAction} />}
    >
      {(data) => (
        <>
          <PeriodNote
            provider="app_store_connect"
            periods={appStorePeriods(data)}
            missing={data.missing}
          />
          <DailyMetrics metrics={appStoreMetrics(data)} />
          <Rest
            countries={
              <Countries
                countries={data.countries}
                total={data.downloads?.value ?? 0}
                hasProceeds
              />
            }
          >
            <AppStoreAcquisition {...data} />
          </Rest>
        </>
      )}
    </QueryView>
  );
}

export function GooglePlayPanel({ app, rangeDays, emptyAction }: StorePanelProps) {
  const figures = useGooglePlayAnalytics(app.store_app_id, rangeDays);
  return (
    <QueryView
      query={figures}
      failure="Your Google Play figures did not load"
      isEmpty={({ cacheAvailable }) => !cacheAvailable}
      empty={<NoFigures platform="google" isLive={app.is_live} action={emptyAction} />}
    >
      {(data) => (
        <>
          <PeriodNote
            provider="google_play"
            periods={googlePlayPeriods(data)}
            missing={data.missing}
          />
          <DailyMetrics metrics={googlePlayMetrics(data)} />
          <Rest
            countries={
              <Countries
                countries={data.countries.map(({ country, installs }) => ({
                  country,
                  downloads: installs,
                }))}
                total={data.installs?.value ?? 0}
              />
            }
          >
            <GooglePlayAcquisition {...data} />
          </Rest>
        </>
      )}
    </QueryView>
  );
}

/** What lies below the chart is drawn after it. */
function Rest({ countries, children }: { countries: ReactNode; children: ReactNode }) {
  const isDue = useDeferredValue(true, false);
  return (
    isDue && (
      <div className="mt-2 grid items-start gap-x-4 gap-y-6 lg:grid-cols-2">
        {countries}
        <DashboardSection title="Acquisition">
          <Suspense fallback={<Skeleton className="h-80" />}>{children}</Suspense>
        </DashboardSection>
      </div>
    )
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

const pointsOf = (figure: DailyFigure | null) => figure?.series ?? [];

const appStoreMetrics = ({
  downloads,
  proceeds,
  impressions,
  page_views: pageViews,
}: StoreAnalyticsPayload): DailyMetric[] => [
  {
    key: 'downloads',
    ...figureTile(downloads),
    label: 'Downloads',
    points: pointsOf(downloads),
    title: 'Downloads a day',
    emptyLabel: 'downloads',
  },
  {
    key: 'proceeds',
    ...figureTile(proceeds, formatShortUsd),
    label: 'Proceeds',
    points: pointsOf(proceeds),
    title: 'Proceeds a day, US dollars',
    formatTick: formatUsdTick,
    formatExact: formatUsd,
    emptyLabel: 'proceeds',
  },
  {
    key: 'impressions',
    ...figureTile(impressions, formatCompact, FROM_SEARCH_AND_BROWSE),
    label: 'Impressions',
    points: pointsOf(impressions),
    title: 'Impressions a day',
    emptyLabel: 'impressions',
  },
  {
    key: 'page_views',
    ...figureTile(pageViews, formatCompact, FROM_SEARCH_AND_BROWSE),
    label: 'Page views',
    points: pointsOf(pageViews),
    title: 'Product page views a day',
    emptyLabel: 'page views',
  },
];

function googlePlayMetrics(data: GooglePlayAnalyticsPayload): DailyMetric[] {
  const { installs, listing_visitors: visitors, listing_acquisitions: acquisitions } = data;
  const conversions = pointsOf(visitors).flatMap(({ date, value: seen }, place) => {
    const won = acquisitions?.series[place]?.value ?? null;
    return seen && won !== null ? { date, value: Math.min(1, won / seen) } : [];
  });
  return [
    {
      key: 'downloads',
      ...figureTile(installs),
      label: 'Installs',
      points: pointsOf(installs),
      title: 'Installs a day',
      emptyLabel: 'installs',
    },
    {
      key: 'listing_visitors',
      ...figureTile(visitors),
      label: 'Listing visitors',
      points: pointsOf(visitors),
      title: 'Listing visitors a day',
      emptyLabel: 'listing visitors',
    },
    {
      key: 'conversion',
      label: 'Conversion',
      value: data.conversion_rate === null ? '—' : formatPercent(data.conversion_rate, 1),
      delta: null,
      hint: 'Acquisitions ÷ listing visitors',
      points: conversions,
      title: 'Conversion by day',
      formatTick: (value) => formatPercent(value, 0),
      formatExact: (value) => formatPercent(value, 1),
      emptyLabel: 'conversion',
    },
  ];
}

type CountriesProps = {
  countries: readonly { country: string; downloads: number; proceeds?: number }[];
  /** Of the whole world; some downloads have no country. */
  total: number;
  hasProceeds?: boolean;
};

const FIRST_COUNTRIES = 10;
/** So few more aren't worth a button. */
const SHORT_REST = 2;

function Countries({ countries, total, hasProceeds = false }: CountriesProps) {
  const [isWhole, setIsWhole] = useState(false);
  const rest = countries.length - FIRST_COUNTRIES;
  const hidden = isWhole || rest <= SHORT_REST ? 0 : rest;
  if (countries.length === 0) return null;
  return (
    <DashboardTablePanel
      title="Countries"
      footer={
        hidden > 0 && (
          <Button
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
      <DataTable
        columns={[
          {
            title: 'Country',
            cell: ({ country }) => (
              <span className="flex items-center gap-2">
                <CountryFlag code={country} className="h-[1.2em] w-[1.8em]" />
                {countryDisplayName(country)}
                <span className="text-caption text-muted uppercase">{country}</span>
              </span>
            ),
          },
          {
            title: hasProceeds ? 'Downloads' : 'Installs',
            numeric: true,
            cell: ({ downloads }) => <ShortFigure value={downloads} />,
          },
          {
            title: 'Share',
            numeric: true,
            cell: ({ downloads }) => formatPercent(total > 0 ? downloads / total : 0, 1),
          },
          hasProceeds && {
            title: 'Proceeds',
            numeric: true,
            cell: ({ proceeds }) => formatUsd(proceeds),
          },
        ]}
        rows={countries.slice(0, countries.length - hidden)}
        keyOf={({ country }) => country}
      />
    </DashboardTablePanel>
  );
}
