import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import type { GithubRepo } from '#common/api/integrations.ts';
import { Button } from '#renderer/ui/controls.tsx';
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from '#renderer/ui/overlays/command.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#renderer/ui/overlays/popover.tsx';

type GithubRepoComboboxProps = {
  repos: readonly GithubRepo[];
  /** Its full name; empty for none. */
  value: string;
  onValueChange: (fullName: string) => void;
  isLoading: boolean;
  disabled?: boolean;
};

export function GithubRepoCombobox({
  repos,
  value,
  onValueChange,
  isLoading,
  disabled = false,
}: GithubRepoComboboxProps) {
  const [isOpen, setIsOpen] = useState(false);
  const isEmpty = repos.length === 0;
  const placeholder = isLoading ? 'Loading…' : isEmpty ? 'No repos available' : 'Repository';
  const owners = [...Map.groupBy(repos, ({ owner }) => owner)].sort(([one], [other]) =>
    one.localeCompare(other),
  );
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="outline"
          disabled={disabled || isEmpty}
          aria-label={`Repository: ${value || 'none'}`}
          className="min-w-0 flex-1 justify-between"
        >
          <span className={value ? 'truncate font-mono text-label' : 'truncate text-muted'}>
            {value || placeholder}
          </span>
          <ChevronDown aria-hidden className="text-muted" />
        </Button>
      </PopoverTrigger>
      <PopoverContent className="w-80 p-0">
        <Command label="Repository">
          <CommandInput placeholder="Search repositories…" autoFocus />
          <CommandList>
            <CommandEmpty>No matching repository.</CommandEmpty>
            {owners.map(([owner, owned]) => (
              <CommandGroup key={owner} heading={owner}>
                {owned.map(({ fullName, name, private: isPrivate }) => (
                  <CommandItem
                    key={fullName}
                    value={fullName}
                    onSelect={() => {
                      onValueChange(fullName);
                      setIsOpen(false);
                    }}
                  >
                    <span className="truncate font-mono text-label" title={fullName}>
                      {name}
                    </span>
                    {isPrivate && (
                      <span className="ml-auto shrink-0 text-caption text-muted">private</span>
                    )}
                  </CommandItem>
                ))}
              </CommandGroup>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
