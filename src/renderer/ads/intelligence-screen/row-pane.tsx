import type { ReactNode } from 'react';
import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { formatCurrencyAmount, formatDateLong } from '#renderer/ui/formatters.ts';
import { Pane, Properties } from '#renderer/ui/layout/bar.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { type AdsLevel, type AdsProvider, budgetTitle, resultsTitle } from '../levels.ts';
import { adsBudgetLabel } from '../row-texts.ts';
import { AdsCountries, AdsTrend, Estimate, formatRate } from './cells.tsx';

type AdsRowPaneProps = {
  level: AdsLevel;
  provider: AdsProvider;
  row: AdsPerformanceRow;
  onClose: () => void;
};

/** What the table has no column for, or no room beside it. */
export function AdsRowPane({ provider, level, row, onClose }: AdsRowPaneProps) {
  const isApple = provider === 'apple';
  const [tap, Taps] = isApple ? ['tap', 'Taps'] : ['click', 'Clicks'];
  const money = (amount: number | null | undefined) =>
    formatCurrencyAmount(amount, row.currency || 'USD');
  const count = (value: number | undefined) => value !== undefined && <ShortFigure value={value} />;
  const values: [string, ReactNode][] = [
    ['Countries', isApple && level !== 'country' && <AdsCountries row={row} />],
    ['Trend', isApple && <AdsTrend values={row.trend} />],
    [budgetTitle(provider, level), level !== 'country' && adsBudgetLabel(row)],
    [
      'Profit after the stores’ share',
      isApple && <Estimate row={row}>{money(row.profit)}</Estimate>,
    ],
    ['Impressions', count(row.impressions)],
    [Taps, isApple && count(row.taps)],
    [`${Taps} per impression`, formatRate(row.ttr)],
    [`Cost per ${tap}`, money(row.avgCpt)],
    ['Cost per 1,000 views', money(row.avgCpm)],
    [`${resultsTitle(provider)} per ${tap}`, formatRate(row.conversionRate)],
    ['New downloads', count(row.newDownloadsTotal)],
    ['Redownloads', count(row.redownloadsTotal)],
    ['Campaign', row.campaignName !== row.name && row.campaignName],
    ['Ad group', row.adGroupName !== row.name && row.adGroupName],
    ['Match type', row.matchType?.toLowerCase()],
    ['Started', row.campaignStartDate && formatDateLong(row.campaignStartDate)],
    ['Ends', row.campaignEndDate && formatDateLong(row.campaignEndDate)],
    ['Target CPA', row.targetCpa && money(row.targetCpa)],
  ];
  return (
    <Pane side="right" title={row.name} onClose={onClose}>
      <div className="p-4">
        <Properties values={values.filter(([, value]) => value)} />
      </div>
    </Pane>
  );
}
