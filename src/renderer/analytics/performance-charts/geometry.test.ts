import { expect, test } from 'vitest';
import { newestAlerts } from './anomalies-banner.tsx';
import { chartGeometry, scaleMaximum } from './geometry.ts';

const chart = (width: number, count: number) =>
  chartGeometry({ width, count, panels: 1, panelHeight: 100 });

test('points share the width, and the pointer finds each', () => {
  const { centre, pointAt, barWidth, dateStep } = chart(664, 30);
  expect([barWidth, dateStep]).toEqual([0.62 * 20, 4]);
  for (const point of [0, 12, 29]) expect(pointAt(centre(point))).toBe(point);
  expect([pointAt(-50), pointAt(9999)]).toEqual([0, 29]);
  expect(chart(0, 30).pointAt(5)).toBeNull();
  expect(chart(664, 0).pointAt(5)).toBeNull();
});

test.each([
  [[], 1],
  [[0, -5], 1],
  [[84, 3], 100],
])('a scale for %j ends at %i', (values, maximum) => {
  expect(scaleMaximum(values)).toBe(maximum);
});

test('the newest four unusual days', () => {
  const alerts = ['03', '07', '01', '05', '06'].map((day) => ({ day: `2026-05-${day}` }) as never);
  expect(newestAlerts(alerts).map(({ day }) => day.slice(-1))).toEqual(['7', '6', '5', '3']);
});
