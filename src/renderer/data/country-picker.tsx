/** The button and the list of whatever lets the user choose a country. */

import { ChevronDown } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Command, CommandItem } from '#renderer/ui/overlays/command.tsx';
import {
  Popover,
  PopoverContent,
  PopoverTrigger,
  popoverContainerFor,
} from '#renderer/ui/overlays/popover.tsx';
import type { StoreCountryOption } from './countries.tsx';
import { CountryFlag } from './country-flag.tsx';

type CountryPickerProps = {
  /** What is chosen here, such as "Storefront". */
  name: string;
  value: string;
  /** Null for a `value` that is no known country. */
  chosen: StoreCountryOption | null;
  onValueChange: (code: string) => void;
  size?: 'sm' | 'md';
  disabled?: boolean;
  className?: string;
  align?: 'start' | 'end';
  listClassName: string;
  /** What the list holds; `choose` also closes it. */
  children: (choose: (code: string) => void) => ReactNode;
};

export function CountryPicker({
  name,
  value,
  chosen,
  onValueChange,
  size = 'sm',
  disabled,
  className,
  align,
  listClassName,
  children,
}: CountryPickerProps) {
  const [isOpen, setIsOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const label = chosen?.label ?? value.toUpperCase();
  const choose = (code: string) => {
    onValueChange(code);
    setIsOpen(false);
  };
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button
          ref={trigger}
          variant={size === 'sm' ? 'secondary' : 'outline'}
          size={size}
          disabled={disabled}
          aria-label={`${name}: ${label || 'none'}`}
          className={className}
        >
          {chosen && <CountryFlag code={chosen.code} />}
          <span className="truncate">{label || name}</span>
          <ChevronDown
            aria-hidden
            className={cx('ml-auto text-muted transition-transform', isOpen && 'rotate-180')}
          />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align={align}
        container={popoverContainerFor(trigger.current)}
        className={cx('p-0', listClassName)}
      >
        <Command label={name}>{children(choose)}</Command>
      </PopoverContent>
    </Popover>
  );
}

type CountryItemProps = {
  option: StoreCountryOption;
  /** A word at the end of the line. */
  mark: string | null;
  onChoose: (code: string) => void;
};

/** Found by its name and by its code. */
export function CountryItem({ option: { code, label }, mark, onChoose }: CountryItemProps) {
  return (
    <CommandItem value={`${label} ${code.toUpperCase()}`} onSelect={() => onChoose(code)}>
      <CountryFlag code={code} />
      <span className="truncate" title={label}>
        {label}
      </span>
      {mark && <span className="ml-auto shrink-0 text-caption text-muted">{mark}</span>}
    </CommandItem>
  );
}
