import { expect, test } from 'vitest';
import { bestPage } from './ad-lookups.ts';

test.each([
  [['Leaf', 'Leafwise: Plant Identifier'], 'Leafwise: Plant Identifier'],
  [['Leaf', 'LEAFWISE app'], 'LEAFWISE app'],
  [['Leaf', 'Green Works Studio'], 'Green Works Studio'],
  [['Leaf', 'Other'], 'Leaf'],
  [[], undefined],
])('of the pages %j the app’s is %s', (names, expected) => {
  const pages = names.map((name) => ({ id: name, name }));
  const advertiser = { title: 'Leafwise: Plant Identifier', developer: 'Green Works' };
  expect(bestPage(pages, advertiser)?.name).toBe(expected);
});
