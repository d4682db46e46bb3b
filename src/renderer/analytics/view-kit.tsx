/** What the analytics screens are put together from: sections, strips of figures, ranked bars, a heatmap. */

import { Children, type ReactNode } from 'react';
import { SegmentedControl, type SegmentedOption } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Panel, panelVariants } from '#renderer/ui/layout/panel.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';

type Heading = { title?: ReactNode; description?: ReactNode; actions?: ReactNode };

export function SectionHeading({
  title,
  description,
  actions,
  as: Title = 'h3',
}: Heading & { as?: 'h2' | 'h3' }) {
  return (
    <header className="flex min-w-0 flex-wrap items-start justify-between gap-x-4 gap-y-2">
      <div className="min-w-0 flex-1 basis-48">
        {title && <Title className="font-semibold">{title}</Title>}
        {description && <p className="text-label text-muted">{description}</p>}
      </div>
      {actions && <div className="flex shrink-0 flex-wrap items-center gap-2">{actions}</div>}
    </header>
  );
}

type SectionProps = Heading & {
  /** Scrolls sideways under the heading. */
  toolbar?: ReactNode;
  /** Without a panel around it. */
  plain?: boolean;
  className?: string;
  bodyClassName?: string;
  children?: ReactNode;
};

export function Section({
  title,
  description,
  actions,
  toolbar,
  plain = false,
  className,
  bodyClassName,
  children,
}: SectionProps) {
  const heading = (title || description || actions) && (
    <SectionHeading {...{ title, description, actions }} as={plain ? 'h2' : 'h3'} />
  );
  if (plain) {
    return (
      <section className={cx('flex min-w-0 flex-col gap-3', className)}>
        {heading}
        {children}
      </section>
    );
  }
  return (
    <Panel
      tone="default"
      padding="none"
      className={cx('@container flex h-full min-w-0 flex-col overflow-hidden', className)}
    >
      {heading && <div className={cx('px-4 pt-3', toolbar ? 'pb-3' : 'pb-2')}>{heading}</div>}
      {toolbar && <div className="overflow-x-auto border-b border-border px-4 pb-3">{toolbar}</div>}
      <div className={cx('min-h-0 flex-1', bodyClassName)}>{children}</div>
    </Panel>
  );
}

export function EmptyNote({
  title,
  description,
  className,
}: {
  title: ReactNode;
  description?: ReactNode;
  className?: string;
}) {
  return (
    <div className={cx('px-4 py-8 text-center text-muted', className)}>
      <p>{title}</p>
      {description && <p className="mt-1 text-label">{description}</p>}
    </div>
  );
}

type TableSectionProps = Heading & {
  footer?: ReactNode;
  className?: string;
  tableClassName?: string;
  /** The table's header and body. */
  children: ReactNode;
};

/** The margin of the section lies in the outer cells. */
export const SECTION_TABLE = '[&_:is(th,td):first-child]:pl-4 [&_:is(th,td):last-child]:pr-4';

export function TableSection({ footer, tableClassName, children, ...section }: TableSectionProps) {
  return (
    <Section {...section}>
      <Table
        aria-label={typeof section.title === 'string' ? section.title : undefined}
        className={cx(SECTION_TABLE, tableClassName)}
      >
        {children}
      </Table>
      {footer && <div className="border-t border-border px-4 py-3">{footer}</div>}
    </Section>
  );
}

type StatStripProps = {
  children: ReactNode;
  footer?: ReactNode;
  /** Of a section, which has a frame already. */
  isInside?: boolean;
};

/** As many cells side by side as there is room for, all of them on a wide window. */
export function StatStrip({ children, footer, isInside = false }: StatStripProps) {
  const cells = Children.toArray(children).length;
  return (
    <div
      className={cx(
        '@container overflow-hidden',
        isInside ? 'border-y border-border' : panelVariants({ tone: 'default', padding: 'none' }),
      )}
    >
      <div className={cx('overflow-hidden', Boolean(footer) && 'border-b border-border')}>
        {/* Each cell has its rules at the right and below: the outermost ones are cut off. */}
        <div
          className={cx(
            '-mr-px -mb-px grid grid-cols-2 @min-[55rem]:grid-cols-(--cells)',
            cells === 4 ? '@xl:grid-cols-4' : '@xl:grid-cols-3',
          )}
          style={{ '--cells': `repeat(${cells}, minmax(0, 1fr))` } as object}
        >
          {children}
        </div>
      </div>
      {footer}
    </div>
  );
}

type StatCellProps = {
  label: string;
  value: ReactNode;
  /** An empty one keeps its line. */
  sub?: ReactNode;
  selected?: boolean;
  onSelect?: () => void;
};

export function StatCell({ label, value, sub, selected = false, onSelect }: StatCellProps) {
  const content = (
    <>
      <span className="flex min-w-0 items-center gap-1.5 text-label text-muted">
        {selected && <span aria-hidden className="size-2 shrink-0 rounded-[2px] bg-series-1" />}
        <span className="truncate" title={label}>
          {label}
        </span>
      </span>
      <span
        className="truncate text-figure tabular-nums"
        title={typeof value === 'string' ? value : undefined}
      >
        {value}
      </span>
      {sub !== undefined && (
        <span className="flex min-h-4 min-w-0 flex-wrap items-center gap-x-1.5 text-label text-muted">
          {sub}
        </span>
      )}
      {selected && <span aria-hidden className="absolute inset-x-0 bottom-0 h-0.5 bg-series-1" />}
    </>
  );
  const look = cx(
    'relative flex min-w-0 flex-col gap-0.5 border-r border-b border-border px-4 py-3 text-left',
    selected && 'bg-muted',
  );
  if (!onSelect) return <div className={look}>{content}</div>;
  return (
    <button
      type="button"
      aria-pressed={selected}
      onClick={() => onSelect()}
      className={cx(look, '-outline-offset-2 hover:bg-muted focus-visible:bg-muted')}
    >
      {content}
    </button>
  );
}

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
        <ul className="grid gap-0.5">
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
const SPREAD = 62;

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

type ViewTabsProps<Value extends string> = {
  value: Value;
  onValueChange: (value: Value) => void;
  options: readonly SegmentedOption<Value>[];
  className?: string;
  'aria-label': string;
};

/** The one switch between views inside the analytics screens. */
export const ViewTabs = <Value extends string>({ options, ...rest }: ViewTabsProps<Value>) => (
  <SegmentedControl
    size="xs"
    options={options.map((option) => ({ ...option, label: option.label ?? option['aria-label'] }))}
    {...rest}
  />
);
