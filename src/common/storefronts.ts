/** The App Store's storefronts with the language that most people speak there. */

import { countryName } from './english-names.ts';

export type Storefront = { code: string; name: string; language: string };

const BY_LANGUAGE: Readonly<Record<string, string>> = {
  en: 'us gb ca au nz ie in sg za ng ke ph pk',
  ms: 'my',
  de: 'de at ch',
  fr: 'fr be lu',
  es: 'es mx ar cl co pe',
  it: 'it',
  pt: 'pt br',
  nl: 'nl',
  sv: 'se',
  no: 'no',
  da: 'dk',
  fi: 'fi',
  pl: 'pl',
  cs: 'cz',
  sk: 'sk',
  hu: 'hu',
  ro: 'ro',
  bg: 'bg',
  el: 'gr',
  hr: 'hr',
  sl: 'si',
  uk: 'ua',
  ru: 'ru kz',
  tr: 'tr',
  he: 'il',
  ar: 'ae sa eg',
  ja: 'jp',
  ko: 'kr',
  zh: 'cn tw hk',
  th: 'th',
  vi: 'vn',
  id: 'id',
  uz: 'uz',
};

const LANGUAGES: ReadonlyMap<string, string> = new Map(
  Object.entries(BY_LANGUAGE).flatMap(([language, codes]) =>
    codes.split(' ').map((code): [string, string] => [code, language]),
  ),
);

/** In the order in which they are offered. */
const CODES =
  'us gb ca au nz ie in sg za ng ke ph my de at ch fr be lu es mx ar cl co pe it pt br nl se no dk ' +
  'fi pl cz sk hu ro bg gr hr si ua ru tr il ae sa eg jp kr cn tw hk th vn id pk kz uz';

/** Where the standard's English names differ from those that the store's owners use. */
const NAMES: Readonly<Record<string, string>> = {
  cn: 'China mainland',
  hk: 'Hong Kong',
  tr: 'Türkiye',
};

export const APP_STORE_STOREFRONTS: readonly Storefront[] = CODES.split(' ').map((code) => ({
  code,
  name: NAMES[code] ?? countryName(code.toUpperCase()),
  language: LANGUAGES.get(code) ?? 'en',
}));

const BY_CODE = new Map(APP_STORE_STOREFRONTS.map((storefront) => [storefront.code, storefront]));

export const getStorefront = (code: string): Storefront | null =>
  BY_CODE.get(code.toLowerCase()) ?? null;

export const storefrontName = (code: string): string =>
  getStorefront(code)?.name ?? code.toUpperCase();
