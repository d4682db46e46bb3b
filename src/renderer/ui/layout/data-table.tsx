/** A table whose columns are records: its head and its rows, in the frame that the caller gives it. */

import type { ReactNode } from 'react';
import { Skeleton } from '../states.tsx';
import { stepThroughRows } from './row-keys.ts';
import { SortHead, type Sorting } from './sort-head.tsx';
import { TableBody, TableCell, TableEmpty, TableHead, TableHeader, TableRow } from './table.tsx';

export type Column<Row, SortKey extends string = never> = {
  title: string;
  /** Only read aloud, as above buttons. */
  isTitleHidden?: boolean;
  /** Explains the title under the pointer. */
  hint?: string;
  numeric?: boolean;
  /** Of the title and the cells. */
  className?: string;
  /** A press on the title orders the table by it. */
  sortKey?: SortKey;
  /** The first press shows the highest first. */
  startsDescending?: boolean;
  cell: (row: Row) => ReactNode;
};

type DataTableProps<Row, SortKey extends string> = {
  /** One that is `false` isn't shown. */
  columns: readonly (Column<Row, SortKey> | false)[];
  /** Undefined while they load. */
  rows: readonly Row[] | undefined;
  keyOf: (row: Row) => string;
  /** A press on a row, but not on a control in it. */
  onOpen?: (row: Row) => void;
  isSelected?: (row: Row) => boolean;
  sorting?: Sorting<SortKey>;
  onSort?: (sorting: Sorting<SortKey>) => void;
  /** Where there are no rows. */
  empty?: ReactNode;
  /** Under the last row. */
  footer?: ReactNode;
};

const PLACEHOLDERS = ['first', 'second', 'third', 'fourth', 'fifth'];

export function DataTable<Row, SortKey extends string = never>({
  columns,
  rows,
  keyOf,
  onOpen,
  isSelected,
  sorting,
  onSort,
  empty,
  footer,
}: DataTableProps<Row, SortKey>) {
  const shown = columns.filter((column) => column !== false);
  return (
    <>
      <TableHeader>
        <TableRow>
          {shown.map(
            ({ title, isTitleHidden, hint, sortKey, startsDescending, ...look }, place) => {
              const head = { className: look.className, numeric: look.numeric };
              return sortKey && sorting && onSort ? (
                <SortHead
                  // biome-ignore lint/suspicious/noArrayIndexKey: two columns may have the same title
                  key={place}
                  label={title}
                  column={sortKey}
                  {...{ hint, sorting, onSort, startsDescending, ...head }}
                />
              ) : (
                // biome-ignore lint/suspicious/noArrayIndexKey: as above
                <TableHead key={place} title={hint} {...head}>
                  {isTitleHidden ? <span className="sr-only">{title}</span> : title}
                </TableHead>
              );
            },
          )}
        </TableRow>
      </TableHeader>
      <TableBody
        onKeyDown={(event) =>
          stepThroughRows(
            event,
            rows !== undefined && isSelected !== undefined && rows.some(isSelected),
          )
        }
      >
        {!rows &&
          PLACEHOLDERS.map((place) => (
            <TableRow key={place}>
              <TableCell colSpan={shown.length}>
                <Skeleton className="h-5 w-full" />
              </TableCell>
            </TableRow>
          ))}
        {rows?.length === 0 && empty && <TableEmpty colSpan={shown.length}>{empty}</TableEmpty>}
        {rows?.map((row) => (
          <TableRow
            key={keyOf(row)}
            // For what shows with the row under the pointer.
            className="group"
            data-state={isSelected?.(row) ? 'selected' : undefined}
            onClick={onOpen && (() => onOpen(row))}
          >
            {shown.map(({ numeric, className, cell }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: as above
              <TableCell key={place} numeric={numeric} className={className}>
                {cell(row)}
              </TableCell>
            ))}
          </TableRow>
        ))}
        {footer && (
          <TableEmpty colSpan={shown.length} className="py-3">
            {footer}
          </TableEmpty>
        )}
      </TableBody>
    </>
  );
}
