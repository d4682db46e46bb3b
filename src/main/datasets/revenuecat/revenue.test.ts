import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';

// The store's folder is settled when its module loads.
vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'revenue-')));
const { getDb } = await import('#main/databases/connector-store.ts');
const { appStoreDb } = await import('#main/datasets/app-store-connect/tables.ts');
const { revenueCatDb } = await import('./tables.ts');
const { getRevenueCatRevenuePayload } = await import('./revenue.ts');

const window = { from: '2026-01-01', to: '2026-01-31' };

test('without a sync every list is empty', () => {
  const empty = { projects: [], chartSeries: {}, cacheAvailable: false, projectId: 'p' };
  expect(getRevenueCatRevenuePayload({ projectId: 'p' })).toMatchObject(empty);
  getDb();
  expect(getRevenueCatRevenuePayload({ projectId: 'p' })).toMatchObject(empty);
});

test('projects add up, each day and each one alone', () => {
  const db = revenueCatDb();
  const noon = (day: string) => Date.parse(`${day}T12:00:00Z`);
  db.exec(`
    INSERT INTO revenuecat_projects (project_id, project_name, last_synced_at)
      VALUES ('a', 'Tidewatch', 'now'), ('b', 'Notes', 'now');
    INSERT INTO revenuecat_overview_metrics (project_id, metric_id, name, value, last_synced_at)
      VALUES ('a', 'mrr', 'MRR', 100, 'now'), ('b', 'mrr', 'MRR', 11, 'now');
    INSERT INTO revenuecat_chart_points (project_id, chart_name, metric_date, value, last_synced_at)
      VALUES ('a', 'mrr', '2026-01-01', 10, ''), ('a', 'mrr', '2026-01-03', 12, ''),
        ('b', 'mrr', '2026-01-02', 3, ''), ('b', 'mrr', '2026-01-03', 4, ''),
        ('a', 'revenue', '2026-01-01', 10, ''), ('a', 'revenue', '2026-01-03', 12, ''),
        ('b', 'revenue', '2026-01-02', 3, ''), ('b', 'revenue', '2026-01-03', 4, ''),
        ('a', 'revenue', '2026-02-01', 99, ''), ('b', 'revenue', '2026-02-01', 99, '');
    INSERT INTO revenuecat_revenue_daily (metric_date, segment_id, segment_name, revenue, project_id)
      VALUES ('2026-01-01', 'a:revenue', 'Tidewatch', 10, 'a'), ('2026-01-03', 'a:revenue', 'Tidewatch', 12, 'a'),
        ('2026-01-02', 'b:revenue', 'Notes', 3, 'b'), ('2026-01-03', 'b:revenue', 'Notes', 4, 'b'),
        ('2026-01-03', 'surf', 'surf', 9, 'a');
    INSERT INTO revenuecat_transactions (project_id, transaction_id, customer_id, kind, type,
        purchased_at, expires_at, last_synced_at)
      VALUES ('a', 'before', 'x', 'subscription', 'new', ${noon('2025-12-31')}, 0, ''),
        ('a', 'seconds', 'x', 'subscription', 'new', ${noon('2026-01-31') / 1000}, ${noon('2026-02-28') / 1000}, ''),
        ('b', 'first', 'y', 'purchase', 'purchase', ${noon('2026-01-01')}, NULL, ''),
        ('b', 'after', 'y', 'purchase', 'purchase', ${noon('2026-02-01')}, NULL, '');
    INSERT INTO revenuecat_customers (project_id, customer_id, first_seen_at, last_seen_at, last_synced_at)
      VALUES ('a', 'x', ${noon('2025-01-01')}, ${noon('2026-02-03')}, ''),
        ('a', 'gone', ${noon('2025-01-01')}, ${noon('2025-12-31')}, '');`);

  const all = getRevenueCatRevenuePayload(window);
  const values = (name: string) => all.chartSeries[name]?.map((point) => point.value);
  // A subscription still runs on a day that a project's chart left out; money has come in or not.
  expect(values('mrr')).toEqual([10, 13, 16]);
  expect(values('revenue')).toEqual([10, 3, 16]);
  expect(all).toMatchObject({
    projectId: null,
    overviewMetrics: [{ metricId: 'mrr', value: 111 }],
    totals: { revenue: 29, rows: 4, segments: 2 },
    segments: [{ segmentName: 'Tidewatch' }, { segmentName: 'Notes', revenue: 7 }],
    series: [{ revenue: 10 }, { revenue: 3 }, { revenue: 16 }],
    transactions: [{ transactionId: 'seconds' }, { transactionId: 'first', expiresAt: null }],
    customers: [{ customerId: 'x' }],
    cacheAvailable: true,
  });
  expect(all.transactions[0]?.expiresAt).toBe(noon('2026-02-28'));

  const one = getRevenueCatRevenuePayload({ ...window, projectId: 'b' });
  expect(one.chartSeries.mrr?.map((point) => point.value)).toEqual([3, 4]);
  expect(one).toMatchObject({ totals: { revenue: 7, rows: 2 }, customers: [] });
  expect(one.projects).toHaveLength(2);

  const recent = () => getRevenueCatRevenuePayload({ days: 31 });
  expect(recent()).toMatchObject({ from: '2026-01-02', to: '2026-02-01', leftOut: [] });
  db.exec(`INSERT INTO revenuecat_chart_points (project_id, chart_name, metric_date, value, last_synced_at)
    VALUES ('b', 'revenue', '2026-02-05', 1, '')`);
  expect(recent()).toMatchObject({ to: '2026-02-05', leftOut: ['Tidewatch'] });
  // A key reaches it, and its first sync failed.
  db.exec(
    "INSERT INTO revenuecat_key_projects (key_id, project_id, project_name) VALUES ('k', 'c', 'Orchard')",
  );
  expect(recent().leftOut).toEqual(['Tidewatch', 'Orchard']);
  expect(getRevenueCatRevenuePayload({ days: 31, projectId: 'b' }).leftOut).toEqual([]);
  db.exec('DELETE FROM revenuecat_key_projects');
  db.exec("DELETE FROM revenuecat_chart_points WHERE metric_date = '2026-02-05'");
});

test('an app has the revenue of the project with its name', () => {
  appStoreDb().exec(`
    INSERT INTO asc_daily_metrics (app_apple_id, app_name, metric_date) VALUES
      ('1', 'Notes: Write it down', '2026-01-01'), ('2', 'Another', '2026-01-01')`);
  const read = (query: object) => {
    const { projectId, totals, projects } = getRevenueCatRevenuePayload({ ...window, ...query });
    return [projectId, totals.revenue, projects.length];
  };
  expect(read({ appId: '1' })).toEqual(['b', 7, 2]);
  expect(read({ appId: 'com.lantern.tidewatch' })).toEqual(['a', 22, 2]);
  expect(read({ appId: '2' })).toEqual([null, 0, 2]);
  expect(read({ projectId: 'gone' })).toEqual(['gone', 0, 2]);
});
