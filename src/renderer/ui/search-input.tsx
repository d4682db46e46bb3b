import { type ComponentProps, useEffect, useState } from 'react';
import { Input } from './controls.tsx';
import { useSettled } from './settled.ts';

type SearchInputProps = Omit<ComponentProps<'input'>, 'type' | 'value' | 'onChange'> & {
  onSearch: (text: string) => void;
};

/** Tells what somebody types once they pause, so that a long list isn't drawn anew for every letter. */
export function SearchInput({ onSearch, ...input }: SearchInputProps) {
  const [typed, setTyped] = useState('');
  const search = useSettled(typed.trim());
  useEffect(() => onSearch(search), [search, onSearch]);
  return (
    <Input
      type="search"
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      // Whoever goes on to a button means what they have typed.
      onBlur={() => onSearch(typed.trim())}
      {...input}
    />
  );
}
