import { cx } from '#renderer/ui/cx.ts';
import { dayKey, monthDays } from '../calendar-days.ts';

export const WEEKDAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];

const monthAndYear = new Intl.DateTimeFormat('en-US', {
  month: 'long',
  year: 'numeric',
  timeZone: 'UTC',
});

export const monthCaption = (day: string): string => monthAndYear.format(new Date(day));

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
      day.slice(0, 7) !== month.slice(0, 7) && 'text-faint',
    );
  };
  return (
    <section aria-label="Month">
      <h4 className="pb-2 font-semibold">{monthCaption(month)}</h4>
      <div className="grid grid-cols-7 text-center text-caption tabular-nums">
        {WEEKDAYS.map((weekday) => (
          <span key={weekday} aria-hidden className="pb-1 text-faint">
            {weekday[0]}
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
