/** All tracked keywords, each with where its app stands. */

import { ChevronRight, RefreshCw, Trash2 } from 'lucide-react';
import type { MouseEvent } from 'react';
import type { KeywordRankData, KeywordRankSort, LocalKeywordRow } from '#bridge/keyword-tracker.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDate, formatNumber } from '#renderer/ui/formatters.ts';
import { SortHead, type Sorting } from '#renderer/ui/layout/sort-head.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { AppPicture, RankDelta, StoreLabel } from './marks.tsx';
import { iconOf, type TrackableApp } from './trackable-apps.ts';

type KeywordTableProps = {
  rows: KeywordRankData['rows'];
  /** With those that aren't read yet. */
  rowCount: number;
  onMore: () => void;
  sorting: Sorting<KeywordRankSort>;
  onSort: (sorting: Sorting<KeywordRankSort>) => void;
  apps: readonly TrackableApp[];
  /** The row that is being checked. */
  refreshingId: string | null;
  onOpen: (id: string) => void;
  onRefresh: (id: string) => void;
  onRemove: (row: LocalKeywordRow) => void;
};

export function KeywordTable({
  rows,
  rowCount,
  onMore,
  sorting,
  onSort,
  ...table
}: KeywordTableProps) {
  const sort = { sorting, onSort };
  return (
    <Table className="ui-table-bleed" aria-label="Tracked keywords">
      <TableHeader>
        <TableRow>
          <TableHead>
            <span className="sr-only">Open</span>
          </TableHead>
          <SortHead label="Keyword" column="keyword" {...sort} />
          <SortHead label="App" column="app" {...sort} />
          <SortHead label="Store" column="store" {...sort} />
          <SortHead label="Rank" column="rank" numeric {...sort} />
          <SortHead label="Change" column="change" numeric {...sort} />
          <SortHead label="Pool" column="pool" numeric startsDescending {...sort} />
          <SortHead label="Last check" column="lastCheck" {...sort} />
          <TableHead>
            <span className="sr-only">Actions</span>
          </TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        {rows.map((row) => (
          <KeywordLine key={row.id} row={row} {...table} />
        ))}
        {rowCount > rows.length && (
          <TableEmpty colSpan={9} className="py-3">
            <Button variant="ghost" size="sm" onClick={onMore}>
              Show more of {formatNumber(rowCount)}
            </Button>
          </TableEmpty>
        )}
      </TableBody>
    </Table>
  );
}

function KeywordLine({
  row,
  apps,
  refreshingId,
  onOpen,
  onRefresh,
  onRemove,
}: Omit<KeywordTableProps, 'rows' | 'rowCount' | 'onMore' | 'sorting' | 'onSort'> & {
  row: KeywordRankData['rows'][number];
}) {
  const isRefreshing = refreshingId === row.id;
  /** The row itself opens at a press. */
  const alone = (act: () => void) => (event: MouseEvent) => {
    event.stopPropagation();
    act();
  };
  return (
    <TableRow onClick={() => onOpen(row.id)}>
      <TableCell className="w-0 pr-0">
        <ChevronRight aria-hidden className="size-3.5 text-faint" />
      </TableCell>
      <TableCell>
        <span className="flex max-w-72 items-center gap-2">
          <CountryFlag code={row.country} />
          <span title={row.keyword} className="truncate text-body font-medium">
            {row.keyword}
          </span>
        </span>
      </TableCell>
      <TableCell>
        <span className="flex max-w-48 items-center gap-2">
          <AppPicture src={iconOf(row, apps)} className="size-5" />
          <span className="truncate">{row.appName ?? '—'}</span>
        </span>
      </TableCell>
      <TableCell>
        <StoreLabel platform={row.platform} />
      </TableCell>
      <TableCell numeric>
        <Rank row={row} />
      </TableCell>
      <TableCell numeric>
        <RankDelta current={row.currentRank} previous={row.previousRank} />
      </TableCell>
      <TableCell numeric>{formatNumber(row.resultCount)}</TableCell>
      <TableCell className="whitespace-nowrap text-muted">
        {row.lastCheckedAt ? formatDate(row.lastCheckedAt) : 'Never'}
      </TableCell>
      <TableCell className="w-0 whitespace-nowrap">
        <Button
          variant="ghost"
          size="icon-sm"
          title="Refresh this keyword"
          aria-label="Refresh this keyword"
          isBusy={isRefreshing}
          onClick={alone(() => onRefresh(row.id))}
        >
          <RefreshCw aria-hidden />
        </Button>
        <Button
          variant="ghost"
          size="icon-sm"
          title="Remove keyword"
          aria-label="Remove keyword"
          onClick={alone(() => onRemove(row))}
        >
          <Trash2 aria-hidden />
        </Button>
      </TableCell>
    </TableRow>
  );
}

function Rank({ row }: { row: LocalKeywordRow }) {
  if (!row.appStoreId) return <span title="No app tracked — pool only">—</span>;
  if (row.currentRank !== null) return `#${row.currentRank}`;
  if (!row.lastCheckedAt) return <span className="text-muted">Not checked yet</span>;
  return (
    <span title="Not in the top 200 results for this keyword" className="text-muted">
      Not in top 200
    </span>
  );
}
