/** The store country whose listing a page shows: one that is synced, or one of the app's languages. */

import { type ReactNode, useEffect } from 'react';
import { getStoreCountryOption, type StoreCountryOption } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { CountryItem, CountryPicker } from '#renderer/data/country-picker.tsx';
import { languagesToStorefrontCodes } from '#renderer/data/language-storefronts.ts';
import { supabase } from '#renderer/data/session.ts';
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandList,
  CommandSeparator,
} from '#renderer/ui/overlays/command.tsx';

type SyncedStorefront = { country: string; synced_at: string };

type ListingRow = { country: string | null; synced_at: string | null };

/** The storefronts of which an app row has a snapshot, newest first. */
export async function listStoreListingCountries(userAppId: string): Promise<SyncedStorefront[]> {
  const { data } = await supabase
    .from('app_store_listings')
    .select('country, synced_at')
    .eq('user_app_id', userAppId)
    .order('synced_at', { ascending: false });
  return newestByCountry(data);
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

const optionsOf = (codes: readonly string[]): StoreCountryOption[] =>
  codes
    .flatMap((code) => getStoreCountryOption(code) ?? [])
    .sort((a, b) => a.label.localeCompare(b.label));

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
  const { only, synced, others, isEmpty } = storefrontChoices(languageCodes, syncedCountries);

  useEffect(() => {
    if (only && value !== only) onValueChange(only);
  }, [only, value, onValueChange]);

  const [cached] = synced;
  const listed = only ? [...synced, ...others] : others;
  return (
    <CountryPicker
      name="Storefront"
      value={value}
      chosen={getStoreCountryOption(value)}
      onValueChange={onValueChange}
      size={size === 'sm' ? 'sm' : 'md'}
      disabled={disabled || isEmpty}
      className={className}
      align="end"
      listClassName="w-72"
    >
      {(choose) => (
        <>
          {!only && <CommandInput placeholder="Search localization…" autoFocus />}
          <CommandList>
            <CommandEmpty>No matching localization.</CommandEmpty>
            {!only && synced.length > 0 && (
              <CommandGroup heading="Synced">
                {synced.map((option) => (
                  <CountryItem key={option.code} option={option} mark="synced" onChoose={choose} />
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
                  <CountryItem
                    key={option.code}
                    option={option}
                    mark={synced.includes(option) ? 'synced' : null}
                    onChoose={choose}
                  />
                ))}
              </CommandGroup>
            )}
          </CommandList>
        </>
      )}
    </CountryPicker>
  );
}

const Hint = ({ children }: { children: ReactNode }) => (
  <p className="px-2 pb-1.5 text-label text-muted">{children}</p>
);

const Named = ({ option }: { option: StoreCountryOption }) => (
  <span className="text-foreground">
    <CountryFlag code={option.code} className="inline-block align-[-1px]" /> {option.label}
  </span>
);
