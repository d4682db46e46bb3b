/** One Google Play package's figures: who saw its listing, what came of it, where and through what. */

import { Database } from 'lucide-react';
import type { ReactNode } from 'react';
import type { GooglePlayAnalyticsPayload } from '#bridge/local-data.ts';
import { dailyRows, rateOfFigures } from '#common/periods.ts';
import { EmptyNote, KpiStrip, type KpiStripItem } from '#renderer/ui/card-primitives.tsx';
import { formatCompact, formatNumber, formatPercent } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { OverviewSkeleton } from './overview-skeleton.tsx';
import { PeriodNote } from './period-note.tsx';
import { useGooglePlayAnalytics } from './store-analytics/queries.ts';
import {
  BreakdownCard,
  CARD_HEIGHT,
  ChannelBody,
  columnSum,
  FunnelBars,
  GeoCard,
  TabbedCard,
  TrendCard,
  type TrendMetric,
} from './store-cards.tsx';
import { figureTile, googlePlayPeriods } from './store-figures.ts';

type GooglePlayStoreAnalyticsViewProps = {
  packageName: string;
  appName: string | null;
  rangeDays: number;
  /** Fills the store when it has nothing yet. */
  emptyAction: ReactNode;
};

export function GooglePlayStoreAnalyticsView({
  packageName,
  appName,
  rangeDays,
  emptyAction,
}: GooglePlayStoreAnalyticsViewProps) {
  const figures = useGooglePlayAnalytics(packageName, rangeDays);
  return (
    <QueryView
      query={figures}
      loading={<OverviewSkeleton />}
      failure="Your Google Play figures did not load"
      isEmpty={({ cacheAvailable }) => !cacheAvailable}
      empty={
        <PageEmptyState
          icon={Database}
          title="No local Google Play data yet"
          description={`Run Google Play Reports + Vitals sync for ${appName || packageName} to populate installs, store listing metrics, traffic sources, and quality vitals.`}
        >
          {emptyAction}
        </PageEmptyState>
      }
    >
      {(data) => <GooglePlayAnalyticsOverview data={data} />}
    </QueryView>
  );
}

export function GooglePlayAnalyticsOverview({ data }: { data: GooglePlayAnalyticsPayload }) {
  const { listing_visitors, listing_acquisitions, installs } = data;
  const countries = data.countries.map(({ country, installs: downloads }) => ({
    country,
    downloads,
  }));
  return (
    <div className="grid gap-4">
      <PeriodNote provider="google_play" periods={googlePlayPeriods(data)} missing={data.missing} />
      <KpiStrip items={keyFigures(data)} loading={false} />
      <div className="grid gap-4 lg:grid-cols-2">
        <AcquisitionCard {...data} />
        <BreakdownCard
          countries={countries}
          sources={data.trafficSources.map(({ label, visitors, acquisitions }) => ({
            key: label,
            label,
            value: visitors,
            display: formatCompact(visitors),
            secondary: acquisitions,
          }))}
          captions={{ country: 'Installs', source: 'Visitors', sourcePart: 'Acquisitions' }}
        />
        <GeoCard countries={countries} unit="installs" className="lg:col-span-2" />
      </div>
      <TrendCard
        series={dailyRows({ listing_visitors, listing_acquisitions, installs })}
        totals={{
          listing_visitors: listing_visitors?.value ?? 0,
          listing_acquisitions: listing_acquisitions?.value ?? 0,
          installs: installs?.value ?? 0,
        }}
        metrics={TREND_METRICS}
      />
    </div>
  );
}

const TREND_METRICS: readonly TrendMetric<
  'listing_visitors' | 'listing_acquisitions' | 'installs'
>[] = [
  { key: 'listing_visitors', label: 'Listing visitors' },
  { key: 'listing_acquisitions', label: 'Store acquisitions' },
  { key: 'installs', label: 'Device installs' },
];

export function keyFigures(data: GooglePlayAnalyticsPayload): KpiStripItem[] {
  const { acquire } = funnelRates(data);
  return [
    { key: 'listing_visitors', label: 'Listing visitors', ...figureTile(data.listing_visitors) },
    {
      key: 'listing_acquisitions',
      label: 'Store acquisitions',
      ...figureTile(data.listing_acquisitions),
    },
    {
      key: 'conversion',
      label: 'Conversion',
      value: data.conversion_rate === null ? '—' : formatPercent(data.conversion_rate, 2),
      delta: null,
      hint: 'Acquisitions ÷ listing visitors',
    },
    { key: 'installs', label: 'Device installs', ...figureTile(data.installs) },
    {
      key: 'dropoff',
      label: 'Drop-off',
      value: formatPercent(acquire === null ? null : Math.max(0, 1 - acquire), 1),
      delta: null,
      hint: 'Visitors that did not convert',
    },
    {
      key: 'uninstalls',
      label: 'Uninstalls',
      ...figureTile(data.uninstalls),
      isBetterLow: true,
    },
    {
      key: 'users',
      label: 'Daily users',
      // Zero would say that nobody uses the app.
      value: data.daily_users === null ? '—' : formatCompact(Math.round(data.daily_users)),
      delta: null,
      hint: 'A day’s average, from the vitals sync',
    },
    {
      key: 'crash',
      label: 'Crash rate',
      value: data.crash_rate === null ? '—' : formatPercent(data.crash_rate, 2),
      delta: null,
      hint: 'A day’s average, from the vitals sync',
    },
  ];
}

type Figures = Pick<
  GooglePlayAnalyticsPayload,
  'listing_visitors' | 'listing_acquisitions' | 'installs'
>;

/** A device can install what its user has acquired before, so installs may exceed acquisitions. */
export const funnelRates = ({
  listing_visitors: visitors,
  listing_acquisitions: acquisitions,
  installs,
}: Figures) => ({
  acquire: rateOfFigures(acquisitions, visitors),
  install: rateOfFigures(installs, acquisitions) ?? rateOfFigures(installs, visitors),
});

export function AcquisitionCard(data: GooglePlayAnalyticsPayload) {
  const { trafficSources, searchTerms } = data;
  const { acquire, install } = funnelRates(data);
  return (
    <TabbedCard
      name="Acquisition"
      className={CARD_HEIGHT}
      tabs={[
        {
          value: 'channel',
          label: 'Channel',
          trailing: trafficSources.length > 0 && (
            <>
              <ShortFigure value={columnSum(trafficSources, 'visitors')} /> visitors
            </>
          ),
          content: (
            <ChannelBody
              sources={trafficSources.map(({ label, visitors }) => ({
                key: label,
                label,
                value: visitors,
              }))}
              emptyNote="Source breakdown appears after store performance sync."
            />
          ),
        },
        {
          value: 'funnel',
          label: 'Funnel',
          trailing: `${formatPercent(acquire, 1)} acquire · ${formatPercent(install, 1)} install`,
          content: (
            <FunnelBars
              steps={[
                ['Listing visitors', data.listing_visitors],
                ['Store acquisitions', data.listing_acquisitions],
                ['Device installs', data.installs],
              ]}
            />
          ),
        },
        {
          value: 'search',
          label: 'Search',
          trailing: 'Play Store queries',
          content: <SearchBody terms={searchTerms} />,
        },
      ]}
    />
  );
}

function SearchBody({ terms }: { terms: GooglePlayAnalyticsPayload['searchTerms'] }) {
  if (terms.length === 0) {
    return <EmptyNote>Search terms appear after store performance sync.</EmptyNote>;
  }
  return (
    <Table containerClassName="max-h-70">
      <DataTable
        columns={[
          {
            title: 'Search term',
            className: 'w-full max-w-0 truncate',
            cell: ({ label }) => <span title={label}>{label}</span>,
          },
          { title: 'Visitors', numeric: true, cell: ({ visitors }) => formatNumber(visitors) },
          {
            title: 'Acquisitions',
            numeric: true,
            cell: ({ acquisitions }) => formatNumber(acquisitions),
          },
          {
            title: 'Conversion',
            numeric: true,
            cell: ({ conversion_rate: rate }) => formatPercent(rate, 1),
          },
        ]}
        rows={terms}
        keyOf={({ label }) => label}
      />
    </Table>
  );
}
