import { Pie, PieChart } from 'recharts';
import { ChartContainer, ChartTooltip, ChartTooltipContent } from '#renderer/ui/charts.tsx';

const COLOURS = [1, 2, 3, 4, 5, 6].map((place) => `var(--color-series-${place})`);

/** What marks the slice at a place, here and in the list beside it. */
export const sliceColour = (place: number) => COLOURS[place % COLOURS.length];

export function SliceDot({ place }: { place: number }) {
  return (
    <span
      aria-hidden
      className="size-2 shrink-0 rounded-full"
      style={{ background: sliceColour(place) }}
    />
  );
}

type DonutProps = {
  slices: readonly { label: string; value: number }[];
  /** These two stand in the middle. */
  caption: string;
  figure: string;
  /** Names the slice under the pointer, with its value. */
  hasTooltip?: boolean;
};

export function Donut({ slices, caption, figure, hasTooltip = false }: DonutProps) {
  return (
    <div className="relative size-50 shrink-0">
      {/* Under the chart, so that its tooltip covers it. */}
      <div className="absolute inset-0 m-auto grid h-fit w-24 text-center">
        <span className="truncate text-label text-muted" title={caption}>
          {caption}
        </span>
        <span className="text-title tabular-nums">{figure}</span>
      </div>
      <ChartContainer config={{}} className="relative aspect-square">
        <PieChart accessibilityLayer={false}>
          {hasTooltip && <ChartTooltip content={<ChartTooltipContent hideLabel />} />}
          <Pie
            data={slices.map((slice, place) => ({ ...slice, fill: sliceColour(place) }))}
            dataKey="value"
            nameKey="label"
            innerRadius={58}
            outerRadius={84}
            paddingAngle={1.5}
            startAngle={90}
            endAngle={-270}
            stroke="none"
            isAnimationActive={false}
            // The list beside it says the same.
            rootTabIndex={-1}
          />
        </PieChart>
      </ChartContainer>
    </div>
  );
}
