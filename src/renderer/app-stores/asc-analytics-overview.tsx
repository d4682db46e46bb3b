/** One App Store app's figures: what the store showed, what came of it, where and from whom. */

import { Database } from 'lucide-react';
import type { ReactNode } from 'react';
import type { StoreAnalyticsPayload, SubscriptionMetricsPayload } from '#bridge/local-data.ts';
import { dailyRows, rateOfFigures } from '#common/periods.ts';
import { KpiStrip, type KpiStripItem } from '#renderer/ui/card-primitives.tsx';
import { formatCompact, formatPercent, formatShortUsd } from '#renderer/ui/formatters.ts';
import { PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { OverviewSkeleton } from './overview-skeleton.tsx';
import { PeriodNote } from './period-note.tsx';
import { RecentReviews } from './reviews/recent-reviews.tsx';
import { useStoreAnalytics } from './store-analytics/queries.ts';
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
import { appStorePeriods, FROM_SEARCH_AND_BROWSE, figureTile, sumDelta } from './store-figures.ts';

type AscStoreAnalyticsViewProps = {
  storeAppId: string | null;
  appName: string | null;
  rangeDays: number;
  /** Of the same app and range. */
  subscriptionData: SubscriptionMetricsPayload | null;
  /** Fills the store when it has nothing yet. */
  emptyAction: ReactNode;
};

export function AscStoreAnalyticsView({
  storeAppId,
  appName,
  rangeDays,
  subscriptionData,
  emptyAction,
}: AscStoreAnalyticsViewProps) {
  const figures = useStoreAnalytics(storeAppId, rangeDays);
  return (
    <QueryView
      query={figures}
      loading={<OverviewSkeleton />}
      failure="Your App Store figures did not load"
      isEmpty={({ cacheAvailable }) => !cacheAvailable}
      empty={
        <PageEmptyState
          icon={Database}
          title="No local store data yet"
          description={`Run App Store Connect sync (Sales & Analytics) for ${appName || 'this app'} to populate impressions, product page views, downloads and proceeds.`}
        >
          {emptyAction}
        </PageEmptyState>
      }
    >
      {(data) => (
        <AscAnalyticsOverview
          data={data}
          subscriptions={subscriptionData?.cacheAvailable ? subscriptionData : null}
        />
      )}
    </QueryView>
  );
}

type SubscriptionTotals = Pick<SubscriptionMetricsPayload['totals'], 'mrr_usd' | 'mrr_delta_pct'>;

type AscAnalyticsOverviewProps = {
  data: StoreAnalyticsPayload;
  subscriptions: SubscriptionMetricsPayload | null;
};

export function AscAnalyticsOverview({ data, subscriptions }: AscAnalyticsOverviewProps) {
  const { impressions, page_views, downloads, countries, sources } = data;
  const missing = [...data.missing, ...(subscriptions?.missing ?? [])];
  return (
    <div className="grid gap-4">
      <PeriodNote provider="app_store_connect" periods={appStorePeriods(data)} missing={missing} />
      <KpiStrip items={keyFigures(data, subscriptions?.totals ?? null)} loading={false} />
      <div className="grid gap-4 lg:grid-cols-2">
        <AcquisitionCard {...data} />
        <BreakdownCard
          countries={countries}
          sources={sources.map((source) => ({
            key: source.source,
            label: sourceLabel(source.source),
            value: source.impressions,
            display: formatCompact(source.impressions),
            secondary: source.page_views,
          }))}
          captions={{ country: 'Downloads', source: 'Impressions', sourcePart: 'Page views' }}
        />
        <GeoCard countries={countries} unit="downloads" className="lg:col-span-2" />
      </div>
      <TrendCard
        series={dailyRows({ impressions, page_views, downloads })}
        totals={{
          impressions: impressions?.value ?? 0,
          page_views: page_views?.value ?? 0,
          downloads: downloads?.value ?? 0,
        }}
        metrics={TREND_METRICS}
      />
    </div>
  );
}

const TREND_METRICS: readonly TrendMetric<'impressions' | 'page_views' | 'downloads'>[] = [
  { key: 'impressions', label: 'Impressions' },
  { key: 'page_views', label: 'Page views' },
  { key: 'downloads', label: 'Downloads' },
];

function keyFigures(
  data: StoreAnalyticsPayload,
  subTotals: SubscriptionTotals | null,
): KpiStripItem[] {
  const { impressions, page_views: pageViews, downloads, proceeds } = data;
  const viewRate = rateOfFigures(pageViews, impressions);
  const { conversion_rate: conversion, proceeds_per_impression: perImpression } = data;
  const { mrr_usd: mrr, mrr_delta_pct: mrrChange } = subTotals ?? {};
  return [
    {
      key: 'impressions',
      label: 'Impressions',
      ...figureTile(impressions, formatCompact, FROM_SEARCH_AND_BROWSE),
    },
    { key: 'proceeds', label: 'Proceeds', ...figureTile(proceeds, formatShortUsd) },
    {
      key: 'conversion',
      label: 'Conversion',
      value: conversion === null ? '—' : formatPercent(conversion, 2),
      delta: null,
      hint: 'Downloads ÷ product page views, both from everywhere',
    },
    {
      key: 'rpi',
      label: 'Proceeds / impr',
      value: perImpression === null ? '—' : formatShortUsd(perImpression),
      delta: null,
      hint: 'Proceeds ÷ impressions, both from everywhere',
    },
    {
      key: 'dropoff',
      label: 'Drop-off',
      value: formatPercent(viewRate === null ? null : Math.max(0, 1 - viewRate), 1),
      delta: null,
      hint: 'Impressions that never opened the product page',
    },
    {
      key: 'page_views',
      label: 'Page views',
      ...figureTile(pageViews, formatCompact, FROM_SEARCH_AND_BROWSE),
    },
    { key: 'downloads', label: 'Downloads', ...figureTile(downloads) },
    {
      key: 'mrr',
      label: 'MRR, proceeds',
      value: mrr === null || mrr === undefined ? '—' : formatShortUsd(mrr),
      delta: sumDelta(mrrChange ? mrrChange * 100 : null),
      hint: 'On the latest day, against the one before the period',
    },
  ];
}

/** Shorter than the names that App Store Connect gives them. */
const SOURCE_LABELS: Readonly<Record<string, string>> = {
  'app store search': 'Search',
  'app store browse': 'Browse',
  'app referrer': 'Other apps',
  'web referrer': 'Websites',
  'app clip': 'App clips',
  'institutional purchase': 'Institutions',
  unavailable: 'Unknown',
};

const sourceLabel = (source: string) => SOURCE_LABELS[source.toLowerCase()] ?? source;

export function AcquisitionCard({ appId, sources, ...figures }: StoreAnalyticsPayload) {
  const { impressions, page_views: pageViews, downloads } = figures;
  const viewRate = rateOfFigures(pageViews, impressions);
  const channel = {
    value: 'channel',
    label: 'Channel',
    trailing: sources.length > 0 && (
      <>
        <ShortFigure value={columnSum(sources, 'impressions')} /> impressions, with websites and
        apps
      </>
    ),
    content: (
      <ChannelBody
        sources={sources.map(({ source, impressions: value }) => ({
          key: source,
          label: sourceLabel(source),
          value,
        }))}
        emptyNote="Source breakdown appears after Analytics sync."
      />
    ),
  };
  const funnel = {
    value: 'funnel',
    label: 'Funnel',
    trailing: `${formatPercent(viewRate, 1)} tap · ${formatPercent(figures.conversion_rate, 1)} convert`,
    content: (
      <FunnelBars
        steps={[
          ['Impressions', impressions],
          ['Page views', pageViews],
          ['Downloads', downloads],
        ]}
      />
    ),
  };
  const reviews = {
    value: 'reviews',
    label: 'Reviews',
    trailing: 'Apple does not send individual visitors',
    content: <RecentReviews appId={appId} />,
  };
  const tabs = [channel, funnel, reviews];
  return <TabbedCard name="Acquisition" className={CARD_HEIGHT} tabs={tabs} />;
}
