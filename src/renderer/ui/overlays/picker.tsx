/** A list behind a button, of which one is chosen. A long one stands by name and is searched. */

import { Check, ChevronDown } from 'lucide-react';
import { type ComponentProps, type ReactElement, type ReactNode, useState } from 'react';
import { cx } from '../cx.ts';
import { findable, SHORT_LIST } from '../findable.ts';
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from './command.tsx';
import { Popover, PopoverContent, PopoverTrigger } from './popover.tsx';

export type PickerChoice = {
  value: string;
  /** By which it is found. */
  label: string;
  /** An address. */
  icon?: string | null;
  /** Follows the label. */
  note?: ReactNode;
  /** The heading under which it stands. */
  group?: string | null;
  /** Its note says why. */
  isDisabled?: boolean;
};

type PickerProps = {
  /** What is chosen here, such as "App". */
  name: string;
  /** Before all others: no choice, or all of them. */
  first?: PickerChoice | null;
  choices: readonly PickerChoice[];
  /** Null where none is chosen yet, or a choice does something at once. */
  value: string | null;
  onChoose: (value: string) => void;
  align?: 'start' | 'end';
  /** The button that opens it. */
  children: ReactElement;
};

export function Picker({ name, first, choices, value, onChoose, align, children }: PickerProps) {
  const [isOpen, setIsOpen] = useState(false);
  const itemOf = ({ value: own, label, icon, note, isDisabled }: PickerChoice) => (
    <CommandItem
      key={own}
      disabled={isDisabled}
      value={own}
      keywords={[label]}
      onSelect={() => {
        setIsOpen(false);
        onChoose(own);
      }}
    >
      <ChoiceIcon src={icon} />
      <span className="truncate" title={label}>
        {label}
      </span>
      {note}
      {own === value && <Check aria-label="Chosen" className="ml-auto" />}
    </CommandItem>
  );
  const groups = Map.groupBy(choices, ({ group }) => group ?? '');
  return (
    <Popover modal open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        align={align}
        className="w-auto max-w-80 min-w-[max(10rem,var(--radix-popover-trigger-width))] overflow-hidden p-0"
      >
        <Command label={name} filter={qualityOf} defaultValue={value ?? undefined}>
          {/* Typing narrows a short list, too. */}
          <div className={cx(choices.length <= SHORT_LIST && 'sr-only')}>
            <CommandInput autoFocus placeholder="Search…" />
          </div>
          <CommandList>
            <CommandEmpty>Nothing has this name.</CommandEmpty>
            {first && itemOf(first)}
            {[...groups].map(([heading, members]) => (
              <CommandGroup key={heading} heading={heading || undefined}>
                {findable(members, ({ label }) => label).map(itemOf)}
              </CommandGroup>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}

/** Names that begin with what was typed come first. */
function qualityOf(_value: string, typed: string, [label = '']: string[] = []): number {
  const place = label.toLowerCase().indexOf(typed.trim().toLowerCase());
  return place === 0 ? 1 : place > 0 ? 0.5 : 0;
}

/** Also for the button that shows the choice. */
export const ChoiceIcon = ({ src }: { src: string | null | undefined }) =>
  src ? <img src={src} alt="" className="size-4 shrink-0 rounded-[4px]" /> : null;

type PickerFieldProps = ComponentProps<'button'> & {
  size?: 'default' | 'sm';
  /** While nothing is chosen. */
  placeholder?: string;
};

/** The button of a picker where a form or a bar has a field. Its content is the choice. */
export function PickerField({
  size = 'default',
  placeholder,
  className,
  children,
  ...rest
}: PickerFieldProps) {
  return (
    <button
      type="button"
      role="combobox"
      aria-expanded={false}
      className={cx('ui-field ui-select-trigger', className)}
      data-size={size}
      data-placeholder={children ? undefined : ''}
      {...rest}
    >
      <span>{children || placeholder}</span>
      <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted" />
    </button>
  );
}
