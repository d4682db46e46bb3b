import { expect, test } from 'vitest';
import { matchingGroups } from './command-palette.tsx';

const entry = (search: string) => ({ key: search, search, text: search, run: () => undefined });
const groups = [
  { heading: 'Navigation', entries: ['local data', 'ai visibility chatgpt', 'reviews'].map(entry) },
  { heading: 'Local Data', entries: ['local RevenueCat'].map(entry) },
  { heading: 'Actions', entries: ['add app', 'settings'].map(entry) },
];

test.each([
  ['', 'local data'],
  ['add', 'add app'],
  ['chatgpt', 'ai visibility chatgpt'],
  ['revenue', 'local RevenueCat'],
  ['zzz', undefined],
])('"%s" finds "%s" first', (typed, first) => {
  expect(matchingGroups(groups, typed)[0]?.entries[0]?.search).toBe(first);
});
