import { expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { summarizePlayDays } from './google-play-metrics.ts';

const EMPTY = {
  installs: null,
  daily_device_installs: null,
  device_acquisitions: null,
  daily_user_installs: null,
  user_acquisitions: null,
  estimated_revenue: null,
  subscription_revenue: null,
  sales_orders: null,
};

type Day = { age: number; acquired?: number } & Partial<typeof EMPTY | Record<string, number>>;

const summaryOf = (days: Day[]) =>
  summarizePlayDays(
    days.map(({ age, acquired: _, ...figures }) => ({
      ...EMPTY,
      ...figures,
      metric_date: isoDaysAgo(age),
    })),
    days.map(({ age, acquired = null }) => ({
      metric_date: isoDaysAgo(age),
      store_listing_acquisitions: acquired,
    })),
    30,
  );

test('other figures stand in for installs after the last reported day, not before it', () => {
  expect(
    summaryOf([
      { age: 1, acquired: 30 },
      { age: 2, sales_orders: 4 },
      { age: 3, acquired: 20 },
      { age: 4, installs: 100, daily_device_installs: 99 },
      { age: 5, acquired: 70 },
      { age: 6, daily_user_installs: 10 },
    ]),
  ).toMatchObject({
    downloads7d: 164,
    installsThrough: isoDaysAgo(1),
    installsProxyFrom: isoDaysAgo(3),
    installsProxyKind: 'sales_orders',
    installsCoverageDays7d: 5,
    revenueTracked: false,
    revenuePerInstall7d: null,
  });
});

test('missing days at the end are no fall, and revenue needs their installs to be divided', () => {
  const days = (from: number) =>
    Array.from({ length: 20 }, (_, index) => ({
      age: from + index,
      installs: index < 10 ? 20 : 10,
      estimated_revenue: 5,
    }));
  expect(summaryOf(days(1))).toMatchObject({ deltaDownloadsPct: 400, revenuePerInstall7d: 0.25 });
  expect(summaryOf(days(4))).toMatchObject({ deltaDownloadsPct: 0, revenuePerInstall7d: null });
  const steady = Array.from({ length: 28 }, (_, index) => ({ age: index + 3, installs: 10 }));
  expect(summaryOf(steady)).toMatchObject({ deltaDownloadsPct: 0 });
});

test.each<[string, Day[], unknown]>([
  ['nothing', [], null],
  ['days without any figure', [{ age: 1 }], null],
  ['revenue alone', [{ age: 1, estimated_revenue: 0 }], { downloads7d: 0, revenueTracked: true }],
])('%s', (_, days, summary) => {
  const found = summaryOf(days);
  if (summary) expect(found).toMatchObject(summary);
  else expect(found).toBeNull();
});
