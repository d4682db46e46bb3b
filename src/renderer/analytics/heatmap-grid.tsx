/** Shares by row and column: the larger, the stronger. */

import type { ReactNode } from 'react';

type HeatmapRow = {
  key: string;
  label: string;
  size: ReactNode;
  /** From 0 to 1, by column; null is an empty cell. */
  values: readonly (number | null)[];
  titles?: readonly (string | undefined)[];
};

type HeatmapGridProps = {
  rowHead: string;
  sizeHead: string;
  columns: readonly string[];
  rows: readonly HeatmapRow[];
  format: (value: number) => string;
};

export function HeatmapGrid({ rowHead, sizeHead, columns, rows, format }: HeatmapGridProps) {
  return (
    <div className="overflow-x-auto px-4 pb-4">
      <table className="w-full border-separate border-spacing-0.5 text-label tabular-nums">
        <thead className="text-muted">
          <tr>
            <th scope="col" className="h-7 text-left font-medium">
              {rowHead}
            </th>
            <th scope="col" className="px-2 text-right font-medium">
              {sizeHead}
            </th>
            {columns.map((column) => (
              <th key={column} scope="col" className="px-2 font-medium whitespace-nowrap">
                {column}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ key, label, size, values, titles }) => (
            <tr key={key}>
              <th scope="row" className="text-left font-normal whitespace-nowrap">
                {label}
              </th>
              <td className="px-2 text-right text-muted">{size}</td>
              {columns.map((column, place) => (
                <HeatmapCell
                  key={column}
                  value={values[place] ?? null}
                  title={titles?.[place]}
                  format={format}
                />
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

const FAINTEST = 8;
const SPREAD = 52;

type HeatmapCellProps = {
  value: number | null;
  title: string | undefined;
  format: (value: number) => string;
};

function HeatmapCell({ value, title, format }: HeatmapCellProps) {
  if (value === null) return <td />;
  const strength = Math.round(FAINTEST + value * SPREAD);
  return (
    <td className="p-0" title={title}>
      <span
        className="flex h-7 items-center justify-center rounded-[4px] px-2"
        style={{
          background: `color-mix(in oklab, var(--color-series-1) ${strength}%, var(--color-muted))`,
        }}
      >
        {format(value)}
      </span>
    </td>
  );
}
