import { expect, test } from 'vitest';
import { labelledDays } from './area-chart.tsx';

test.each([
  [0, []],
  [1, [0]],
  [6, [0, 1, 2, 3, 4, 5]],
  [30, [0, 5, 10, 15, 20, 25, 29]],
  [32, [0, 6, 12, 18, 24, 31]],
  [366, [0, 61, 122, 183, 244, 305, 365]],
])('of %d days some are labelled, none running into the last', (count, days) => {
  expect(labelledDays(count)).toEqual(days);
});
