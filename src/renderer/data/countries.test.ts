import { expect, test } from 'vitest';
import {
  countryDisplayName,
  getStoreCountryOption,
  ISO_NUMERIC_TO_ALPHA2,
  iso2ToFlagEmoji,
  localeCountry,
  localeLabel,
  numericToAlpha2,
  STORE_COUNTRY_OPTIONS,
  STORE_LOCALES,
} from './countries.tsx';

test.each([
  ['fr', '🇫🇷'],
  ['FR', '🇫🇷'],
  ['fra', '🏳️'],
  ['f1', '🏳️'],
  ['', '🏳️'],
])('the flag of "%s" is %s', (code, flag) => {
  expect(iso2ToFlagEmoji(code)).toBe(flag);
});

test('every country is there once, under the name that people use, in its alphabet', () => {
  expect(Object.keys(ISO_NUMERIC_TO_ALPHA2)).toHaveLength(249);
  expect(new Set(STORE_COUNTRY_OPTIONS.map((option) => option.code)).size).toBe(249);
  expect(STORE_COUNTRY_OPTIONS.every(({ label }) => label.length > 2)).toBe(true);
  const labels = STORE_COUNTRY_OPTIONS.map((option) => option.label);
  expect(labels.indexOf('Åland Islands')).toBeLessThan(labels.indexOf('Albania'));
  expect(labels.indexOf('Ivory Coast')).toBeGreaterThan(labels.indexOf('Italy'));
  expect(getStoreCountryOption('GB')?.label).toBe('United Kingdom');
  expect(getStoreCountryOption('xx')).toBeNull();
});

test('map shapes and odd codes find their country', () => {
  expect(['004', 4, '840', '999'].map(numericToAlpha2)).toEqual(['AF', 'AF', 'US', null]);
  expect(['kr', 'Worldwide'].map(countryDisplayName)).toEqual(['South Korea', 'Worldwide']);
  expect(STORE_LOCALES).toHaveLength(39);
});

test.each([
  ['pt-BR', 'Portuguese (Brazil)', 'BR'],
  ['en-IN', 'English (India)', 'IN'],
  ['sv-SE', 'Swedish (Sweden)', 'SE'],
  ['all texts', 'all texts', ''],
])('the language %s is "%s" and shows the flag of "%s"', (code, label, country) =>
  expect([localeLabel(code), localeCountry(code)]).toEqual([label, country]),
);
