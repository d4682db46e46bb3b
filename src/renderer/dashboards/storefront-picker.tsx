/** The store country whose listing a page shows: one that is synced, or one of the app's languages. */

import { ChevronDown } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { languagesToStorefrontCodes } from '#renderer/ads/language-storefronts.ts';
import { getStoreCountryOption, type StoreCountryOption } from '#renderer/shell/countries.tsx';
import { CountryFlag } from '#renderer/shell/country-flag.tsx';
import { type DatabaseReply, dataOf } from '#renderer/shell/database-reply.ts';
import { supabase } from '#renderer/shell/session.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandSeparator,
} from '#renderer/ui/overlays/command.tsx';
import {
  Popover,
  PopoverContent,
  PopoverTrigger,
  popoverContainerFor,
} from '#renderer/ui/overlays/popover.tsx';

export type SyncedStorefront = { country: string; synced_at: string };

type ListingRow = { country: string | null; synced_at: string | null };

/** The storefronts of which an app row has a snapshot, newest first. */
export async function listStoreListingCountries(userAppId: string): Promise<SyncedStorefront[]> {
  const reply = await supabase
    .from('app_store_listings')
    .select('country, synced_at')
    .eq('user_app_id', userAppId)
    .order('synced_at', { ascending: false });
  return newestByCountry(dataOf(reply as DatabaseReply<ListingRow[]>));
}

/** Rows come newest first. */
export function newestByCountry(rows: readonly ListingRow[]): SyncedStorefront[] {
  const countries = new Map<string, SyncedStorefront>();
  for (const { country: stored, synced_at } of rows) {
    const country = stored?.toLowerCase() || 'us';
    if (!countries.has(country)) countries.set(country, { country, synced_at: synced_at ?? '' });
  }
  return [...countries.values()];
}

const byLabel = new Intl.Collator().compare;

const optionsOf = (codes: readonly string[]): StoreCountryOption[] =>
  codes
    .flatMap((code) => getStoreCountryOption(code) ?? [])
    .sort((a, b) => byLabel(a.label, b.label));

export function storefrontChoices(
  languageCodes: readonly string[],
  syncedCountries: readonly string[],
) {
  const languages = languagesToStorefrontCodes(languageCodes);
  const synced = [...new Set(syncedCountries.map((code) => code.toLowerCase()))];
  const [language] = languages;
  const isOnly = languages.length === 1 && synced.every((code) => code === language);
  return {
    /** The one storefront that the app has, so that there is nothing to choose. */
    only: (isOnly && language) || null,
    synced: optionsOf(synced),
    others: optionsOf(languages.filter((code) => !synced.includes(code))),
    isEmpty: languages.length + synced.length === 0,
  };
}

type StorefrontComboboxProps = {
  value: string;
  onValueChange: (code: string) => void;
  syncedCountries?: readonly string[];
  /** Of two letters each. */
  languageCodes?: readonly string[];
  size?: 'default' | 'sm';
  disabled?: boolean;
  className?: string;
};

export function StorefrontCombobox({
  value,
  onValueChange,
  syncedCountries = [],
  languageCodes = [],
  size = 'default',
  disabled = false,
  className,
}: StorefrontComboboxProps) {
  const [isOpen, setIsOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const { only, synced, others, isEmpty } = storefrontChoices(languageCodes, syncedCountries);
  const chosen = getStoreCountryOption(value);

  useEffect(() => {
    if (only && value !== only) onValueChange(only);
  }, [only, value, onValueChange]);

  const choose = (code: string) => {
    onValueChange(code);
    setIsOpen(false);
  };
  const [cached] = synced;
  const listed = only ? [...synced, ...others] : others;
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger asChild>
        <Button
          ref={trigger}
          type="button"
          variant="outline"
          size={size === 'sm' ? 'sm' : 'md'}
          disabled={disabled || isEmpty}
          aria-label={`Storefront: ${chosen?.label ?? (value.toUpperCase() || 'none')}`}
          className={className}
        >
          {chosen && <CountryFlag code={chosen.code} />}
          <span className="truncate">{chosen?.label ?? (value.toUpperCase() || 'Storefront')}</span>
          <ChevronDown
            aria-hidden
            className={cx('text-muted transition-transform', isOpen && 'rotate-180')}
          />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        container={popoverContainerFor(trigger.current)}
        className="w-72 p-0"
      >
        <Command label="Storefront">
          {!only && <CommandInput placeholder="Search localization…" autoFocus />}
          <CommandList>
            <CommandEmpty>No matching localization.</CommandEmpty>
            {!only && synced.length > 0 && (
              <CommandGroup heading="Synced">
                {synced.map((option) => (
                  <StorefrontItem key={option.code} option={option} isSynced onSelect={choose} />
                ))}
              </CommandGroup>
            )}
            {!only && synced.length > 0 && others.length > 0 && <CommandSeparator />}
            {listed.length > 0 && (
              <CommandGroup heading={only ? 'Localization' : 'Localizations'}>
                {only && listed[0] && (
                  <Hint>
                    Matches your app languages — <Named option={listed[0]} />.
                  </Hint>
                )}
                {!only && cached && synced.length === 1 && (
                  <Hint>
                    Listing cached for <Named option={cached} />. Select another storefront to load
                    its listing.
                  </Hint>
                )}
                {listed.map((option) => (
                  <StorefrontItem
                    key={option.code}
                    option={option}
                    isSynced={synced.includes(option)}
                    onSelect={choose}
                  />
                ))}
              </CommandGroup>
            )}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}

type StorefrontItemProps = {
  option: StoreCountryOption;
  isSynced: boolean;
  onSelect: (code: string) => void;
};

function StorefrontItem({ option, isSynced, onSelect }: StorefrontItemProps) {
  const { code, label } = option;
  return (
    <CommandItem value={`${label} ${code.toUpperCase()}`} onSelect={() => onSelect(code)}>
      <CountryFlag code={code} />
      <span className="truncate" title={label}>
        {label}
      </span>
      {isSynced && <span className="ml-auto shrink-0 text-caption text-muted">synced</span>}
    </CommandItem>
  );
}

const Hint = ({ children }: { children: React.ReactNode }) => (
  <p className="px-2 pb-1.5 text-label text-muted">{children}</p>
);

const Named = ({ option }: { option: StoreCountryOption }) => (
  <span className="text-foreground">
    <CountryFlag code={option.code} className="inline-block align-[-1px]" /> {option.label}
  </span>
);
