/** Adds one of the App Store's languages. */

import { Plus } from 'lucide-react';
import { useState } from 'react';
import { STORE_LOCALES } from '#renderer/data/countries.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import {
  Command,
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
} from '#renderer/ui/overlays/command.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#renderer/ui/overlays/popover.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { LocaleFlag } from './marks.tsx';

type LocalePickerProps = { existingLocales: readonly string[]; onPick: (code: string) => void };

export function LocalePicker({ existingLocales, onPick }: LocalePickerProps) {
  const [isOpen, setIsOpen] = useState(false);
  const existing = existingLocales.map((code) => code.toLowerCase());
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button size="sm">
          <Plus aria-hidden />
          Add locale
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="w-72 p-0">
        <Command label="Add locale">
          <CommandInput placeholder="Search languages…" autoFocus />
          <CommandList>
            <CommandEmpty>No matching language.</CommandEmpty>
            {STORE_LOCALES.map(({ code, name }) => {
              const isAdded = existing.includes(code.toLowerCase());
              return (
                <CommandItem
                  key={code}
                  value={`${name} ${code}`}
                  disabled={isAdded}
                  onSelect={() => {
                    setIsOpen(false);
                    onPick(code);
                  }}
                >
                  <LocaleFlag code={code} />
                  <span className="truncate" title={name}>
                    {name}
                  </span>
                  <span className="ml-auto shrink-0 font-mono text-caption text-muted">{code}</span>
                  {isAdded && (
                    <Badge variant="muted" size="sm">
                      added
                    </Badge>
                  )}
                </CommandItem>
              );
            })}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
