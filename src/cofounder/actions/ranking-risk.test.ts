import { expect, test } from 'vitest';
import { proposedTextLines, proposedTextOf } from '#common/action-types.ts';
import { droppedTerms } from './ranking-risk.ts';

const ranked = [
  { keyword: 'tide chart', rank: 3 },
  { keyword: '潮汐', rank: 5 },
  { keyword: 'moon', rank: 12 },
  { keyword: 'sail', rank: 14 },
  { keyword: 'wind', rank: 21 },
];
const texts = {
  title: 'Tidewatch',
  subtitle: 'Tide & Moon Chart',
  keywords: '潮汐表,wind,sailing',
};

test.each([
  ['a word that only stood there', { subtitle: 'Tides for Sailors' }, ['tide chart', 'moon']],
  ['a word that moves to another field', { title: 'Moon', subtitle: 'Tide Chart' }, []],
  ['a script without blanks', { keywords: 'wind' }, ['潮汐']],
  ['a term too far down to matter', { keywords: '潮汐表' }, []],
])('%s', (_, change, dropped) => {
  const terms = droppedTerms(ranked, texts, { ...texts, ...change });
  expect(terms.map(({ keyword }) => keyword)).toEqual(dropped);
});

test('the owner reads which words go, before the text that drops them', () => {
  const action = {
    type: 'asc_metadata_update',
    currentValue: 'Tide chart',
    proposedValue: 'Moon',
    rankingTermsAtRisk: ranked.slice(0, 2),
  };
  expect(proposedTextLines(proposedTextOf(action), 100)).toBe(
    '⚠️ This drops words for which the app ranks now: "tide chart" (#3), "潮汐" (#5)\nNow: Tide chart\nNew: Moon',
  );
});
