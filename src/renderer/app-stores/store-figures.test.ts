import { expect, test } from 'vitest';
import { formatPeriod } from '#renderer/ui/formatters.ts';
import { figureTile, sumDelta } from './store-figures.ts';

const figure = {
  ...{ from: '2025-03-03', to: '2025-03-04', days: 2, asked: 2 },
  ...{ value: 8, change: null },
};

test('a tile tells its days, and what its change is against', () => {
  expect(figureTile({ ...figure, change: -12.5 })).toEqual({
    value: '8',
    delta: { pct: 12.5, up: false },
    hint: `8, ${formatPeriod('2025-03-03', '2025-03-04')}. The change is against ${formatPeriod('2025-03-01', '2025-03-02')}`,
  });
  expect(figureTile({ ...figure, from: '2025-03-04', days: 1 }).hint).toBe(
    '8, Mar 4, 2025 (1 of 2 days)',
  );
  expect(figureTile(null)).toEqual({ value: '—', delta: null, hint: null });
});

test('changes become marks, and none is no mark', () => {
  expect([-12.5, 30, 0, null].map(sumDelta)).toEqual([
    { pct: 12.5, up: false },
    { pct: 30, up: true },
    null,
    null,
  ]);
});
