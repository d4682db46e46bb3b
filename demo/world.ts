/** Countries by their share of the company's customers, with their money. */

import { addDays } from '#common/days.ts';

export type Country = {
  /** Two upper-case letters. */
  code: string;
  /** The three letters by which the App Store calls its storefront. */
  alpha3: string;
  name: string;
  language: string;
  currency: string;
  unitsPerUsd: number;
  /** The share of the first country is 1. */
  weight: number;
};

const ROWS = `
US|USA|United States|en|USD
DE|DEU|Germany|de|EUR
GB|GBR|United Kingdom|en|GBP
JP|JPN|Japan|ja|JPY
FR|FRA|France|fr|EUR
CA|CAN|Canada|en|CAD
AU|AUS|Australia|en|AUD
BR|BRA|Brazil|pt|BRL
ES|ESP|Spain|es|EUR
MX|MEX|Mexico|es|MXN
SE|SWE|Sweden|en|SEK
IN|IND|India|en|INR
IT|ITA|Italy|en|EUR
NL|NLD|Netherlands|en|EUR
KR|KOR|South Korea|en|KRW
CH|CHE|Switzerland|de|CHF
NO|NOR|Norway|en|NOK
DK|DNK|Denmark|en|DKK
PL|POL|Poland|en|PLN
AT|AUT|Austria|de|EUR
BE|BEL|Belgium|fr|EUR
PT|PRT|Portugal|pt|EUR
IE|IRL|Ireland|en|EUR
NZ|NZL|New Zealand|en|NZD
TR|TUR|Türkiye|en|TRY
SG|SGP|Singapore|en|SGD
TW|TWN|Taiwan|en|TWD
HK|HKG|Hong Kong|en|HKD
TH|THA|Thailand|en|THB
ID|IDN|Indonesia|en|IDR
MY|MYS|Malaysia|en|MYR
PH|PHL|Philippines|en|PHP
VN|VNM|Vietnam|en|VND
ZA|ZAF|South Africa|en|ZAR
AE|ARE|United Arab Emirates|en|AED
SA|SAU|Saudi Arabia|en|SAR
IL|ISR|Israel|en|ILS
EG|EGY|Egypt|en|EGP
NG|NGA|Nigeria|en|NGN
CL|CHL|Chile|es|CLP
CO|COL|Colombia|es|COP
PE|PER|Peru|es|PEN
CZ|CZE|Czechia|en|CZK
HU|HUN|Hungary|en|HUF
RO|ROU|Romania|en|RON
FI|FIN|Finland|en|EUR
GR|GRC|Greece|en|EUR
SK|SVK|Slovakia|en|EUR
SI|SVN|Slovenia|en|EUR
HR|HRV|Croatia|en|EUR
EE|EST|Estonia|en|EUR
LV|LVA|Latvia|en|EUR
LT|LTU|Lithuania|en|EUR
LU|LUX|Luxembourg|fr|EUR
BG|BGR|Bulgaria|en|BGN
PK|PAK|Pakistan|en|PKR
KZ|KAZ|Kazakhstan|en|KZT
QA|QAT|Qatar|en|QAR
TZ|TZA|Tanzania|en|TZS
CR|CRI|Costa Rica|es|USD
EC|ECU|Ecuador|es|USD
UY|URY|Uruguay|es|USD`;

const UNITS_PER_USD: Record<string, number> = {
  USD: 1,
  EUR: 0.92,
  GBP: 0.79,
  JPY: 149,
  CAD: 1.37,
  AUD: 1.52,
  BRL: 5.4,
  MXN: 18.2,
  SEK: 10.5,
  INR: 84,
  KRW: 1_370,
  CHF: 0.88,
  NOK: 10.8,
  DKK: 6.87,
  PLN: 3.95,
  NZD: 1.66,
  TRY: 34,
  SGD: 1.34,
  TWD: 32,
  HKD: 7.8,
  THB: 34.5,
  IDR: 15_800,
  MYR: 4.4,
  PHP: 57,
  VND: 25_200,
  ZAR: 18,
  AED: 3.67,
  SAR: 3.75,
  ILS: 3.7,
  EGP: 49,
  NGN: 1_600,
  CLP: 950,
  COP: 4_200,
  PEN: 3.75,
  CZK: 23.2,
  HUF: 370,
  RON: 4.58,
  BGN: 1.8,
  PKR: 278,
  KZT: 490,
  QAR: 3.64,
  TZS: 2_600,
};

/** Largest first. */
export const WORLD: readonly Country[] = ROWS.trim()
  .split('\n')
  .map((row, place) => {
    const [code = '', alpha3 = '', name = '', language = '', currency = ''] = row.split('|');
    const unitsPerUsd = UNITS_PER_USD[currency] ?? 1;
    const weight = Number((1 / (1 + place * 0.9)).toFixed(4));
    return { code, alpha3, name, language, currency, unitsPerUsd, weight };
  });

/** On which the rates of a day were quoted. */
export function lastWorkingDay(day: string): string {
  const weekday = new Date(day).getUTCDay();
  if (weekday === 6) return addDays(day, -1);
  return weekday === 0 ? addDays(day, -2) : day;
}

/** Units of the currency for one US dollar on a day; money drifts by a few per cent a year. */
export function usdRate(currency: string, day: string): number | null {
  const rate = UNITS_PER_USD[currency];
  if (rate === undefined) return null;
  if (currency === 'USD') return 1;
  const quoted = lastWorkingDay(day);
  const month = Number(quoted.slice(0, 4)) * 12 + Number(quoted.slice(5, 7));
  return Number((rate * (1 + 0.02 * Math.sin(month / 2 + rate))).toPrecision(6));
}

export const CURRENCIES = Object.keys(UNITS_PER_USD);
