/** Spend that Apple reports beside what the SDK saw of it. */

import { useState } from 'react';
import type { AnalyticsRange, RoasLevel, RoasReport, RoasRow } from '#common/analytics.ts';
import { cx } from '#renderer/ui/cx.ts';
import {
  formatCurrencyAmount,
  formatDay,
  formatDayOfWeek,
  formatNumber,
  formatUsd,
} from '#renderer/ui/formatters.ts';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { BarRowTable, ShowAll, TOP } from '../bar-row-table.tsx';
import { useAnalyticsRoas } from '../data/views.ts';
import { formatRoas } from '../figures.ts';
import { DIMMED, EmptyNote, Section, ViewTabs } from '../view-kit.tsx';
import type { SeriesPoint } from './panel-marks.tsx';
import { TimeSeriesStack } from './time-series-stack.tsx';

const LEVELS = [
  { value: 'campaign', label: 'Campaign' },
  { value: 'adgroup', label: 'Ad group' },
  { value: 'keyword', label: 'Keyword' },
] as const;

/** Nothing while Apple Ads brought and cost nothing. */
export function AppleAdsPerformance({ appId, range }: { appId: string; range: AnalyticsRange }) {
  const [level, setLevel] = useState<RoasLevel>('campaign');
  const [showsAll, setShowsAll] = useState(false);
  const query = useAnalyticsRoas(appId, range, level);
  const [latest, setLatest] = useState(query.data);
  if (query.data && query.data !== latest) setLatest(query.data);
  // The last report stays while another level doesn't load.
  const report = query.data ?? latest;
  if (!report) return <LoadFailure what="Apple Ads" query={query} />;
  const { rows, series } = report;
  if (rows.length === 0 && !series.some((day) => day.spend || day.revenueUsd)) return null;
  const label = LEVELS.find(({ value }) => value === report.level)?.label ?? report.level;
  const failure = query.isError && "Couldn't load Apple Ads.";
  const empty =
    rows.length === 0 && `No ${label.toLowerCase()}s with spend or installs in this period.`;
  return (
    <div className="grid min-w-0 gap-4 lg:grid-cols-2">
      <Section
        title="Apple Ads performance"
        description={descriptionOf(report)}
        toolbar={
          <ViewTabs
            aria-label="Apple Ads level"
            value={level}
            onValueChange={setLevel}
            options={LEVELS}
          />
        }
      >
        <BarRowTable
          className={cx('transition-opacity', query.isPlaceholderData && DIMMED)}
          head={label}
          columns={[
            { label: 'Spend', className: 'w-16 hidden sm:block' },
            { label: 'Installs', className: 'w-14' },
            { label: 'Revenue', className: 'w-16' },
            { label: 'ROAS', className: 'w-12' },
          ]}
          state={failure || empty}
          rows={rows.slice(0, showsAll ? rows.length : TOP).map((row) => barRow(report, row))}
        />
        <ShowAll count={rows.length} {...{ showsAll, setShowsAll }} />
      </Section>
      <OverTime report={report} />
    </div>
  );
}

function descriptionOf({ sdkJoin, appleAds, totals }: RoasReport): string {
  if (!sdkJoin) {
    return 'Ad group revenue needs the latest analytics service. Spend and installs are from Apple.';
  }
  if (appleAds.error) return `Apple Ads: ${appleAds.error}`;
  const overall = totals ? ` · ${formatRoas(totals.roas)} ROAS of new customers` : '';
  return `Spend from Apple next to the installs and revenue the SDK attributed${overall}.`;
}

function barRow({ sdkJoin, currency }: RoasReport, row: RoasRow) {
  const { id, name, spend, sdkInstalls, adInstalls, revenueUsd, roas } = row;
  const spent = spend ? formatCurrencyAmount(spend, row.currency || currency || 'USD') : '—';
  return {
    key: id,
    label: (
      <span className="truncate" title={name}>
        {name}
      </span>
    ),
    value: sdkJoin ? revenueUsd : adInstalls,
    cells: [
      spent,
      formatNumber(sdkJoin ? sdkInstalls : adInstalls),
      sdkJoin ? formatUsd(revenueUsd) : '—',
      sdkJoin ? <b key="roas">{formatRoas(roas)}</b> : '—',
    ],
  };
}

function OverTime({ report: { currency: told, series } }: { report: RoasReport }) {
  const currency = told && told !== 'MIXED' ? told : 'USD';
  const money = (amount: number) => formatCurrencyAmount(amount, currency);
  const apart =
    currency === 'USD'
      ? ''
      : ` (spend in ${currency}, revenue in USD, so they aren't directly comparable)`;
  const points = series.map(
    ({ day, spend, revenueUsd, installs }): SeriesPoint => ({
      label: formatDayOfWeek(day),
      tick: formatDay(day),
      values: { spend, revenueUsd, installs },
    }),
  );
  return (
    <Section
      title="Apple Ads performance over time"
      description={`Spend and revenue by day${apart}.`}
      bodyClassName="p-4"
    >
      {series.some((day) => day.spend || day.revenueUsd) ? (
        <TimeSeriesStack
          aria-label="Apple Ads spend and revenue per day"
          panelHeight={220}
          points={points}
          panels={[
            {
              id: 'money',
              tick: (amount) => formatCurrencyAmount(amount, currency, { compact: true }),
              marks: [
                {
                  key: 'spend',
                  label: 'Spend',
                  color: 'var(--color-series-1)',
                  kind: 'bar',
                  format: money,
                },
                {
                  key: 'revenueUsd',
                  label: 'Revenue',
                  color: 'var(--color-series-2)',
                  kind: 'line',
                  format: formatUsd,
                },
              ],
            },
          ]}
        />
      ) : (
        <EmptyNote title="No spend or revenue in this period." />
      )}
    </Section>
  );
}
