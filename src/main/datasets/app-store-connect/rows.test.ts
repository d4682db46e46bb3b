import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'app-store-rows-')));
let rows: typeof import('./rows.ts');
beforeAll(async () => {
  rows = await import('./rows.ts');
});

const sale = (day: string, downloads: number) => ({
  app_apple_id: '1',
  app_name: 'A',
  metric_date: day,
  downloads,
  revenue: 0,
  subscriptions: 0,
  trials: 0,
  iap_count: 0,
});

test('a write replaces its own days and nothing else, or nothing at all', () => {
  rows.replaceAscMetricsForDates(
    ['2026-01-01', '2026-01-02'],
    [sale('2026-01-01', 1), sale('2026-01-02', 2)],
    [],
  );
  rows.replaceAscMetricsForDates(['2026-01-02'], [], []);
  rows.replaceAscMetricsForDates([], [sale('2026-01-03', 3)], []);
  const broken = { ...sale('2026-01-01', 9), app_apple_id: null } as never;
  expect(() => rows.replaceAscMetricsForDates(['2026-01-01'], [broken], [])).toThrow();
  expect(rows.readAscDaily('2026-01-01', '2026-01-31')).toEqual([sale('2026-01-01', 1)]);
});

test('churn is who left since the day before, whatever they had switched off', () => {
  const day = (metric_date: string, paying_subscribers: number, new_subscriptions: number) => ({
    app_apple_id: '1',
    metric_date,
    paying_subscribers,
    new_subscriptions,
    canceled_subscriptions: 50,
  });
  rows.replaceAscSubscriptionMetricsForDates(['2026-01-01'], [day('2026-01-01', 100, 7)]);
  rows.replaceAscSubscriptionMetricsForDates(
    ['2026-01-02', '2026-01-03', '2026-01-04'],
    [day('2026-01-02', 102, 7), day('2026-01-04', 10, 4)],
  );
  const churn = rows
    .readAscSubscriptionMetrics('2026-01-01', '2026-01-31', '1')
    .map((row) => row.churn_rate);
  expect(churn).toEqual([null, 0.05, null]);
});

test('apps that could not be fetched keep their visits', () => {
  const visits = (app_apple_id: string, source: string, impressions_unique: number) => ({
    app_apple_id,
    metric_date: '2026-01-01',
    source,
    impressions_total: impressions_unique,
    impressions_unique,
    page_views_total: 0,
    page_views_unique: 0,
  });
  const days = ['2026-01-01'];
  rows.replaceAscAnalyticsForDates(
    days,
    [],
    [visits('1', 'App Store search', 5), visits('2', 'App Store browse', 6)],
  );
  rows.replaceAscAnalyticsForDates(days, [], [visits('1', 'Web referrer', 7)], ['1']);
  const stored = rows.readAscAnalyticsDaily('2026-01-01', '2026-01-01');
  expect(stored.map((row) => [row.app_apple_id, row.impressions_unique]).sort()).toEqual([
    ['1', 0],
    ['2', 6],
  ]);
});
