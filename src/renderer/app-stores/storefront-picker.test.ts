import { expect, test } from 'vitest';
import { newestByCountry, storefrontChoices } from './storefront-picker.tsx';

test('a storefront counts once, with its newest snapshot, however its code is written', () => {
  const rows = [
    { country: 'DE', synced_at: '2026-03-03' },
    { country: null, synced_at: '2026-03-02' },
    { country: 'de', synced_at: '2026-03-01' },
    { country: 'US', synced_at: null },
  ];
  expect(newestByCountry(rows)).toEqual([
    { country: 'de', synced_at: '2026-03-03' },
    { country: 'us', synced_at: '2026-03-02' },
  ]);
});

test.each([
  { languages: [], cached: [], only: null, synced: [], others: [] },
  { languages: ['DE'], cached: [], only: 'de', synced: [], others: ['de'] },
  { languages: ['DE'], cached: ['DE'], only: 'de', synced: ['de'], others: [] },
  { languages: ['DE'], cached: ['us'], only: null, synced: ['us'], others: ['de'] },
  { languages: ['ES', 'CA'], cached: ['xx'], only: null, synced: [], others: ['es'] },
  {
    languages: ['EN', 'DE', 'JA'],
    cached: ['us'],
    only: null,
    synced: ['us'],
    others: ['de', 'jp'],
  },
])('languages $languages with $cached synced', ({ languages, cached, ...expected }) => {
  const { only, synced, others } = storefrontChoices(languages, cached);
  const codes = (options: typeof synced) => options.map((option) => option.code);
  expect({ only, synced: codes(synced), others: codes(others) }).toEqual(expected);
});
