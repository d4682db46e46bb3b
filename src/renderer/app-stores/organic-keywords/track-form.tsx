/** Puts a keyword on the list, in one storefront or several. */

import { Plus } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { STORE_COUNTRY_OPTIONS } from '#renderer/data/countries.tsx';
import { CountryItem, CountryPicker } from '#renderer/data/country-picker.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { CommandEmpty, CommandInput, CommandList } from '#renderer/ui/overlays/command.tsx';
import { addTrackedKeyword, MIN_KEYWORD_LENGTH } from '../keyword-store.ts';
import { useKeywordChange } from './queries.ts';

type TrackFormProps = {
  userId: string;
  /** To which new keywords belong. */
  userAppId: string;
  firstCountry: string;
};

export function TrackForm({ userId, userAppId, firstCountry }: TrackFormProps) {
  const [input, setInput] = useState('');
  const [countries, setCountries] = useState<readonly string[]>([firstCountry]);
  const adding = useKeywordChange((keyword: string) =>
    Promise.all(countries.map((country) => addTrackedKeyword(userId, keyword, userAppId, country))),
  );
  const keyword = input.trim();
  const add = (event: FormEvent) => {
    event.preventDefault();
    if (keyword.length < MIN_KEYWORD_LENGTH || countries.length === 0) return;
    adding.mutate(keyword, { onSuccess: () => setInput('') });
  };
  return (
    <form onSubmit={add} className="flex flex-wrap items-center gap-2">
      <Input
        aria-label="Keyword"
        placeholder="Track a keyword…"
        value={input}
        onChange={(event) => setInput(event.target.value)}
        className="h-7 w-56"
      />
      <CountriesPicker value={countries} onChange={setCountries} />
      <Button
        type="submit"
        variant="soft"
        size="sm"
        disabled={!keyword || countries.length === 0}
        isBusy={adding.isPending}
      >
        <Plus aria-hidden />
        Track
      </Button>
      <Failure error={adding.error} otherwise="Failed to track keyword" />
    </form>
  );
}

type CountriesPickerProps = {
  value: readonly string[];
  onChange: (countries: readonly string[]) => void;
};

/** Stays open: a keyword is mostly followed in several. */
function CountriesPicker({ value, onChange }: CountriesPickerProps) {
  const toggle = (code: string) => {
    const country = code.toLowerCase();
    onChange(
      value.includes(country) ? value.filter((one) => one !== country) : [...value, country],
    );
  };
  const shown = value.length > 3 ? `${value.length} countries` : value.join(', ');
  return (
    <CountryPicker
      name="Countries"
      value={shown}
      chosen={null}
      onValueChange={toggle}
      className="w-36"
      listClassName="min-w-65"
    >
      {() => (
        <>
          <CommandInput placeholder="Search country…" autoFocus />
          <CommandList>
            <CommandEmpty>No matching country.</CommandEmpty>
            {STORE_COUNTRY_OPTIONS.map((option) => (
              <CountryItem
                key={option.code}
                option={option}
                mark={value.includes(option.code.toLowerCase()) ? 'selected' : null}
                onChoose={toggle}
              />
            ))}
          </CommandList>
        </>
      )}
    </CountryPicker>
  );
}
