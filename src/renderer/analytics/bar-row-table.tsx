/** A ranking: each row over a bar as long as its value. */

import type { ReactNode } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';

type BarRow = {
  key: string;
  label: ReactNode;
  value: number;
  /** In the order of the columns. */
  cells: readonly ReactNode[];
  active?: boolean;
  title?: string;
  onClick?: () => void;
};

type BarColumn = { label: string; className?: string };

/** In per cent: also a row without anything keeps a stub. */
const SHORTEST_BAR = 1;

/** Every bar is measured against the longest, which stands for one at least. */
export function barWidths(values: readonly number[]): number[] {
  const top = Math.max(1, ...values);
  return values.map((value) => Math.max(SHORTEST_BAR, (value / top) * 100));
}

type BarRowTableProps = {
  /** Over the labels. */
  head: string;
  columns: readonly BarColumn[];
  rows: readonly BarRow[];
  /** In place of the rows. */
  state?: ReactNode;
  className?: string;
};

export function BarRowTable({ head, columns, rows, state, className }: BarRowTableProps) {
  const widths = barWidths(rows.map(({ value }) => value));
  const cellClass = (column: BarColumn | undefined) =>
    cx('shrink-0 text-right tabular-nums', column?.className ?? 'w-20');
  return (
    <div className={cx('px-2 pb-2 text-label', className)}>
      <div className="flex h-8 items-center gap-2 px-2 font-medium text-muted">
        <span className="min-w-0 flex-1 truncate">{head}</span>
        {columns.map((column) => (
          <span key={column.label} className={cellClass(column)}>
            {column.label}
          </span>
        ))}
      </div>
      {state ? (
        <div className="px-2 py-6 text-center text-muted">{state}</div>
      ) : (
        <ul className="grid grid-cols-1 gap-0.5">
          {rows.map((row, place) => (
            <li key={row.key}>
              <BarRowFrame row={row}>
                <span
                  aria-hidden
                  className="absolute inset-y-0 left-0 rounded-[4px] bg-series-1/15"
                  style={{ width: `${widths[place]}%` }}
                />
                <span className="relative flex min-w-0 flex-1 items-center gap-2">{row.label}</span>
                {columns.map((column, at) => (
                  <span key={column.label} className={cx('relative', cellClass(column))}>
                    {row.cells[at]}
                  </span>
                ))}
              </BarRowFrame>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

function BarRowFrame({ row, children }: { row: BarRow; children: ReactNode }) {
  const look = cx(
    'relative flex h-7 w-full items-center gap-2 rounded-[4px] px-2 text-left',
    row.active && 'ring-1 ring-series-1 ring-inset',
  );
  const { title, onClick } = row;
  if (!onClick) {
    return (
      <div className={look} title={title}>
        {children}
      </div>
    );
  }
  return (
    <button
      type="button"
      title={title}
      aria-pressed={row.active ?? false}
      onClick={() => onClick()}
      className={cx(look, '-outline-offset-2 hover:bg-muted focus-visible:bg-muted')}
    >
      {children}
    </button>
  );
}

/** Rows that a ranking shows at first. */
export const TOP = 10;

type ShowAllProps = {
  count: number;
  showsAll: boolean;
  setShowsAll: (showsAll: boolean) => void;
};

export function ShowAll({ count, showsAll, setShowsAll }: ShowAllProps) {
  if (count <= TOP) return null;
  return (
    <Button variant="ghost" size="xs" className="mx-2 mb-2" onClick={() => setShowsAll(!showsAll)}>
      {showsAll ? `Show top ${TOP}` : `Show all ${count}`}
    </Button>
  );
}
