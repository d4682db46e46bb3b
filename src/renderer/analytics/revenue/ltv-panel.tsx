/** What an install brings in its first days. */

import { useState } from 'react';
import type { AnalyticsRange, LtvWindow } from '#common/analytics.ts';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useAnalyticsLtv } from '../data/views.ts';
import { FilterList, type FilterListProps } from '../filter-list.tsx';
import { dimensionLabel, rowLabel } from '../labels.ts';
import { useTableState } from '../table-state.tsx';
import { TableSection, ViewTabs } from '../view-kit.tsx';

const LTV_DIMS = (['source', 'campaign', 'country', 'device'] as const).map((value) => ({
  value,
  label: dimensionLabel(value),
}));
type LtvDimension = (typeof LTV_DIMS)[number]['value'];

const WINDOWS = [1, 7, 30];

/** Nothing while no install is old enough. */
export function WindowCell({ windows, days }: { windows: readonly LtvWindow[]; days: number }) {
  const found = windows.find((one) => one.days === days);
  if (!found || found.perInstall === null) return <span className="text-muted">—</span>;
  const { revenueUsd, matureInstalls, perInstall } = found;
  return (
    <span
      title={`${formatUsd(revenueUsd)} from ${formatNumber(matureInstalls)} installs at least ${days} days old`}
    >
      {formatUsd(perInstall)}
    </span>
  );
}

type LtvPanelProps = FilterListProps & { appId: string; range: AnalyticsRange };

export function LtvPanel({ appId, range, filters, onFiltersChange }: LtvPanelProps) {
  const [dimension, setDimension] = useState<LtvDimension>('source');
  const query = useAnalyticsLtv(appId, range, dimension, filters);
  const rows = query.data?.rows ?? [];
  const state = useTableState(
    query,
    rows.length === 0 && 'No installs in this period yet.',
    <Skeleton className="h-24 w-full" />,
  );
  return (
    <TableSection
      title="Revenue per install (LTV)"
      description="Installs first seen in the period, with the revenue each made within 1, 7 and 30 days. A window only counts installs old enough to have completed it."
      actions={
        <ViewTabs
          aria-label="LTV by"
          value={dimension}
          onValueChange={setDimension}
          options={LTV_DIMS}
        />
      }
      toolbar={filters.length > 0 && <FilterList {...{ filters, onFiltersChange }} />}
      className="h-auto!"
    >
      <DataTable
        columns={[
          {
            title: dimensionLabel(dimension),
            cell: ({ key }) => {
              const { text, muted } = rowLabel(dimension, key);
              return muted ? <span className="text-muted">{text}</span> : text;
            },
          },
          { title: 'Installs', numeric: true, cell: ({ installs }) => formatNumber(installs) },
          { title: 'Payers', numeric: true, cell: ({ payers }) => formatNumber(payers) },
          ...WINDOWS.map((days) => ({
            title: `D${days}`,
            numeric: true,
            cell: ({ windows }: (typeof rows)[number]) => (
              <WindowCell windows={windows} days={days} />
            ),
          })),
          { title: 'Revenue', numeric: true, cell: ({ revenueUsd }) => formatUsd(revenueUsd) },
        ]}
        rows={rows}
        keyOf={({ key }) => String(key)}
        empty={state}
      />
    </TableSection>
  );
}
