type ScoreBarProps = {
  value: number;
  maximum?: number;
  /** Of the filled part. */
  colour?: string;
};

/** As wide as there is room. */
export function ScoreBar({
  value,
  maximum = 100,
  colour = 'var(--color-series-1)',
}: ScoreBarProps) {
  const width = Math.min(100, (value / maximum) * 100);
  return (
    <span className="flex items-center gap-3">
      <span aria-hidden className="ui-progress flex-1">
        <span
          className="transition-[width] duration-500"
          style={{ width: `${width}%`, background: colour }}
        />
      </span>
      <span className="w-8 text-right tabular-nums">{value}</span>
    </span>
  );
}
