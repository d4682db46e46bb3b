import { cx } from '#renderer/ui/cx.ts';
import { formatMonthLong, formatWeekday } from '#renderer/ui/formatters.ts';
import { dayKey, monthDays, weekOf } from '../calendar-days.ts';

type MiniMonthProps = {
  /** Any day of it. */
  month: string;
  weekStart: string;
  weekEnd: string;
  onSelectDay: (day: string) => void;
};

export function MiniMonth({ month, weekStart, weekEnd, onSelectDay }: MiniMonthProps) {
  const today = dayKey(new Date());
  const lookOf = (day: string) => {
    if (day === today) return 'bg-primary font-semibold text-on-primary';
    return cx(
      'hover:bg-muted',
      day >= weekStart && day <= weekEnd && 'bg-primary/12',
      day.slice(0, 7) !== month.slice(0, 7) && 'text-muted',
    );
  };
  return (
    <section aria-label="Month">
      <h4 className="pb-2 font-semibold">{formatMonthLong(month)}</h4>
      <div className="grid grid-cols-7 text-center text-caption tabular-nums">
        {weekOf(month).map((day) => (
          <span key={day} aria-hidden className="pb-1 text-faint">
            {formatWeekday(day)[0]}
          </span>
        ))}
        {monthDays(month).map((day) => (
          <button
            key={day}
            type="button"
            aria-label={day}
            aria-current={day === today ? 'date' : undefined}
            onClick={() => onSelectDay(day)}
            className={cx('h-6 rounded-[4px]', lookOf(day))}
          >
            {Number(day.slice(8))}
          </button>
        ))}
      </div>
    </section>
  );
}
