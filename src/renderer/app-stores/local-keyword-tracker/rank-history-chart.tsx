import { Area, AreaChart, CartesianGrid, XAxis, YAxis } from 'recharts';
import type { LocalKeywordDetails } from '#bridge/keyword-tracker.ts';
import { axisTicks } from '#renderer/ui/axis-ticks.ts';
import {
  CHART_AXIS,
  CHART_GRID,
  CHART_SERIES,
  ChartContainer,
  ChartTooltip,
  ChartTooltipContent,
} from '#renderer/ui/charts.tsx';
import { formatDate, formatDay } from '#renderer/ui/formatters.ts';

type RankHistoryChartProps = {
  row: Pick<LocalKeywordDetails, 'keyword'> & {
    /** A check is known by its time, or by its day alone. */
    history: readonly Pick<LocalKeywordDetails['history'][number], 'checkedAt' | 'rank'>[];
  };
  className?: string;
};

const formatCheck = (time: string) =>
  time.length > 'YYYY-MM-DD'.length ? formatDate(time) : formatDay(time);

/** The first place is at the top. */
export default function RankHistoryChart({ row, className = 'h-45' }: RankHistoryChartProps) {
  const points = row.history.filter(({ rank }) => rank !== null);
  const places = axisTicks(Math.max(4, ...points.map(({ rank }) => rank ?? 0)));
  const ticks = [1, ...places.filter((place) => place > 1 && Number.isInteger(place))];
  const lowest = Math.max(...ticks);
  return (
    <ChartContainer
      config={{ rank: { label: 'Rank', color: 'var(--color-series-1)' } }}
      role="img"
      aria-label={`Rank for “${row.keyword}” over time`}
      className={className}
    >
      <AreaChart data={points}>
        <CartesianGrid {...CHART_GRID} />
        <XAxis
          {...CHART_AXIS}
          dataKey="checkedAt"
          minTickGap={32}
          tickFormatter={(time: string) => formatDay(time)}
        />
        <YAxis
          {...CHART_AXIS}
          reversed
          interval={0}
          width={36}
          domain={[1, lowest]}
          ticks={ticks}
        />
        <ChartTooltip
          content={
            <ChartTooltipContent
              labelFormatter={(time) => formatCheck(String(time))}
              formatter={(rank) => (
                <>
                  <span className="text-muted">Rank</span>
                  <span className="ml-auto pl-4 font-mono tabular-nums">#{String(rank)}</span>
                </>
              )}
            />
          }
        />
        <Area
          {...CHART_SERIES}
          type="monotone"
          dataKey="rank"
          // The area lies under the line, and the axis stands on its head.
          baseValue={lowest}
          stroke="var(--color-rank)"
          fill="var(--color-rank)"
          activeDot={{ r: 4 }}
        />
      </AreaChart>
    </ChartContainer>
  );
}
