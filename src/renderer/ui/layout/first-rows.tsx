import { type ReactNode, useState } from 'react';
import { Button } from '../controls.tsx';
import { formatNumber } from '../formatters.ts';
import { TableEmpty } from './table.tsx';

const ROWS_AT_ONCE = 50;

type FirstRowsProps<Row> = {
  rows: readonly Row[];
  /** How many columns the table has. */
  colSpan: number;
  /** With a key. */
  children: (row: Row) => ReactNode;
};

/** The first rows of a table that can be long: hundreds drawn at once would hold up the page. */
export function FirstRows<Row>({ rows, colSpan, children }: FirstRowsProps<Row>) {
  const [length, setLength] = useState(ROWS_AT_ONCE);
  return (
    <>
      {rows.slice(0, length).map(children)}
      {rows.length > length && (
        <TableEmpty colSpan={colSpan} className="py-3">
          <Button variant="ghost" size="sm" onClick={() => setLength(length + ROWS_AT_ONCE)}>
            Show more of {formatNumber(rows.length)}
          </Button>
        </TableEmpty>
      )}
    </>
  );
}
