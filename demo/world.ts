/** Countries by their share of the company's customers, with their money. */

export type Country = {
  /** Two upper-case letters. */
  code: string;
  name: string;
  language: string;
  currency: string;
  unitsPerUsd: number;
  /** The share of the first country is 1. */
  weight: number;
};

const ROWS = `
US|United States|en|USD
DE|Germany|de|EUR
GB|United Kingdom|en|GBP
JP|Japan|ja|JPY
FR|France|fr|EUR
CA|Canada|en|CAD
AU|Australia|en|AUD
BR|Brazil|pt|BRL
ES|Spain|es|EUR
MX|Mexico|es|MXN
SE|Sweden|en|SEK
IN|India|en|INR
IT|Italy|en|EUR
NL|Netherlands|en|EUR
KR|South Korea|en|KRW
CH|Switzerland|de|CHF
NO|Norway|en|NOK
DK|Denmark|en|DKK
PL|Poland|en|PLN
AT|Austria|de|EUR
BE|Belgium|fr|EUR
PT|Portugal|pt|EUR
IE|Ireland|en|EUR
NZ|New Zealand|en|NZD
TR|Türkiye|en|TRY
SG|Singapore|en|SGD
TW|Taiwan|en|TWD
HK|Hong Kong|en|HKD
TH|Thailand|en|THB
ID|Indonesia|en|IDR
MY|Malaysia|en|MYR
PH|Philippines|en|PHP
VN|Vietnam|en|VND
ZA|South Africa|en|ZAR
AE|United Arab Emirates|en|AED
SA|Saudi Arabia|en|SAR
IL|Israel|en|ILS
EG|Egypt|en|EGP
NG|Nigeria|en|NGN
CL|Chile|es|CLP
CO|Colombia|es|COP
PE|Peru|es|PEN
CZ|Czechia|en|CZK
HU|Hungary|en|HUF
RO|Romania|en|RON
FI|Finland|en|EUR
GR|Greece|en|EUR
SK|Slovakia|en|EUR
SI|Slovenia|en|EUR
HR|Croatia|en|EUR
EE|Estonia|en|EUR
LV|Latvia|en|EUR
LT|Lithuania|en|EUR
LU|Luxembourg|fr|EUR
BG|Bulgaria|en|BGN
PK|Pakistan|en|PKR
KZ|Kazakhstan|en|KZT
QA|Qatar|en|QAR
TZ|Tanzania|en|TZS
CR|Costa Rica|es|USD
EC|Ecuador|es|USD
UY|Uruguay|es|USD`;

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
    const [code = '', name = '', language = '', currency = ''] = row.split('|');
    const unitsPerUsd = UNITS_PER_USD[currency] ?? 1;
    const weight = Number((1 / (1 + place * 0.9)).toFixed(4));
    return { code, name, language, currency, unitsPerUsd, weight };
  });

/** Units of the currency for one US dollar on a day; money drifts by a few per cent a year. */
export function usdRate(currency: string, day: string): number | null {
  const rate = UNITS_PER_USD[currency];
  if (rate === undefined) return null;
  if (currency === 'USD') return 1;
  const month = Number(day.slice(0, 4)) * 12 + Number(day.slice(5, 7));
  return Number((rate * (1 + 0.02 * Math.sin(month / 2 + rate))).toPrecision(6));
}

export const CURRENCIES = Object.keys(UNITS_PER_USD);
