import { ChevronDown, ChevronLeft, ChevronRight } from 'lucide-react';
import { type ComponentProps, useEffect, useRef } from 'react';
import {
  type ChevronProps,
  type DayButtonProps,
  DayPicker,
  type DropdownProps,
  getDefaultClassNames,
} from 'react-day-picker';
import { Button, type ButtonVariant, buttonVariants } from './controls.tsx';
import { cx } from './cx.ts';
import { formatDateLong, formatMonthLong, formatMonthName, formatWeekday } from './formatters.ts';

const defaults = getDefaultClassNames();

type CalendarProps = ComponentProps<typeof DayPicker> & { buttonVariant?: ButtonVariant };

export function Calendar({
  className,
  classNames,
  showOutsideDays = true,
  captionLayout = 'label',
  buttonVariant = 'ghost',
  formatters,
  components,
  ...rest
}: CalendarProps) {
  const step = buttonVariants({ variant: buttonVariant, size: 'icon-sm' });
  return (
    <DayPicker
      className={cx('ui-calendar', className)}
      classNames={{
        button_previous: cx(defaults.button_previous, step),
        button_next: cx(defaults.button_next, step),
        ...classNames,
      }}
      formatters={{
        formatMonthDropdown: formatMonthName,
        formatCaption: formatMonthLong,
        formatWeekdayName: formatWeekday,
        ...formatters,
      }}
      components={{
        Chevron,
        Dropdown,
        DayButton: CalendarDayButton,
        ...components,
      }}
      {...{ showOutsideDays, captionLayout }}
      {...rest}
    />
  );
}

const CHEVRONS = { left: ChevronLeft, right: ChevronRight, down: ChevronDown, up: ChevronDown };

function Chevron({ orientation = 'down', className }: ChevronProps) {
  const Mark = CHEVRONS[orientation];
  return <Mark aria-hidden className={cx('rtl:rotate-180', className)} />;
}

function Dropdown({ options = [], className, ...rest }: DropdownProps) {
  return (
    <select className="ui-field ui-native-select" {...rest}>
      {options.map((option) => (
        <option key={option.value} value={option.value} disabled={option.disabled}>
          {option.label}
        </option>
      ))}
    </select>
  );
}

export function CalendarDayButton({ day, modifiers, className, ...rest }: DayButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (modifiers.focused) button.current?.focus();
  }, [modifiers.focused]);
  return (
    <Button
      ref={button}
      variant="ghost"
      size="icon-sm"
      className={cx('ui-calendar-day', className)}
      data-day={formatDateLong(day.date)}
      data-state={selectionOf(modifiers)}
      {...rest}
    />
  );
}

function selectionOf(modifiers: DayButtonProps['modifiers']) {
  if (modifiers.range_middle) return 'range-middle';
  if (modifiers.range_start) return 'range-start';
  if (modifiers.range_end) return 'range-end';
  return modifiers.selected ? 'single' : undefined;
}
