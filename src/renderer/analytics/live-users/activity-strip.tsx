import { sumOf } from '#common/figures.ts';
import { cx } from '#renderer/ui/cx.ts';

const DAYS = 7;

type ActivityStripProps = {
  /** Events a day, today last. */
  values: readonly number[] | null | undefined;
  className?: string;
};

/** The last seven days as small squares: the more happened, the stronger. */
export function ActivityStrip({ values, className }: ActivityStripProps) {
  if (!values?.length) return null;
  const days = values.slice(-DAYS);
  const maximum = Math.max(1, ...days);
  const told = days.map((value, place) => {
    const daysAgo = days.length - 1 - place;
    return daysAgo === 0 ? `Today: ${value}` : `${daysAgo}d ago: ${value}`;
  });
  return (
    <span
      role="img"
      aria-label={`${sumOf(days)} events in the last 7 days`}
      title={told.join('\n')}
      className={cx('inline-flex gap-0.5', className)}
    >
      {days.map((value, place) => (
        <span
          key={told[place]}
          className="size-2 rounded-[2px] bg-muted"
          style={
            value > 0
              ? {
                  background: `color-mix(in oklab, var(--color-series-1) ${Math.round(30 + (value / maximum) * 70)}%, var(--color-muted))`,
                }
              : undefined
          }
        />
      ))}
    </span>
  );
}
