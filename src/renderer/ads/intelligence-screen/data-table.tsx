import { useState } from 'react';
import type { AdsOrder, AdsOrderKey } from '#common/ads-order.ts';
import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatCurrencyAmount, formatNumber } from '#renderer/ui/formatters.ts';
import { type Column, DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Status } from '#renderer/ui/states.tsx';
import {
  type AdsLayout,
  type AdsLevel,
  type AdsProvider,
  adsLayoutOf,
  budgetTitle,
  resultsTitle,
} from '../levels.ts';
import { adsBudgetLabel, adsDisplayStatus } from '../row-texts.ts';
import { AdsCountries, AdsName, AdsTrend, Country, Estimate, formatRate, Roas } from './cells.tsx';

type AdsColumn = Column<AdsPerformanceRow, AdsOrderKey> & {
  /** The pane of a row tells it, too. */
  isInPane?: boolean;
};

const figure = (title: string, cell: AdsColumn['cell']): AdsColumn => ({
  title,
  numeric: true,
  cell,
});

/** The highest first, and the other way round. */
const ranked = (title: string, sortKey: AdsOrderKey, cell: AdsColumn['cell']): AdsColumn => ({
  ...figure(title, cell),
  sortKey,
  startsDescending: true,
});

const money = (title: string, key: 'spend' | 'avgCpa' | 'avgCpt' | 'revenue'): AdsColumn =>
  ranked(title, key, (row) => formatCurrencyAmount(row[key], row.currency || 'USD'));

const count = (title: string, key: 'taps' | 'impressions' | 'installs'): AdsColumn =>
  ranked(title, key, (row) => <ShortFigure value={row[key]} />);

const STATUS: AdsColumn = {
  title: 'Status',
  cell: (row) => {
    const { label, tone } = adsDisplayStatus(row);
    return tone === 'muted' ? label : <Status tone={tone}>{label}</Status>;
  },
};
const SPEND = money('Spend', 'spend');
const TREND: AdsColumn = {
  title: 'Trend',
  cell: (row) => <AdsTrend values={row.trend} />,
  isInPane: true,
};
const COST_PER_RESULT = money('CPA', 'avgCpa');
const estimate = ({ cell, ...column }: AdsColumn): AdsColumn => ({
  ...column,
  cell: (row) => <Estimate row={row}>{cell(row)}</Estimate>,
});
const revenue = (title: string) => estimate(money(title, 'revenue'));
const ROAS = estimate(ranked('ROAS', 'roas', (row) => <Roas row={row} />));

type Shown = { level: AdsLevel; provider: AdsProvider; apps: readonly UserApp[] };

const nameColumn = ({ level, apps }: Shown): AdsColumn => ({
  title: 'Name',
  cell: (row) => <AdsName row={row} level={level} apps={apps} />,
});

const budget = ({ provider, level }: Shown): AdsColumn => ({
  ...figure(budgetTitle(provider, level), adsBudgetLabel),
  isInPane: true,
});

const COLUMNS: Readonly<Record<AdsLayout, (shown: Shown) => readonly AdsColumn[]>> = {
  country: () => [
    { title: 'Country', cell: (row) => <Country name={row.name} /> },
    SPEND,
    count('Installs', 'installs'),
    revenue('Revenue'),
    ROAS,
  ],
  apple: (shown) => [
    { title: 'Countries', cell: (row) => <AdsCountries row={row} />, isInPane: true },
    nameColumn(shown),
    STATUS,
    budget(shown),
    SPEND,
    TREND,
    { ...count('Taps', 'taps'), isInPane: true },
    count('Installs', 'installs'),
    COST_PER_RESULT,
    revenue('RC Revenue'),
    ROAS,
  ],
  network: (shown) => [
    nameColumn(shown),
    STATUS,
    budget(shown),
    SPEND,
    count('Clicks', 'taps'),
    { ...count('Impressions', 'impressions'), isInPane: true },
    count(resultsTitle(shown.provider), 'installs'),
    COST_PER_RESULT,
    { ...money('CPC', 'avgCpt'), isInPane: true },
    { ...ranked('CTR', 'ttr', (row) => formatRate(row.ttr)), isInPane: true },
  ],
};

export const rowKey = ({ campaignId, id }: AdsPerformanceRow) => `${campaignId}:${id}`;

/** Search terms can be thousands. */
const ROWS_AT_ONCE = 60;

/** In the smallest window what the pane shows as well gives way to the names. */
function lookOf(columns: readonly AdsColumn[], place: number): string | undefined {
  if (columns[place]?.isInPane) return '@max-4xl:hidden';
  const isFirst = columns.slice(0, place).every(({ isInPane }) => isInPane);
  return isFirst ? '@max-4xl:pl-6!' : undefined;
}

type AdsDataTableProps = Shown & {
  rows: readonly AdsPerformanceRow[];
  /** With those that aren't read yet. */
  rowCount?: number | undefined;
  onMore?: (() => void) | undefined;
  order: AdsOrder;
  onOrder: (order: AdsOrder) => void;
  selectedKey: string | null;
  onSelect: (key: string | null) => void;
};

export function AdsDataTable({
  rows,
  rowCount = rows.length,
  onMore,
  order,
  onOrder,
  selectedKey,
  onSelect,
  ...shown
}: AdsDataTableProps) {
  const columns = COLUMNS[adsLayoutOf(shown.provider, shown.level)](shown).filter(
    ({ isInPane }) => !isInPane || selectedKey === null,
  );
  const [length, setLength] = useState(ROWS_AT_ONCE);
  const shownRows = rows.slice(0, length);
  return (
    <Table
      // So that names have room in the smallest window.
      className="ui-table-bleed max-xl:[&_:is(td,th):not(:first-child,:last-child)]:px-1.5"
      containerClassName="@container flex-1"
    >
      <DataTable
        columns={columns.map((column, place) => ({ ...column, className: lookOf(columns, place) }))}
        rows={shownRows}
        sorting={order}
        onSort={onOrder}
        keyOf={rowKey}
        onOpen={(row) => onSelect(rowKey(row) === selectedKey ? null : rowKey(row))}
        isSelected={(row) => rowKey(row) === selectedKey}
        empty="No rows match the current filters."
        footer={
          rowCount > shownRows.length && (
            <Button
              variant="ghost"
              size="sm"
              onClick={() => {
                setLength(shownRows.length + ROWS_AT_ONCE);
                onMore?.();
              }}
            >
              Show more of {formatNumber(rowCount)}
            </Button>
          )
        }
      />
    </Table>
  );
}
