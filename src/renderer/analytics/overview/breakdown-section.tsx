/** Installs and revenue by one dimension; a press on a row narrows the whole screen to it. */

import { useState } from 'react';
import {
  type AnalyticsDimension,
  type AnalyticsFilter,
  type AnalyticsRange,
  type BreakdownRow,
  FILTER_DIMENSIONS,
  type FilterDimension,
} from '#common/analytics.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { BarRowTable, ShowAll, TOP } from '../bar-row-table.tsx';
import { useAnalyticsBreakdown } from '../data/views.ts';
import { countryName } from '../figures.ts';
import { dimensionLabel, rowLabel } from '../labels.ts';
import { DeviceIcon } from '../platform-icon.tsx';
import { useTableState } from '../table-state.tsx';
import { DIMMED, Section, ViewTabs } from '../view-kit.tsx';
import { isSameFilter } from './filters.ts';

const COUNT_LABEL: Readonly<Partial<Record<AnalyticsDimension, string>>> = {
  version: 'Users',
  screen: 'Users',
  entry: 'Sessions',
  exit: 'Sessions',
};

const SHORT_TITLES: Readonly<Partial<Record<AnalyticsDimension, string>>> = {
  entry: 'Entry',
  exit: 'Exit',
};

/** Not every service can tell them. */
const LATE_DIMENSIONS: Readonly<Partial<Record<AnalyticsDimension, string>>> = {
  adgroup: 'Ad groups',
  region: 'Regions',
  city: 'Cities',
};

const PLACEHOLDERS = (
  <div className="grid gap-1">
    <Skeleton className="h-6" />
    <Skeleton className="h-6" />
    <Skeleton className="h-6" />
  </div>
);

const isFilterDimension = (dimension: AnalyticsDimension): dimension is FilterDimension =>
  (FILTER_DIMENSIONS as readonly string[]).includes(dimension);

type BreakdownSectionProps = {
  appId: string;
  range: AnalyticsRange;
  filters: readonly AnalyticsFilter[];
  dims: readonly [AnalyticsDimension, ...AnalyticsDimension[]];
  title: string;
  description: string;
  onFilter: (filter: AnalyticsFilter) => void;
};

export function BreakdownSection({
  appId,
  range,
  filters,
  dims,
  title,
  description,
  onFilter,
}: BreakdownSectionProps) {
  const [chosen, setChosen] = useState<AnalyticsDimension>(dims[0]);
  const [showsAll, setShowsAll] = useState(false);
  const query = useAnalyticsBreakdown(appId, range, chosen, filters);
  const dimension = query.data?.dim ?? chosen;
  const rows = (query.data?.rows ?? []).toSorted((one, other) => other.count - one.count);
  const hasRevenue = COUNT_LABEL[dimension] !== 'Sessions';
  // A sale counts for every screen seen before it, so its payers would count many times.
  const hasPayers = hasRevenue && dimension !== 'screen' && rows.some(({ payers }) => payers);
  const isAppleAds = dimension === 'keyword' || dimension === 'adgroup';
  const state = useTableState(
    query,
    rows.length === 0 &&
      (isAppleAds ? 'No Apple Search Ads installs in this period.' : 'No data in this period yet.'),
    PLACEHOLDERS,
  );
  const error = useLoadError(query);
  const isRefused = error instanceof ApiError && error.status < 500;
  const unknown = isRefused && LATE_DIMENSIONS[dimension];
  return (
    <Section
      {...{ title, description }}
      toolbar={
        <ViewTabs
          aria-label={title}
          value={chosen}
          onValueChange={(next) => {
            setChosen(next);
            setShowsAll(false);
          }}
          options={dims.map((value) => ({
            value,
            label: SHORT_TITLES[value] ?? dimensionLabel(value),
          }))}
        />
      }
    >
      <BarRowTable
        className={cx('transition-opacity', query.isPlaceholderData && DIMMED)}
        head={dimensionLabel(dimension)}
        columns={[
          { label: COUNT_LABEL[dimension] ?? 'Installs' },
          ...(hasPayers ? [{ label: 'Paid', className: 'w-14 hidden sm:block' }] : []),
          ...(hasRevenue ? [{ label: 'Revenue' }] : []),
        ]}
        state={unknown ? `${unknown} aren't available yet.` : state}
        rows={rows.slice(0, showsAll ? rows.length : TOP).map((row) => {
          const filter = isFilterDimension(dimension) && { dimension, value: row.key };
          // An install without a source may belong to any.
          const isOffered = filter && (dimension !== 'source' || row.key);
          return {
            key: `${row.country ?? ''} ${row.key ?? ''}`,
            label: <BreakdownLabel dimension={dimension} row={row} />,
            value: row.count,
            cells: [
              formatNumber(row.count),
              ...(hasPayers ? [<Quiet key="paid">{formatNumber(row.payers ?? 0)}</Quiet>] : []),
              ...(hasRevenue
                ? [<Quiet key="revenue">{row.revenueUsd ? formatUsd(row.revenueUsd) : '—'}</Quiet>]
                : []),
            ],
            ...(isOffered && {
              title: 'Filter everything by this',
              active: filters.some((one) => isSameFilter(one, filter)),
              onClick: () => onFilter(filter),
            }),
          };
        })}
      />
      <ShowAll count={rows.length} {...{ showsAll, setShowsAll }} />
    </Section>
  );
}

const Quiet = ({ children }: { children: string }) => (
  <span className="text-muted">{children}</span>
);

const PLACES: readonly AnalyticsDimension[] = ['country', 'region', 'city'];

function BreakdownLabel({ dimension, row }: { dimension: AnalyticsDimension; row: BreakdownRow }) {
  const { key, country } = row;
  const label = rowLabel(dimension, key);
  const code = dimension === 'country' ? key : country;
  const text = dimension === 'country' ? (countryName(key) ?? label.text) : label.text;
  return (
    <>
      {PLACES.includes(dimension) && (
        <span className="flex w-5 shrink-0 justify-center">
          {code ? <CountryFlag code={code} /> : '·'}
        </span>
      )}
      {dimension === 'device' && <DeviceIcon model={key} />}
      <span className={cx('truncate', label.muted && 'text-muted')} title={text}>
        {text}
      </span>
      {dimension !== 'country' && key && country && (
        <span className="hidden shrink-99 truncate text-caption text-muted sm:inline">
          {countryName(country)}
        </span>
      )}
    </>
  );
}
