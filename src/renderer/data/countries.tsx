/** Countries, and languages of store listings: tables, and the picker of a storefront. */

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

/** ISO 3166-1: numeric, two-letter and three-letter code of each. */
const ISO_COUNTRIES =
  '004AFAFG 008ALALB 010AQATA 012DZDZA 016ASASM 020ADAND 024AOAGO 028AGATG 031AZAZE 032ARARG ' +
  '036AUAUS 040ATAUT 044BSBHS 048BHBHR 050BDBGD 051AMARM 052BBBRB 056BEBEL 060BMBMU 064BTBTN ' +
  '068BOBOL 070BABIH 072BWBWA 074BVBVT 076BRBRA 084BZBLZ 086IOIOT 090SBSLB 092VGVGB 096BNBRN ' +
  '100BGBGR 104MMMMR 108BIBDI 112BYBLR 116KHKHM 120CMCMR 124CACAN 132CVCPV 136KYCYM 140CFCAF ' +
  '144LKLKA 148TDTCD 152CLCHL 156CNCHN 158TWTWN 162CXCXR 166CCCCK 170COCOL 174KMCOM 175YTMYT ' +
  '178CGCOG 180CDCOD 184CKCOK 188CRCRI 191HRHRV 192CUCUB 196CYCYP 203CZCZE 204BJBEN 208DKDNK ' +
  '212DMDMA 214DODOM 218ECECU 222SVSLV 226GQGNQ 231ETETH 232ERERI 233EEEST 234FOFRO 238FKFLK ' +
  '239GSSGS 242FJFJI 246FIFIN 248AXALA 250FRFRA 254GFGUF 258PFPYF 260TFATF 262DJDJI 266GAGAB ' +
  '268GEGEO 270GMGMB 275PSPSE 276DEDEU 288GHGHA 292GIGIB 296KIKIR 300GRGRC 304GLGRL 308GDGRD ' +
  '312GPGLP 316GUGUM 320GTGTM 324GNGIN 328GYGUY 332HTHTI 334HMHMD 336VAVAT 340HNHND 344HKHKG ' +
  '348HUHUN 352ISISL 356ININD 360IDIDN 364IRIRN 368IQIRQ 372IEIRL 376ILISR 380ITITA 384CICIV ' +
  '388JMJAM 392JPJPN 398KZKAZ 400JOJOR 404KEKEN 408KPPRK 410KRKOR 414KWKWT 417KGKGZ 418LALAO ' +
  '422LBLBN 426LSLSO 428LVLVA 430LRLBR 434LYLBY 438LILIE 440LTLTU 442LULUX 446MOMAC 450MGMDG ' +
  '454MWMWI 458MYMYS 462MVMDV 466MLMLI 470MTMLT 474MQMTQ 478MRMRT 480MUMUS 484MXMEX 492MCMCO ' +
  '496MNMNG 498MDMDA 499MEMNE 500MSMSR 504MAMAR 508MZMOZ 512OMOMN 516NANAM 520NRNRU 524NPNPL ' +
  '528NLNLD 531CWCUW 533AWABW 534SXSXM 535BQBES 540NCNCL 548VUVUT 554NZNZL 558NINIC 562NENER ' +
  '566NGNGA 570NUNIU 574NFNFK 578NONOR 580MPMNP 581UMUMI 583FMFSM 584MHMHL 585PWPLW 586PKPAK ' +
  '591PAPAN 598PGPNG 600PYPRY 604PEPER 608PHPHL 612PNPCN 616PLPOL 620PTPRT 624GWGNB 626TLTLS ' +
  '630PRPRI 634QAQAT 638REREU 642ROROU 643RURUS 646RWRWA 652BLBLM 654SHSHN 659KNKNA 660AIAIA ' +
  '662LCLCA 663MFMAF 666PMSPM 670VCVCT 674SMSMR 678STSTP 682SASAU 686SNSEN 688RSSRB 690SCSYC ' +
  '694SLSLE 702SGSGP 703SKSVK 704VNVNM 705SISVN 706SOSOM 710ZAZAF 716ZWZWE 724ESESP 728SSSSD ' +
  '729SDSDN 732EHESH 740SRSUR 744SJSJM 748SZSWZ 752SESWE 756CHCHE 760SYSYR 762TJTJK 764THTHA ' +
  '768TGTGO 772TKTKL 776TOTON 780TTTTO 784AEARE 788TNTUN 792TRTUR 795TMTKM 796TCTCA 798TVTUV ' +
  '800UGUGA 804UAUKR 807MKMKD 818EGEGY 826GBGBR 831GGGGY 832JEJEY 833IMIMN 834TZTZA 840USUSA ' +
  '850VIVIR 854BFBFA 858UYURY 860UZUZB 862VEVEN 876WFWLF 882WSWSM 887YEYEM 894ZMZMB';

const ISO_CODES = ISO_COUNTRIES.split(' ').map((codes) => ({
  numeric: codes.slice(0, 3),
  alpha2: codes.slice(3, 5),
  alpha3: codes.slice(5),
}));

/** Keys are of three digits, with zeros in front. */
export const ISO_NUMERIC_TO_ALPHA2: Readonly<Record<string, string>> = Object.fromEntries(
  ISO_CODES.map(({ numeric, alpha2 }) => [numeric, alpha2]),
);

export const numericToAlpha2 = (id: string | number): string | null =>
  ISO_NUMERIC_TO_ALPHA2[String(id).padStart(3, '0')] ?? null;

/** The form in which App Store Connect names territories. */
export const alpha3ToAlpha2 = (code: string): string | null =>
  ISO_CODES.find(({ alpha3 }) => alpha3 === code.toUpperCase())?.alpha2 ?? null;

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

const languageNames = new Intl.DisplayNames('en', { type: 'language' });

/** Google Play has more languages than the App Store, and writes some differently. */
export const localeLabel = (code: string): string =>
  getStoreLocale(code)?.name ?? (languageTag(code) && languageNames.of(code)) ?? code;

/** The country whose flag a language shows; empty where it has none. */
export const localeCountry = (code: string): string =>
  getStoreLocale(code)?.country ?? languageTag(code)?.maximize().region ?? '';

function languageTag(code: string): Intl.Locale | null {
  try {
    return new Intl.Locale(code);
  } catch {
    // Not everything that a store or a model names is a language.
    return null;
  }
}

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
