/** The key figures, with one of them over time. */

import { useState } from 'react';
import type {
  AnalyticsDashboard,
  AnalyticsFigure,
  AnalyticsRange,
  OrganicReport,
} from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatCompact, formatNumber, formatPercent, formatUsd } from '#renderer/ui/formatters.ts';
import { Delta } from '#renderer/ui/states.tsx';
import { formatDuration } from '../figures.ts';
import { organicTotals } from '../organic/figures.ts';
import { TimeSeriesStack } from '../performance-charts/time-series-stack.tsx';
import { EmptyNote, StatCell, StatStrip, ViewTabs } from '../view-kit.tsx';
import { type ChartMetric, metricChart, offeredMetrics } from './chart-metrics.ts';

type KpiSectionProps = {
  dashboard: AnalyticsDashboard;
  range: AnalyticsRange;
  organic: OrganicReport | undefined;
  /** Where the posts' period begins. */
  sinceMs: number;
  /** While other figures load. */
  dimmed: boolean;
  onOpenSetup: () => void;
  /** None where nothing is filtered. */
  onClearFilters: (() => void) | null;
};

export function KpiSection({ range, sinceMs, ...shown }: KpiSectionProps) {
  const { dashboard, organic } = shown;
  const { kpis } = dashboard;
  const compared = range === 'today' ? 'vs yesterday so far' : 'vs previous period';
  const totals = organicTotals(organic, sinceMs);
  const posts = totals && totals.views + totals.posts > 0 ? totals : null;
  const refunds = kpis.refundsUsd?.value ?? 0;
  return (
    <StatStrip footer={<FigureOverTime {...shown} hasPosts={!!posts} />}>
      <StatCell
        label="Installs"
        value={formatNumber(kpis.installs.value)}
        sub={<Sub figure={kpis.installs} note={compared} />}
      />
      {kpis.subscriptions ? (
        <StatCell
          label="Subscriptions"
          value={formatNumber(kpis.subscriptions.value)}
          sub={
            <Sub
              figure={kpis.subscriptions}
              note={kpis.trials && `${formatNumber(kpis.trials.value)} trials`}
            />
          }
        />
      ) : (
        <StatCell
          label="Install → paid"
          value={formatPercent(kpis.conversion.value)}
          sub={<Sub figure={kpis.conversion} />}
        />
      )}
      <StatCell
        label="Proceeds"
        value={formatUsd(kpis.revenueUsd.value)}
        sub={
          <Sub
            figure={kpis.revenueUsd}
            note={
              kpis.grossUsd && refunds
                ? `${formatUsd(refunds)} refunded of ${formatUsd(kpis.grossUsd.value)}`
                : 'net of refunds'
            }
          />
        }
      />
      {posts ? (
        <StatCell label="Views" value={formatCompact(posts.views)} sub="Views on tracked posts" />
      ) : (
        <StatCell
          label="Active users"
          value={formatNumber(kpis.activeUsers.value)}
          sub={<Sub figure={kpis.activeUsers} />}
        />
      )}
      {posts ? (
        <StatCell
          label="Content posted"
          value={formatNumber(posts.posts)}
          sub="Tracked organic posts"
        />
      ) : (
        <StatCell
          label="Avg. session"
          value={formatDuration(kpis.avgSessionSec.value)}
          sub={<Sub figure={kpis.avgSessionSec} />}
        />
      )}
    </StatStrip>
  );
}

function Sub({ figure, note }: { figure: AnalyticsFigure; note?: string }) {
  const { change = null } = figure;
  if (change === null && !note) return <span aria-hidden>—</span>;
  return (
    <>
      {change !== null && <Delta value={change * 100} />}
      {note && <span>{note}</span>}
    </>
  );
}

type FigureOverTimeProps = Omit<KpiSectionProps, 'range' | 'sinceMs'> & {
  hasPosts: boolean;
};

function FigureOverTime({
  dashboard,
  organic,
  dimmed,
  onOpenSetup,
  onClearFilters,
  hasPosts,
}: FigureOverTimeProps) {
  const [chosen, setChosen] = useState<ChartMetric>('installs');
  const offered = offeredMetrics(dashboard, hasPosts);
  const metric = offered.find(({ value }) => value === chosen) ?? offered[0];
  const { bucket, timeZone, series } = dashboard;
  const isEmpty = series.every(
    (point) => !point.installs && !point.revenueUsd && !point.activeUsers,
  );
  if (!metric) return null;
  return (
    <div className="grid gap-2 p-4">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <h3 className="text-label text-muted">
          {metric.label} · by {bucket} ({timeZone.replaceAll('_', ' ')})
        </h3>
        <ViewTabs
          aria-label="Chart metric"
          value={metric.value}
          onValueChange={setChosen}
          options={offered.map(({ value, option }) => ({ value, label: option }))}
        />
      </div>
      {isEmpty && onClearFilters && (
        <EmptyNote
          title="Nothing matches these filters in this period."
          description={
            <Button variant="outline" size="sm" onClick={onClearFilters}>
              Clear all
            </Button>
          }
        />
      )}
      {isEmpty && !onClearFilters && (
        <EmptyNote
          title="No data in this period yet."
          description={
            <>
              Events show up here a few seconds after the app sends them.
              <Button
                variant="outline"
                size="sm"
                className="mx-auto mt-3 flex"
                onClick={() => onOpenSetup()}
              >
                Open Setup
              </Button>
            </>
          }
        />
      )}
      {!isEmpty && (
        <TimeSeriesStack
          {...metricChart(dashboard, organic, metric)}
          panelHeight={200}
          dimmed={dimmed}
          aria-label={`${metric.label} over time`}
        />
      )}
    </div>
  );
}
