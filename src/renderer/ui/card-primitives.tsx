/** What the cards of the store and revenue dashboards are built of. They draw what they are given. */

import type { ReactNode } from 'react';
import { SegmentedControl } from './controls.tsx';
import { cx } from './cx.ts';
import { formatNumber } from './formatters.ts';
import { Panel } from './layout/panel.tsx';
import { KpiTile, MetricStrip } from './layout/tiles.tsx';
import { Delta, Skeleton } from './states.tsx';

export function Card({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <Panel
      tone="default"
      padding="none"
      className={cx('flex min-w-0 flex-col overflow-hidden', className)}
    >
      {children}
    </Panel>
  );
}

type CardHeaderProps = {
  /** A tab list that switches the card's body, or a title. */
  tabs: ReactNode;
  /** A short figure, such as a total. */
  trailing?: ReactNode;
};

export function CardHeader({ tabs, trailing }: CardHeaderProps) {
  return (
    <header className="flex min-h-10 items-center justify-between gap-2 border-b border-border px-2 py-1">
      {typeof tabs === 'string' ? <h3 className="px-2 font-semibold">{tabs}</h3> : tabs}
      {trailing && (
        // A longer one takes two lines beside the tabs.
        <span className="pr-2 text-right text-caption leading-3.5 text-balance text-muted tabular-nums">
          {trailing}
        </span>
      )}
    </header>
  );
}

/** Stands in a card's body where a chart or a list has nothing to show. */
export function EmptyNote({ children }: { children: string }) {
  return (
    <p className="grid min-h-24 flex-1 place-items-center px-4 text-center text-label text-muted">
      {children}
    </p>
  );
}

export type BarMeterRow = {
  key: string;
  label: ReactNode;
  value: number;
  /** The value as the user reads it. */
  display: string;
  /** A part of `value`, drawn inside its bar. */
  secondary?: number;
};

const SHOWN_ROWS = 10;
const PLACEHOLDER_ROWS = 8;
/** In per cent: a row at 0 keeps a stub. */
const SHORTEST_BAR = 4;

/** The first rows, in the order given, each over a bar as long as its value. */
export function BarMeterList({
  rows,
  loading,
  colour = 'var(--color-series-1)',
}: {
  rows: readonly BarMeterRow[];
  loading: boolean;
  /** Of what the bars count. */
  colour?: string;
}) {
  if (loading) {
    return (
      <div className="grid gap-0.5 p-2">
        {Array.from({ length: PLACEHOLDER_ROWS }, (_, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: placeholders are all the same
          <Skeleton key={place} className="h-6" />
        ))}
      </div>
    );
  }
  if (rows.length === 0) return <EmptyNote>No breakdown for this period.</EmptyNote>;
  const maximum = Math.max(1, ...rows.map((row) => row.value));
  return (
    <ol className="grid grid-cols-1 gap-0.5 p-2">
      {rows.slice(0, SHOWN_ROWS).map((row) => (
        <BarMeter key={row.key} row={row} maximum={maximum} colour={colour} />
      ))}
    </ol>
  );
}

type BarMeterProps = { row: BarMeterRow; maximum: number; colour: string };

function BarMeter({ row, maximum, colour }: BarMeterProps) {
  const { label, value, display, secondary } = row;
  const length = Math.max(SHORTEST_BAR, (value / maximum) * 100);
  const inner =
    secondary !== undefined && value > 0
      ? Math.min(length, Math.max(0, (secondary / value) * length))
      : 0;
  return (
    <li className="relative flex h-6 items-center gap-3 px-2 text-label">
      <Bar length={length} colour={colour} />
      {inner > 0 && <Bar length={inner} colour={colour} isPart />}
      <span
        className="relative flex min-w-0 flex-1 items-center gap-2 *:truncate"
        title={typeof label === 'string' ? label : undefined}
      >
        {typeof label === 'string' ? <span>{label}</span> : label}
      </span>
      <span className="relative shrink-0 tabular-nums" title={formatNumber(value)}>
        {display}
      </span>
    </li>
  );
}

/** A part lies over the whole, so it is the darker of the two. */
function Bar({
  length,
  colour,
  isPart = false,
}: {
  length: number;
  colour: string;
  isPart?: boolean;
}) {
  return (
    <span
      aria-hidden
      className="absolute inset-y-0 left-0 rounded-[4px]"
      style={{
        width: `${length}%`,
        background: `color-mix(in srgb, ${colour} ${isPart ? 22 : 14}%, transparent)`,
      }}
    />
  );
}

/** `pct` is the size of the change and never negative. */
export type KpiDelta = { pct: number; up: boolean };

export type KpiStripItem = {
  key: string;
  label: string;
  value: string;
  /** What the value means, on hover. */
  hint?: string | null;
  delta: KpiDelta | null;
  /** Such as uninstalls. */
  isBetterLow?: boolean;
};

type KpiProps = Omit<KpiStripItem, 'key'> & {
  active?: boolean;
  onClick?: () => void;
  loading?: boolean;
  /** Under the figure. */
  footer?: ReactNode;
};

/** A figure with its change; stands in a `MetricStrip`. */
export function Kpi({
  label,
  value,
  hint,
  delta,
  isBetterLow,
  loading = false,
  ...tile
}: KpiProps) {
  return (
    <KpiTile
      label={label}
      value={
        loading ? (
          <Skeleton className="my-1 h-5 w-20" />
        ) : (
          <span title={hint ?? undefined} className="flex flex-wrap items-baseline gap-x-1.5">
            {value}
            {delta && <Delta value={delta.up ? delta.pct : -delta.pct} isBetterLow={isBetterLow} />}
          </span>
        )
      }
      {...tile}
    />
  );
}

const LONGEST_ROW = 5;

/** Rows of one length: figures that don't fit side by side take two. */
export const stripColumns = (count: number): number =>
  count > LONGEST_ROW ? Math.ceil(count / 2) : count;

export function KpiStrip({ items, loading }: { items: readonly KpiStripItem[]; loading: boolean }) {
  return (
    <MetricStrip columns={stripColumns(items.length)}>
      {items.map(({ key, ...item }) => (
        <Kpi key={key} {...item} loading={loading} />
      ))}
    </MetricStrip>
  );
}

export type RangeOption<Value extends string | number = string | number> = {
  value: Value;
  label: string;
};

type StoreRangePillsProps<Value extends string | number> = {
  options: readonly RangeOption<Value>[];
  value: Value;
  /** Gets the option's own value: a number stays one. */
  onChange: (value: Value) => void;
};

export function StoreRangePills<Value extends string | number>({
  options,
  value,
  onChange,
}: StoreRangePillsProps<Value>) {
  return (
    <SegmentedControl
      aria-label="Date range"
      value={String(value)}
      options={options.map((option) => ({ value: String(option.value), label: option.label }))}
      onValueChange={(picked) => {
        const option = options.find((candidate) => String(candidate.value) === picked);
        if (option) onChange(option.value);
      }}
    />
  );
}
