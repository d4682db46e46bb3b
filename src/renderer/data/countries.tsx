/** Countries, and languages of store listings: tables, and the picker of a storefront. */

import { countryName, countryOfLanguage, languageName } from '#common/english-names.ts';
import { ISO_COUNTRIES } from '#common/iso-countries.ts';
import { CommandEmpty, CommandInput, CommandList } from '#renderer/ui/overlays/command.tsx';
import { CountryItem, CountryPicker } from './country-picker.tsx';

const WHITE_FLAG = '\u{1F3F3}\uFE0F';
const FIRST_REGIONAL_INDICATOR = 0x1f1e6;

export function iso2ToFlagEmoji(code: string): string {
  const letters = code.toUpperCase();
  if (!/^[A-Z]{2}$/.test(letters)) return WHITE_FLAG;
  const indicators = [...letters].map(
    (letter) => FIRST_REGIONAL_INDICATOR + letter.charCodeAt(0) - 'A'.charCodeAt(0),
  );
  return String.fromCodePoint(...indicators);
}

/** Keys are of three digits, with zeros in front. */
export const ISO_NUMERIC_TO_ALPHA2: Readonly<Record<string, string>> = Object.fromEntries(
  ISO_COUNTRIES.map(({ numeric, alpha2 }) => [numeric, alpha2]),
);

export const numericToAlpha2 = (id: string | number): string | null =>
  ISO_NUMERIC_TO_ALPHA2[String(id).padStart(3, '0')] ?? null;

/** The form in which App Store Connect names territories. */
export const alpha3ToAlpha2 = (code: string): string | null =>
  ISO_COUNTRIES.find(({ alpha3 }) => alpha3 === code.toUpperCase())?.alpha2 ?? null;

/** Where people know a country by another name than the standard's. */
const COMMON_NAMES: Readonly<Record<string, string>> = {
  US: 'United States',
  BO: 'Bolivia',
  VE: 'Venezuela',
  TZ: 'Tanzania',
  CD: 'DR Congo',
  FM: 'Micronesia',
  NL: 'Netherlands',
  GB: 'United Kingdom',
  RU: 'Russia',
  MD: 'Moldova',
  MK: 'North Macedonia',
  KR: 'South Korea',
  KP: 'North Korea',
  IR: 'Iran',
  SY: 'Syria',
  VN: 'Vietnam',
  TW: 'Taiwan',
  MO: 'Macau',
  BN: 'Brunei',
  LA: 'Laos',
  TR: 'Turkey',
  CV: 'Cape Verde',
  SZ: 'Eswatini',
  CI: 'Ivory Coast',
  CG: 'Congo',
  VA: 'Vatican City',
  PS: 'Palestine',
  CZ: 'Czech Republic',
  TL: 'East Timor',
};

/** Whatever is no two-letter code stays as it is. */
export function countryDisplayName(code: string): string {
  const letters = code.toUpperCase();
  if (!/^[A-Z]{2}$/.test(letters)) return code;
  return COMMON_NAMES[letters] ?? countryName(letters);
}

export type StoreCountryOption = { code: string; label: string; flag: string };

export const STORE_COUNTRY_OPTIONS: readonly StoreCountryOption[] = Object.values(
  ISO_NUMERIC_TO_ALPHA2,
)
  .map((code) => ({
    code: code.toLowerCase(),
    label: countryDisplayName(code),
    flag: iso2ToFlagEmoji(code),
  }))
  .sort((a, b) => a.label.localeCompare(b.label, 'en'));

export function getStoreCountryOption(code: string): StoreCountryOption | null {
  const wanted = code.toLowerCase();
  return STORE_COUNTRY_OPTIONS.find((option) => option.code === wanted) ?? null;
}

type StoreLocale = { code: string; name: string; country: string; flag: string };

/** Languages of App Store listings, each with the country whose flag it shows. */
export const STORE_LOCALES: readonly StoreLocale[] = (
  [
    ['ar-SA', 'Arabic', 'SA'],
    ['ca', 'Catalan', 'ES'],
    ['cs', 'Czech', 'CZ'],
    ['da', 'Danish', 'DK'],
    ['de-DE', 'German', 'DE'],
    ['el', 'Greek', 'GR'],
    ['en-AU', 'English (Australia)', 'AU'],
    ['en-CA', 'English (Canada)', 'CA'],
    ['en-GB', 'English (U.K.)', 'GB'],
    ['en-US', 'English (U.S.)', 'US'],
    ['es-ES', 'Spanish (Spain)', 'ES'],
    ['es-MX', 'Spanish (Mexico)', 'MX'],
    ['fi', 'Finnish', 'FI'],
    ['fr-CA', 'French (Canada)', 'CA'],
    ['fr-FR', 'French', 'FR'],
    ['he', 'Hebrew', 'IL'],
    ['hi', 'Hindi', 'IN'],
    ['hr', 'Croatian', 'HR'],
    ['hu', 'Hungarian', 'HU'],
    ['id', 'Indonesian', 'ID'],
    ['it', 'Italian', 'IT'],
    ['ja', 'Japanese', 'JP'],
    ['ko', 'Korean', 'KR'],
    ['ms', 'Malay', 'MY'],
    ['nl-NL', 'Dutch', 'NL'],
    ['no', 'Norwegian', 'NO'],
    ['pl', 'Polish', 'PL'],
    ['pt-BR', 'Portuguese (Brazil)', 'BR'],
    ['pt-PT', 'Portuguese (Portugal)', 'PT'],
    ['ro', 'Romanian', 'RO'],
    ['ru', 'Russian', 'RU'],
    ['sk', 'Slovak', 'SK'],
    ['sv', 'Swedish', 'SE'],
    ['th', 'Thai', 'TH'],
    ['tr', 'Turkish', 'TR'],
    ['uk', 'Ukrainian', 'UA'],
    ['vi', 'Vietnamese', 'VN'],
    ['zh-Hans', 'Chinese (Simplified)', 'CN'],
    ['zh-Hant', 'Chinese (Traditional)', 'TW'],
  ] as const
).map(([code, name, country]) => ({ code, name, country, flag: iso2ToFlagEmoji(country) }));

export const getStoreLocale = (code: string): StoreLocale | null =>
  STORE_LOCALES.find((locale) => locale.code === code) ?? null;

/** Google Play has more languages than the App Store, and writes some differently. */
export const localeLabel = (code: string): string =>
  getStoreLocale(code)?.name ?? languageName(code);

/** The country whose flag a language shows; empty where it has none. */
export const localeCountry = (code: string): string =>
  getStoreLocale(code)?.country ?? countryOfLanguage(code);

type CountryComboboxProps = {
  /** A storefront code in any case, or an empty text. */
  value: string;
  onValueChange: (code: string) => void;
  className?: string;
  triggerClassName?: string;
  disabled?: boolean;
};

export function CountryCombobox({
  value,
  onValueChange,
  className,
  triggerClassName,
  disabled,
}: CountryComboboxProps) {
  const chosen = getStoreCountryOption(value);
  return (
    <div className={className}>
      <CountryPicker
        name="Country"
        {...{ value, chosen, onValueChange, disabled }}
        className={triggerClassName}
        listClassName="w-(--radix-popover-trigger-width) min-w-65"
      >
        {(choose) => (
          <>
            <CommandInput placeholder="Search country…" autoFocus />
            <CommandList>
              <CommandEmpty>No matching country.</CommandEmpty>
              {STORE_COUNTRY_OPTIONS.map((option) => (
                <CountryItem
                  key={option.code}
                  option={option}
                  mark={option === chosen ? 'selected' : null}
                  onChoose={choose}
                />
              ))}
            </CommandList>
          </>
        )}
      </CountryPicker>
    </div>
  );
}
