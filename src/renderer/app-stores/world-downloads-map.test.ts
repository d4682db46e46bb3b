import { expect, test } from 'vitest';
import { shadeOf, sumByCountry } from './world-downloads-map.tsx';

test('installs add up by country, whatever form their rows have', () => {
  const { byCountry, total, max } = sumByCountry([
    { country: 'us', downloads: 5 },
    { country: 'US', downloads: '7' },
    { country: 'DE', downloads: 0 },
    { country: 'FR', downloads: 'many' },
    { country: '', downloads: 90 },
    { country: null, downloads: 90 },
  ]);
  expect([...byCountry]).toEqual([
    ['US', 12],
    ['DE', 0],
    ['FR', 0],
  ]);
  expect([total, max]).toEqual([12, 12]);
});

test.each([
  [0, 0, 0],
  [0, 500, 0],
  [1, 1, 35],
  [0.4, 100, 35],
  [10, 100, 67.5],
  [2, 2, 100],
  [100, 100, 100],
])('%d installs where the most are %d are shaded at %d %%', (installs, max, shade) => {
  expect(shadeOf(installs, max)).toBeCloseTo(shade);
});
