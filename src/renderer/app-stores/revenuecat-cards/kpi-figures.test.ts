import { expect, test } from 'vitest';
import type { RevenueCatMetric, RevenueCatPage } from '#bridge/revenue.ts';
import { overviewKpis, seriesOf } from './kpi-figures.ts';

const metric = (metricId: string, value: number, period: string) =>
  ({ metricId, value, period }) as RevenueCatMetric;

/** Each tile as "value, caption". */
function tiles(charts: Record<string, number[]>, overviewMetrics: RevenueCatMetric[]) {
  const chartSeries = Object.fromEntries(
    Object.entries(charts).map(([name, values]) => [
      name,
      values.map((value, place) => ({ metricDate: `2026-03-0${place + 1}`, value })),
    ]),
  );
  const data = { chartSeries, overviewMetrics } as unknown as RevenueCatPage;
  const items = overviewKpis(data, seriesOf(data), 90);
  return Object.fromEntries(items.map(({ key, value, hint }) => [key, `${value}, ${hint}`]));
}

test('charts tell of the chosen range; where they have nothing, RevenueCat’s own sums stand in', () => {
  const metrics = [
    metric('revenue', 80, 'P28D'),
    metric('customers_new', 1, 'P28D'),
    metric('new_customers', 7, 'P28D'),
    metric('active_users', 1200, 'P28D'),
    metric('mrr', 55, 'P28D'),
    metric('active_trials', 3, 'P0D'),
  ];
  const charts = { revenue: [10, 20], customers_new: [2, 3], mrr: [40, 50], actives: [8, 0] };
  expect(tiles(charts, metrics)).toEqual({
    trials: '3, In total',
    actives: '0, In total',
    mrr: '$50.00, Monthly Recurring Revenue',
    revenue: '$30.00, Last 90 days',
    customers_new: '5, Last 90 days',
    distinct_users: '1.2K, Last 28 days',
  });
  expect(tiles({ revenue: [0, 0] }, metrics)).toMatchObject({
    revenue: '$80.00, Last 28 days',
    customers_new: '7, Last 28 days',
    mrr: '$55.00, Monthly Recurring Revenue',
  });
  expect(tiles({}, [])).toMatchObject({
    revenue: '$0.00, Last 90 days',
    distinct_users: '—, Not known yet',
  });
});
