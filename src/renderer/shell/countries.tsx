/** Countries, and languages of store listings: tables, and the picker of a storefront. */

import { ChevronDown } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import {
  Command,
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
} from '#renderer/ui/overlays/command.tsx';
import {
  Popover,
  PopoverContent,
  PopoverTrigger,
  popoverContainerFor,
} from '#renderer/ui/overlays/popover.tsx';
import { CountryFlag } from './country-flag.tsx';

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

/** ISO 3166-1: pairs of numeric and two-letter code. */
const ISO_COUNTRIES =
  '004AF 008AL 010AQ 012DZ 016AS 020AD 024AO 028AG 031AZ 032AR 036AU 040AT 044BS 048BH 050BD 051AM ' +
  '052BB 056BE 060BM 064BT 068BO 070BA 072BW 074BV 076BR 084BZ 086IO 090SB 092VG 096BN 100BG 104MM ' +
  '108BI 112BY 116KH 120CM 124CA 132CV 136KY 140CF 144LK 148TD 152CL 156CN 158TW 162CX 166CC 170CO ' +
  '174KM 175YT 178CG 180CD 184CK 188CR 191HR 192CU 196CY 203CZ 204BJ 208DK 212DM 214DO 218EC 222SV ' +
  '226GQ 231ET 232ER 233EE 234FO 238FK 239GS 242FJ 246FI 248AX 250FR 254GF 258PF 260TF 262DJ 266GA ' +
  '268GE 270GM 275PS 276DE 288GH 292GI 296KI 300GR 304GL 308GD 312GP 316GU 320GT 324GN 328GY 332HT ' +
  '334HM 336VA 340HN 344HK 348HU 352IS 356IN 360ID 364IR 368IQ 372IE 376IL 380IT 384CI 388JM 392JP ' +
  '398KZ 400JO 404KE 408KP 410KR 414KW 417KG 418LA 422LB 426LS 428LV 430LR 434LY 438LI 440LT 442LU ' +
  '446MO 450MG 454MW 458MY 462MV 466ML 470MT 474MQ 478MR 480MU 484MX 492MC 496MN 498MD 499ME 500MS ' +
  '504MA 508MZ 512OM 516NA 520NR 524NP 528NL 531CW 533AW 534SX 535BQ 540NC 548VU 554NZ 558NI 562NE ' +
  '566NG 570NU 574NF 578NO 580MP 581UM 583FM 584MH 585PW 586PK 591PA 598PG 600PY 604PE 608PH 612PN ' +
  '616PL 620PT 624GW 626TL 630PR 634QA 638RE 642RO 643RU 646RW 652BL 654SH 659KN 660AI 662LC 663MF ' +
  '666PM 670VC 674SM 678ST 682SA 686SN 688RS 690SC 694SL 702SG 703SK 704VN 705SI 706SO 710ZA 716ZW ' +
  '724ES 728SS 729SD 732EH 740SR 744SJ 748SZ 752SE 756CH 760SY 762TJ 764TH 768TG 772TK 776TO 780TT ' +
  '784AE 788TN 792TR 795TM 796TC 798TV 800UG 804UA 807MK 818EG 826GB 831GG 832JE 833IM 834TZ 840US ' +
  '850VI 854BF 858UY 860UZ 862VE 876WF 882WS 887YE 894ZM';

/** Keys are of three digits, with zeros in front. */
export const ISO_NUMERIC_TO_ALPHA2: Readonly<Record<string, string>> = Object.fromEntries(
  ISO_COUNTRIES.split(' ').map((pair) => [pair.slice(0, 3), pair.slice(3)]),
);

export const numericToAlpha2 = (id: string | number): string | null =>
  ISO_NUMERIC_TO_ALPHA2[String(id).padStart(3, '0')] ?? null;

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

const regionNames = new Intl.DisplayNames('en', { type: 'region' });

/** Whatever is no two-letter code stays as it is. */
export function countryDisplayName(code: string): string {
  const letters = code.toUpperCase();
  if (!/^[A-Z]{2}$/.test(letters)) return code;
  return COMMON_NAMES[letters] ?? regionNames.of(letters) ?? code;
}

export type StoreCountryOption = { code: string; label: string; flag: string };

const byLabel = new Intl.Collator('en').compare;

export const STORE_COUNTRY_OPTIONS: readonly StoreCountryOption[] = Object.values(
  ISO_NUMERIC_TO_ALPHA2,
)
  .map((code) => ({
    code: code.toLowerCase(),
    label: countryDisplayName(code),
    flag: iso2ToFlagEmoji(code),
  }))
  .sort((a, b) => byLabel(a.label, b.label));

export function getStoreCountryOption(code: string): StoreCountryOption | null {
  const wanted = code.toLowerCase();
  return STORE_COUNTRY_OPTIONS.find((option) => option.code === wanted) ?? null;
}

export type StoreLocale = { code: string; name: string; country: string; flag: string };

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

export const localeLabel = (code: string): string => getStoreLocale(code)?.name ?? code;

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
  const [isOpen, setIsOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const chosen = getStoreCountryOption(value);
  return (
    <div className={className}>
      <Popover open={isOpen} onOpenChange={setIsOpen}>
        <PopoverTrigger asChild>
          <Button
            ref={trigger}
            type="button"
            variant="outline"
            size="sm"
            disabled={disabled}
            aria-label={`Country: ${chosen?.label ?? (value.toUpperCase() || 'none')}`}
            className={triggerClassName}
          >
            {chosen && <CountryFlag code={chosen.code} />}
            <span className="truncate">{chosen?.label ?? (value.toUpperCase() || 'Country')}</span>
            <ChevronDown
              aria-hidden
              className={cx('ml-auto text-muted transition-transform', isOpen && 'rotate-180')}
            />
          </Button>
        </PopoverTrigger>
        <PopoverContent
          container={popoverContainerFor(trigger.current)}
          className="w-(--radix-popover-trigger-width) min-w-65 p-0"
        >
          <Command label="Country">
            <CommandInput placeholder="Search country…" autoFocus />
            <CommandList>
              <CommandEmpty>No matching country.</CommandEmpty>
              {STORE_COUNTRY_OPTIONS.map((option) => (
                <CommandItem
                  key={option.code}
                  value={`${option.label} ${option.code.toUpperCase()}`}
                  onSelect={() => {
                    onValueChange(option.code);
                    setIsOpen(false);
                  }}
                >
                  <CountryFlag code={option.code} />
                  <span className="truncate" title={option.label}>
                    {option.label}
                  </span>
                  {option === chosen && (
                    <span className="ml-auto shrink-0 text-caption text-muted">selected</span>
                  )}
                </CommandItem>
              ))}
            </CommandList>
          </Command>
        </PopoverContent>
      </Popover>
    </div>
  );
}
