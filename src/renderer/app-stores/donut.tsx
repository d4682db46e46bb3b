import { Pie, PieChart } from 'recharts';
import { ChartContainer, ChartTooltip, ChartTooltipContent } from '#renderer/ui/charts.tsx';

const COLOURS = [1, 2, 3, 4, 5, 6].map((place) => `var(--color-series-${place})`);

type DonutRow = {
  key: string;
  label: string;
  value: number;
  /** Of them all. */
  share: string;
};

type DonutProps = {
  /** Largest first; as many as there are colours get a slice. */
  rows: readonly DonutRow[];
  /** What stands in the middle, under the largest one's name. */
  figure: string;
};

/** A ring with the list of what it shows. */
export function Donut({ rows, figure }: DonutProps) {
  return (
    <div className="flex min-h-0 flex-1 items-center gap-6 p-4">
      <Ring rows={rows} figure={figure} />
      <ul className="grid max-h-full min-w-0 flex-1 gap-2 overflow-y-auto text-label">
        {rows.map(({ key, label, share }, place) => (
          <li key={key} className="flex items-center gap-2">
            <span
              aria-hidden
              className="size-2 shrink-0 rounded-full"
              style={{ background: COLOURS[place] }}
            />
            <span className="min-w-0 flex-1 truncate" title={label}>
              {label}
            </span>
            <span className="text-muted tabular-nums">{share}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}

function Ring({ rows, figure }: DonutProps) {
  const caption = rows[0]?.label;
  const slices = rows
    .slice(0, COLOURS.length)
    .map(({ label, value }, place) => ({ label, value, fill: COLOURS[place] }));
  return (
    <div className="relative size-50 shrink-0">
      {/* Under the chart, so that its tooltip covers it. */}
      <div className="absolute inset-0 m-auto grid h-fit w-24 text-center">
        <span className="line-clamp-2 text-label text-balance text-muted">{caption}</span>
        <span className="text-title tabular-nums">{figure}</span>
      </div>
      <ChartContainer config={{}} className="relative aspect-square">
        <PieChart accessibilityLayer={false}>
          <ChartTooltip content={<ChartTooltipContent hideLabel />} />
          <Pie
            data={slices}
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
