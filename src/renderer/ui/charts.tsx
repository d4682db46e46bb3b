/** The frame of every chart: its series' names and colours, and the tooltip that shows them. */

import {
  type ComponentProps,
  type CSSProperties,
  createContext,
  type ReactNode,
  use,
  useId,
} from 'react';
import { ResponsiveContainer, Tooltip } from 'recharts';
import { cx } from './cx.ts';
import { formatNumber } from './formatters.ts';

/** By data key, or by row name where the rows are the series, as in a pie. */
type ChartConfig = Readonly<Record<string, { label?: ReactNode; color?: string }>>;

const Config = createContext<ChartConfig>({});

/** Few lines, no axis line, nothing that moves: spread these into a chart's grid, axes and series. */
export const CHART_GRID = { vertical: false } as const;
export const CHART_AXIS = { axisLine: false, tickLine: false, tickMargin: 8 } as const;
export const CHART_SERIES = {
  strokeWidth: 1.5,
  fillOpacity: 0.08,
  isAnimationActive: false,
} as const;

type ChartContainerProps = Omit<ComponentProps<'div'>, 'children'> & {
  config: ChartConfig;
  /** One chart. Its series take their colours as `var(--color-KEY)`. */
  children: ComponentProps<typeof ResponsiveContainer>['children'];
};

export function ChartContainer({
  id,
  config,
  className,
  style,
  children,
  ...rest
}: ChartContainerProps) {
  const ownId = useId().replaceAll(':', '');
  const colours = Object.fromEntries(
    Object.entries(config)
      .filter(([, series]) => series.color)
      .map(([key, series]) => [`--color-${key}`, series.color]),
  ) as CSSProperties;
  return (
    <Config value={config}>
      <div
        data-chart={`chart-${id ?? ownId}`}
        className={cx('ui-chart', className)}
        style={{ ...colours, ...style }}
        {...rest}
      >
        <ResponsiveContainer initialDimension={{ width: 320, height: 180 }}>
          {children}
        </ResponsiveContainer>
      </div>
    </Config>
  );
}

export const ChartTooltip = Tooltip;

/** What a chart says of one series at the point under the pointer. */
export type ChartTooltipItem = {
  name?: string | number;
  value?: unknown;
  dataKey?: unknown;
  type?: string;
  color?: string;
  payload?: Record<string, unknown>;
};

type ChartTooltipContentProps = {
  /** These three come from the tooltip. */
  active?: boolean;
  payload?: readonly ChartTooltipItem[];
  label?: string | number;
  indicator?: 'dot' | 'line' | 'dashed';
  hideLabel?: boolean;
  hideIndicator?: boolean;
  labelFormatter?: (label: ReactNode, items: readonly ChartTooltipItem[]) => ReactNode;
  /** Draws a series' whole row. */
  formatter?: (
    value: unknown,
    name: string | number,
    item: ChartTooltipItem,
    index: number,
    row: Record<string, unknown> | undefined,
  ) => ReactNode;
  /** Writes the numbers, such as those of money. */
  formatValue?: (value: number) => string;
  color?: string;
  nameKey?: string;
  labelKey?: string;
  className?: string;
  labelClassName?: string;
};

export function ChartTooltipContent(props: ChartTooltipContentProps) {
  const { active, payload = [], indicator = 'dot', hideIndicator = false, className } = props;
  const config = use(Config);
  const [first] = payload;
  if (!active || !first) return null;
  const label = tooltipLabel(props, first, config);
  const isNested = payload.length === 1 && indicator !== 'dot';
  return (
    <div className={cx('ui-chart-tooltip', className)}>
      {!isNested && label}
      {payload.map((item, index) => {
        if (item.type === 'none') return null;
        const key = props.nameKey ?? item.name ?? textOf(item.dataKey) ?? 'value';
        const { formatter } = props;
        return (
          <div key={`${String(item.dataKey)} ${item.name}`} className="flex items-center gap-2">
            {formatter && hasValue(item) && item.name !== undefined ? (
              formatter(item.value, item.name, item, index, item.payload)
            ) : (
              <>
                {!hideIndicator && (
                  <Indicator kind={indicator} color={props.color ?? colourOf(item)} />
                )}
                <div className="flex flex-col">
                  {isNested && label}
                  <span className="text-muted">
                    {entryOf(config, item, key)?.label ?? item.name}
                  </span>
                </div>
                {hasValue(item) && (
                  <span className="ml-auto pl-4 font-mono tabular-nums">
                    {typeof item.value === 'number'
                      ? (props.formatValue ?? formatNumber)(item.value)
                      : String(item.value)}
                  </span>
                )}
              </>
            )}
          </div>
        );
      })}
    </div>
  );
}

function tooltipLabel(
  {
    label,
    labelKey,
    hideLabel,
    labelFormatter,
    labelClassName,
    payload = [],
  }: ChartTooltipContentProps,
  first: ChartTooltipItem,
  config: ChartConfig,
): ReactNode {
  if (hideLabel) return null;
  const key = labelKey ?? textOf(first.dataKey) ?? first.name ?? 'value';
  const value =
    labelKey === undefined && label !== undefined
      ? (config[label]?.label ?? label)
      : entryOf(config, first, key)?.label;
  const text = labelFormatter ? labelFormatter(value, payload) : value;
  if (text === undefined || text === null || text === '') return null;
  return <div className={cx('font-medium', labelClassName)}>{text}</div>;
}

function Indicator({ kind, color }: { kind: 'dot' | 'line' | 'dashed'; color?: string }) {
  const shape = {
    dot: 'size-2 rounded-[2px]',
    line: 'w-1 self-stretch rounded-[2px]',
    dashed: 'w-0 self-stretch border-l-2 border-dashed',
  }[kind];
  const style = kind === 'dashed' ? { borderColor: color } : { backgroundColor: color };
  return <span aria-hidden className={cx('shrink-0', shape)} style={style} />;
}

/** A series is configured under its key, or under the name that its row carries under that key. */
function entryOf(config: ChartConfig, item: ChartTooltipItem, key: string | number) {
  const named = textOf(item.payload?.[key]);
  return (named === undefined ? undefined : config[named]) ?? config[key];
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined;

const hasValue = (item: ChartTooltipItem) => item.value !== undefined && item.value !== null;

const colourOf = (item: ChartTooltipItem) => textOf(item.payload?.fill) ?? item.color;
