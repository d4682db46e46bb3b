import { expect, test } from 'vitest';
import { keywordRankFromMovers } from './keyword-rank.ts';

test('a keyword is found among those that moved', () => {
  const mover = { keyword: 'tide chart', rankBefore: 9, rankAfter: 4, delta: 5, volume: 40 };
  const isNew = { ...mover, keyword: 'surf', rankBefore: null };
  const movers = { topGainers: [], topLosers: [mover], newEntries: [isNew], droppedOut: [] };
  const rankOf = (keyword: string) => keywordRankFromMovers(movers, keyword, '30d', 'us');
  expect(rankOf(' Tide CHART ')).toMatchObject({ rank: 4, delta: 5, movement: 'lost' });
  expect(rankOf('surf')).toMatchObject({
    delta: null,
    note: expect.stringMatching(/^No rank 30d/),
  });
  expect(rankOf('wind')).toEqual({
    keyword: 'wind',
    country: 'us',
    period: '30d',
    note: 'not in 30d movers — keyword may be stable or untracked',
  });
});
