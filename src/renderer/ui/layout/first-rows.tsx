/** The first entries of a list that can be long: hundreds drawn at once would hold up the page. */

import { type ReactNode, useState } from 'react';
import { Button } from '../controls.tsx';
import { formatNumber } from '../formatters.ts';
import { TableEmpty } from './table.tsx';

type FirstOfProps<Item> = {
  items: readonly Item[];
  /** How many each press on "Show more" adds. */
  atOnce: number;
  /** Puts the button into an entry of the list. */
  last: (more: ReactNode) => ReactNode;
  /** With a key. */
  children: (item: Item) => ReactNode;
};

export function FirstOf<Item>({ items, atOnce, last, children }: FirstOfProps<Item>) {
  const [length, setLength] = useState(atOnce);
  return (
    <>
      {items.slice(0, length).map(children)}
      {items.length > length &&
        last(
          <Button variant="ghost" size="sm" onClick={() => setLength(length + atOnce)}>
            Show more of {formatNumber(items.length)}
          </Button>,
        )}
    </>
  );
}

type FirstRowsProps<Row> = {
  rows: readonly Row[];
  /** How many columns the table has. */
  colSpan: number;
  children: (row: Row) => ReactNode;
};

export const FirstRows = <Row,>({ rows, colSpan, children }: FirstRowsProps<Row>) => (
  <FirstOf
    items={rows}
    atOnce={50}
    last={(more) => (
      <TableEmpty colSpan={colSpan} className="py-3">
        {more}
      </TableEmpty>
    )}
  >
    {children}
  </FirstOf>
);
