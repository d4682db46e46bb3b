import { useState } from 'react';
import { Area, AreaChart, CartesianGrid, XAxis, YAxis } from 'recharts';
import {
  type AiVisibilityModel,
  type AiVisibilityTrendPoint,
  assistantLabel,
} from '#common/ai-visibility.ts';
import {
  CHART_AXIS,
  CHART_GRID,
  CHART_SERIES,
  ChartContainer,
  ChartTooltip,
  ChartTooltipContent,
} from '#renderer/ui/charts.tsx';
import { SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatDay } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { wholePct } from '../reference/pieces.tsx';

type Metric = 'visibilityPct' | 'sentimentPct' | 'promptsWithOwner';

const METRICS: Readonly<
  Record<Metric, { label: string; format: (value: number) => string; colour: string }>
> = {
  visibilityPct: { label: 'Visibility', format: wholePct, colour: 'var(--color-series-3)' },
  sentimentPct: { label: 'Sentiment', format: wholePct, colour: 'var(--color-series-1)' },
  promptsWithOwner: {
    label: 'Prompts mentioning you',
    format: (value) => String(Math.round(value)),
    colour: 'var(--color-series-4)',
  },
};

const OPTIONS = Object.entries(METRICS).map(([value, { label }]) => ({
  value: value as Metric,
  label,
}));

type TrendChartProps = {
  series: readonly AiVisibilityTrendPoint[];
  model: AiVisibilityModel;
  windowDays: number;
  /** Small, and of the visibility alone. */
  isCompact?: boolean;
};

export function TrendChart({ series, model, windowDays, isCompact = false }: TrendChartProps) {
  const [chosen, setMetric] = useState<Metric>('visibilityPct');
  const height = isCompact ? 'h-30' : 'h-55';
  const metric = isCompact ? 'visibilityPct' : chosen;
  const { label, format, colour } = METRICS[metric];
  /** A day on which nobody named the app has no tone. */
  const shown = (value: number | null) => (value === null ? '—' : format(value));
  const last = series.at(-1);
  if (!last) {
    return (
      <EmptyState
        dense
        tone="dashed"
        title="No history yet — the chart will populate after a few scans."
      />
    );
  }
  const rows = series.map(({ date, ...point }) => ({
    day: formatDay(date),
    value: point[metric],
  }));
  const chart = (
    <ChartContainer
      config={{ value: { label, color: colour } }}
      role="img"
      aria-label={`${label} over the last ${windowDays} days`}
      className={height}
    >
      <AreaChart data={rows}>
        <CartesianGrid {...CHART_GRID} />
        <XAxis {...CHART_AXIS} dataKey="day" minTickGap={isCompact ? 30 : 20} />
        <YAxis
          {...CHART_AXIS}
          width={42}
          allowDecimals={false}
          {...(metric === 'promptsWithOwner'
            ? { domain: [0, 'auto'] }
            : { domain: [0, 100], unit: '%' })}
        />
        <ChartTooltip
          content={
            <ChartTooltipContent
              formatter={(value) => (
                <>
                  <span className="text-muted">{label}</span>
                  <span className="ml-auto pl-4 tabular-nums">{format(Number(value))}</span>
                </>
              )}
            />
          }
        />
        <Area
          {...CHART_SERIES}
          type="monotone"
          dataKey="value"
          stroke="var(--color-value)"
          fill="var(--color-value)"
          dot={rows.length === 1}
          connectNulls
          activeDot={{ r: 4 }}
        />
      </AreaChart>
    </ChartContainer>
  );
  if (isCompact) return chart;
  return (
    <Panel className="grid gap-3">
      <div className="flex items-start justify-between gap-4">
        <div>
          <p className="text-label text-muted">
            Trend · {assistantLabel(model)} · last {windowDays}d
          </p>
          <p className="text-figure tabular-nums">{shown(last[metric])}</p>
        </div>
        <SegmentedControl
          aria-label="Metric"
          size="xs"
          value={metric}
          options={OPTIONS}
          onValueChange={setMetric}
        />
      </div>
      {chart}
    </Panel>
  );
}
