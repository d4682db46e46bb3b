/** What the screens of all ad networks are made of: the bar, the sums, the table and a row's details. */

import { useMutation } from '@tanstack/react-query';
import { Download } from 'lucide-react';
import { useState } from 'react';
import type { AdsOrder } from '#common/ads-order.ts';
import type { AdsIntelligencePayload, AdsPerformanceRow, AdsTotals } from '#common/ads-payloads.ts';
import type { DayWindow } from '#common/days.ts';
import { SyncFailures } from '#renderer/app-stores/local-data/sync-run-note.tsx';
import { PeriodNote } from '#renderer/app-stores/period-note.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatCompact, formatCurrencyAmount, formatPeriod } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { SearchInput } from '#renderer/ui/search-input.tsx';
import { exportAdsRowsCsv } from '../csv-export.ts';
import { ADS_LEVELS, type AdsLevel, type AdsProvider, resultsTitle } from '../levels.ts';
import { formatRate, formatRoas, profitInWords } from './cells.tsx';
import { AdsDataTable, rowKey } from './data-table.tsx';
import { AdsRowPane } from './row-pane.tsx';

const SYNC_PROVIDERS: Readonly<Record<AdsProvider, string>> = {
  apple: 'apple_search_ads',
  meta: 'meta_ads',
  tiktok: 'tiktok_ads',
};

type AdsBarProps = {
  provider: AdsProvider;
  level: AdsLevel;
  onLevelChange: (level: AdsLevel) => void;
  onFilterChange: (filter: string) => void;
  /** Of the rows; null where the filter leaves none. */
  days: DayWindow | null;
  readRows: () => Promise<readonly AdsPerformanceRow[]>;
};

export function AdsBar(props: AdsBarProps) {
  const { provider, level, onLevelChange, onFilterChange, days, readRows } = props;
  const exporting = useMutation({
    mutationFn: async (days: DayWindow) =>
      exportAdsRowsCsv(await readRows(), level, provider, days),
  });
  return (
    <>
      <PageBar
        actions={
          <>
            <SearchInput
              aria-label="Filter by name"
              placeholder="Filter…"
              onSearch={onFilterChange}
              className="h-7 w-36"
            />
            <Button
              variant="outline"
              size="sm"
              disabled={!days}
              isBusy={exporting.isPending}
              onClick={() => days && exporting.mutate(days)}
            >
              <Download aria-hidden />
              Export CSV
            </Button>
          </>
        }
      >
        <SegmentedControl
          aria-label="Level"
          options={ADS_LEVELS[provider]}
          value={level}
          onValueChange={onLevelChange}
        />
      </PageBar>
      <Failure error={exporting.error} what="Couldn't export the rows" className="px-6 py-2" />
    </>
  );
}

type AdsReportProps = {
  provider: AdsProvider;
  payload: AdsIntelligencePayload;
  /** From the network itself, not from a sync. */
  isLive?: boolean;
  /** Those that the filter leaves, or the first of them. */
  rows: readonly AdsPerformanceRow[];
  /** How many the filter leaves. */
  rowCount?: number;
  /** Reads those that follow. */
  onMore?: () => void;
  level: AdsLevel;
  apps: readonly UserApp[];
  order: AdsOrder;
  onOrder: (order: AdsOrder) => void;
};

export function AdsReport(props: AdsReportProps) {
  const {
    provider,
    payload,
    isLive = false,
    rows,
    rowCount,
    onMore,
    level,
    apps,
    order,
    onOrder,
  } = props;
  const [selectedKey, setSelectedKey] = useState<string | null>(null);
  const selected = rows.find((row) => rowKey(row) === selectedKey);
  return (
    <>
      <AdsFigures provider={provider} totals={payload.totals} currency={payload.currency} />
      <div className="grid gap-1 border-b border-border px-6 py-2">
        {isLive ? (
          <PageMeta className="tabular-nums">{formatPeriod(payload.from, payload.to)}</PageMeta>
        ) : (
          <SyncedPeriod provider={SYNC_PROVIDERS[provider]} {...payload} />
        )}
        {payload.warnings.map((warning) => (
          <PageMeta key={warning}>{warning}</PageMeta>
        ))}
      </div>
      <div className="flex min-h-0 flex-1">
        <AdsDataTable
          {...{ provider, rows, rowCount, onMore, level, apps, order, onOrder, selectedKey }}
          onSelect={setSelectedKey}
        />
        {selected && (
          <AdsRowPane
            {...{ provider, level }}
            row={selected}
            onClose={() => setSelectedKey(null)}
          />
        )}
      </div>
    </>
  );
}

type SyncedPeriodProps = { provider: string } & Pick<
  AdsIntelligencePayload,
  'from' | 'to' | 'days' | 'asked'
>;

const SyncedPeriod = ({ provider, from, to, days = 0, asked = 0 }: SyncedPeriodProps) => (
  <>
    <SyncFailures provider={provider} />
    <PeriodNote provider={provider} periods={[{ days: { from, to, days, asked } }]} missing={[]} />
  </>
);

type AdsFiguresProps = { provider: AdsProvider; totals: AdsTotals; currency: string };

/** Of all rows that the filter leaves. */
function AdsFigures({ provider, totals, currency }: AdsFiguresProps) {
  const { spend, installs, taps, avgCpa, avgCpt, ttr, revenue, profit, roas } = totals;
  const isPaying = profit !== null && profit >= 0;
  return (
    <MetricStrip data-bleed="">
      <KpiTile label="Spend" value={formatCurrencyAmount(spend, currency)} />
      <KpiTile label={resultsTitle(provider)} value={formatCompact(installs)} />
      <KpiTile label="CPA" value={formatCurrencyAmount(avgCpa, currency)} />
      {provider === 'apple' ? (
        <>
          <KpiTile label="RC Revenue" value={formatCurrencyAmount(revenue, currency)} />
          <KpiTile
            label="ROAS"
            value={`${isPaying ? '▲ ' : ''}${formatRoas(roas)}`}
            title={profitInWords(profit, currency)}
            tone={isPaying ? 'success' : profit === null ? 'default' : 'destructive'}
          />
        </>
      ) : (
        <>
          <KpiTile label="Clicks" value={formatCompact(taps)} />
          <KpiTile label="CPC" value={formatCurrencyAmount(avgCpt, currency)} />
          <KpiTile label="CTR" value={formatRate(ttr)} />
        </>
      )}
    </MetricStrip>
  );
}
