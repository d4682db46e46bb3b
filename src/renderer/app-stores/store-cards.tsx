/** The cards of a store overview. Each store's overview says what they show. */

import { type ReactNode, useState } from 'react';
import { Area, AreaChart, CartesianGrid, XAxis, YAxis } from 'recharts';
import type { DailyFigure, DayRow } from '#common/periods.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { axisTicks, axisWidth } from '#renderer/ui/axis-ticks.ts';
import {
  BarMeterList,
  type BarMeterRow,
  Card,
  CardHeader,
  EmptyNote,
} from '#renderer/ui/card-primitives.tsx';
import {
  CHART_AXIS,
  CHART_GRID,
  ChartContainer,
  ChartTooltip,
  ChartTooltipContent,
} from '#renderer/ui/charts.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatCompact, formatDay, formatPercent } from '#renderer/ui/formatters.ts';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Donut } from './donut.tsx';
import { type ColouredMetric, colourOf } from './metric-colours.ts';
import { WorldDownloadsMap } from './world-downloads-map.tsx';

type CardTab = {
  value: string;
  label: ReactNode;
  /** A short figure in the header while the tab is open. */
  trailing?: ReactNode;
  content: ReactNode;
};

/** Of cards side by side: whatever tab is open, nothing below them moves. */
export const CARD_HEIGHT = 'h-86';

type TabbedCardProps = {
  name: string;
  tabs: readonly CardTab[];
  className?: string;
  bodyClassName?: string;
};

/** Keeps the chosen tab in mind while it isn't offered, and shows the first one meanwhile. */
export function TabbedCard({ name, tabs, className, bodyClassName }: TabbedCardProps) {
  const [chosen, setChosen] = useState<string>();
  const open = tabs.find((tab) => tab.value === chosen) ?? tabs[0];
  return (
    <Card className={className}>
      <Tabs value={open?.value} onValueChange={setChosen} className="min-h-0 flex-1 gap-0">
        <CardHeader
          tabs={
            <TabsList aria-label={name}>
              {tabs.map((tab) => (
                <TabsTrigger key={tab.value} value={tab.value}>
                  {tab.label}
                </TabsTrigger>
              ))}
            </TabsList>
          }
          trailing={open?.trailing}
        />
        {open && (
          <TabsContent
            value={open.value}
            className={cx(
              'flex min-h-0 flex-1 flex-col overflow-y-auto -outline-offset-2',
              bodyClassName,
            )}
          >
            {open.content}
          </TabsContent>
        )}
      </Tabs>
    </Card>
  );
}

/** Largest first. */
type ChannelSource = { key: string; label: string; value: number };

type ChannelBodyProps = { sources: readonly ChannelSource[]; emptyNote: string };

export function ChannelBody({ sources, emptyNote }: ChannelBodyProps) {
  const [largest] = sources;
  if (!largest) return <EmptyNote>{emptyNote}</EmptyNote>;
  const total = columnSum(sources, 'value');
  const rows = sources.map((source) => ({
    ...source,
    share: total > 0 ? formatPercent(source.value / total, 0) : '—',
  }));
  return <Donut rows={rows} figure={formatCompact(largest.value)} />;
}

/** A step that nobody has told of isn't one that nobody took. */
export const FunnelBars = ({
  steps,
}: {
  steps: readonly (readonly [label: string, figure: DailyFigure | null])[];
}) => (
  <BarMeterList
    loading={false}
    rows={steps.map(([label, figure]) => ({
      ...{ key: label, label, value: figure?.value ?? 0 },
      display: formatCompact(figure?.value),
    }))}
  />
);

export const columnSum = <Key extends string>(
  rows: readonly Readonly<Record<Key, number>>[],
  key: Key,
): number => rows.reduce((total, row) => total + row[key], 0);

type CountryFigure = { country: string; downloads: number };

const countryRows = (countries: readonly CountryFigure[]): BarMeterRow[] =>
  countries.map(({ country, downloads }) => ({
    key: country,
    label: (
      <>
        <CountryFlag code={country} />
        <span title={countryDisplayName(country)}>{countryDisplayName(country)}</span>
      </>
    ),
    value: downloads,
    display: formatCompact(downloads),
  }));

type BreakdownCardProps = {
  countries: readonly CountryFigure[];
  sources: readonly BarMeterRow[];
  /** What the bars count, and the part that is marked inside those of the sources. */
  captions: { country: string; source: string; sourcePart: string };
};

export function BreakdownCard({ countries, sources, captions }: BreakdownCardProps) {
  const tab = (
    value: string,
    label: string,
    caption: ReactNode,
    rows: readonly BarMeterRow[],
    colour: string,
  ) => ({
    value,
    label,
    trailing: rows.length > 0 && (
      <>
        All (<ShortFigure value={columnSum(rows, 'value')} />)
      </>
    ),
    content: (
      <>
        <p className="ui-eyebrow flex items-center justify-end gap-1.5 px-4 pt-2">{caption}</p>
        <BarMeterList rows={rows} loading={false} colour={colour} />
      </>
    ),
  });
  return (
    <TabbedCard
      name="Breakdown"
      className={CARD_HEIGHT}
      tabs={[
        tab('country', 'Country', captions.country, countryRows(countries), colourOf('downloads')),
        tab(
          'source',
          'Source',
          <>
            <span aria-hidden className="size-2 rounded-[2px] bg-series-1/40" />
            <span className="mr-auto">{captions.sourcePart}</span>
            {captions.source}
          </>,
          sources,
          colourOf('impressions'),
        ),
      ]}
    />
  );
}

type GeoCardProps = {
  countries: readonly CountryFigure[];
  /** What is counted, such as "downloads". */
  unit: string;
  className?: string;
};

export function GeoCard({ countries, unit, className }: GeoCardProps) {
  const total = columnSum(countries, 'downloads');
  const trailing = (
    <>
      <ShortFigure value={total} /> {unit}
    </>
  );
  return (
    <TabbedCard
      name="World"
      className={className}
      bodyClassName="aspect-98/52"
      tabs={[
        {
          value: 'map',
          label: 'Map',
          trailing,
          content: <WorldDownloadsMap variant="embed" data={countries} totalDownloads={total} />,
        },
        {
          value: 'country',
          label: 'Country',
          trailing,
          content: (
            <BarMeterList
              rows={countryRows(countries)}
              loading={false}
              colour={colourOf('downloads')}
            />
          ),
        },
      ]}
    />
  );
}

export type TrendMetric<Key extends ColouredMetric> = {
  key: Key;
  label: string;
  /** Its unit, for what isn't a plain count. */
  format?: (value: number) => string;
  formatTick?: (value: number) => string;
  /** At the pointer. */
  formatExact?: (value: number) => string;
};

type TrendCardProps<Key extends ColouredMetric> = {
  series: readonly DayRow<Key>[];
  totals: Readonly<Record<Key, number>>;
  /** The first is shown first; the last stands alone when none has anything. */
  metrics: readonly TrendMetric<Key>[];
};

export function TrendCard<Key extends ColouredMetric>({
  series,
  totals,
  metrics,
}: TrendCardProps<Key>) {
  const filled = metrics.filter(({ key }) => series.some((day) => (day[key] ?? 0) > 0));
  const offered = filled.length > 0 ? filled : metrics.slice(-1);
  return (
    <TabbedCard
      name="Trend"
      tabs={offered.map((metric) => ({
        value: metric.key,
        label: (
          <span>
            {metric.label} (<ShortFigure value={totals[metric.key]} format={metric.format} />)
          </span>
        ),
        content:
          filled.length > 0 ? (
            <TrendChart series={series} metric={metric} />
          ) : (
            <EmptyNote>No daily series for this period.</EmptyNote>
          ),
      }))}
    />
  );
}

type TrendChartProps<Key extends ColouredMetric> = {
  series: TrendCardProps<Key>['series'];
  metric: TrendMetric<Key>;
};

function TrendChart<Key extends ColouredMetric>({ series, metric }: TrendChartProps<Key>) {
  const { key, label, formatTick = formatCompact, formatExact } = metric;
  const colour = colourOf(key);
  const ticks = axisTicks(Math.max(...series.map((day) => day[key] ?? 0)));
  const points = series.map((day) => ({ day: formatDay(day.date), value: day[key] }));
  return (
    <ChartContainer config={{ value: { label, color: colour } }} className="aspect-auto h-60 px-2">
      <AreaChart data={points} margin={{ top: 8, right: 8, bottom: 0, left: 0 }}>
        <CartesianGrid {...CHART_GRID} />
        <XAxis
          dataKey="day"
          {...CHART_AXIS}
          interval="equidistantPreserveEnd"
          minTickGap={28}
          fontSize={11}
        />
        <YAxis
          {...CHART_AXIS}
          tickSize={0}
          tickMargin={6}
          width={axisWidth(ticks.map(formatTick))}
          fontSize={11}
          ticks={ticks}
          domain={[0, ticks.at(-1) ?? 0]}
          tickFormatter={formatTick}
        />
        <ChartTooltip
          content={<ChartTooltipContent className="w-45" formatValue={formatExact} />}
        />
        <Area
          dataKey="value"
          type="monotone"
          stroke={colour}
          strokeWidth={1.5}
          fill={colour}
          fillOpacity={0.12}
          isAnimationActive={false}
        />
      </AreaChart>
    </ChartContainer>
  );
}
