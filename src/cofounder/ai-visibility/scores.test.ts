import { expect, test } from 'vitest';
import { isSameApp } from './app-names.ts';
import { scoreAnswers } from './scores.ts';

test.each([
  ['Tidewatch', 'Tidewatch: Tide Tables', true],
  ['Tidewatch - Tides & Wind', 'tidewatch', true],
  ['Photo-Editor', 'Photo Editor', true],
  ['Things', 'Things 3', false],
  ['The Tidewatch Guide', 'Tidewatch', false],
  ['…', 'Tidewatch', false],
])('%s and %s are the same app: %s', (said, listed, isSame) => {
  expect(isSameApp(said, [listed])).toBe(isSame);
});

const named = (name: string, position: number | null, sentiment: number | null = null) => ({
  name,
  trackId: null,
  isOwnerApp: name === 'own',
  position,
  sentiment,
});

test('places count by their rank, and an answer without the app counts as nothing', () => {
  const score = scoreAnswers([
    { promptId: 'a', mentions: [named('own', 1, 1), named('Harbor', 2)] },
    { promptId: 'b', mentions: [named('Harbor', null), named('own', null, 0)] },
    { promptId: 'c', mentions: [named('Swell', 1)] },
    { promptId: 'd', mentions: [] },
  ]);
  expect(score).toEqual({
    score: 48,
    grade: 'fair',
    visibilityPct: 47.5,
    sentimentAvg: 0.5,
    positionAvg: 1.5,
    promptsTotal: 4,
    promptsWithOwner: 2,
    topCompetitors: [
      { name: 'Harbor', trackId: null },
      { name: 'Swell', trackId: null },
    ],
  });
});
