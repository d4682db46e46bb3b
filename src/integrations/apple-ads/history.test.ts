import { expect, test } from 'vitest';
import { targetingKeywordMetadata } from './history.ts';

test('a keyword is found by its id, and by its text when that is all a report names', () => {
  const found = targetingKeywordMetadata({
    data: [
      { id: 1, text: 'Tide', adGroupId: 10, bidAmount: { amount: '1.5' } },
      { id: 2, text: 'tide ', adGroupId: 20, matchType: 'BROAD' },
    ],
  });
  expect(found.get('1')).toMatchObject({ adGroupId: '10', defaultBid: 1.5, matchType: null });
  expect(found.get('tide')).toMatchObject({ adGroupId: '20', defaultBid: null });
});
