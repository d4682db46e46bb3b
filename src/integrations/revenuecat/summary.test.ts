import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { createCompany } from '../../../demo/company.ts';
import { type RevenueCatProject, startRevenueCat } from '../../../demo/revenuecat.ts';
import {
  collectRevenueCatSummary,
  findRevenueCatScopeForApp,
  formatRevenueCatSummary,
} from './summary.ts';

const { db, clear } = await testDatabase();
const ownerEmail = 'maya@example.com';
const company = createCompany({ days: 40, apps: 2 });
const [tidewatch, orchard] = company.apps;
const revenueCat = await startRevenueCat(company, 1);
const [first, second] = revenueCat.projects as [RevenueCatProject, RevenueCatProject];

beforeAll(() => {
  for (const [name, value] of Object.entries(revenueCat.variables)) vi.stubEnv(name, value);
  const accounts = revenueCat.projects.map(({ id, name, secretKey }) => ({
    secretKey,
    projectId: id,
    projectName: name,
  }));
  setStoreAccountSource({
    storeAccounts: async () => accounts as never,
    storeConnections: async () => [],
  });
});
afterAll(async () => {
  setStoreAccountSource(null);
  vi.unstubAllEnvs();
  await revenueCat.close();
});
beforeEach(async () => {
  cache.clear();
  revenueCat.recover();
  await clear();
});

const metric = (summary: Awaited<ReturnType<typeof collectRevenueCatSummary>>, id: string) =>
  summary?.metrics.find((one) => one.id === id)?.value ?? Number.NaN;

test('a project that cannot be read is named beside the sum of the others', async () => {
  revenueCat.fail({ on: `${second.id}/charts`, status: 500, times: 99 });
  const all = await collectRevenueCatSummary(ownerEmail, null);
  expect(all).toMatchObject({ leftOut: [second.name], revenue7d: expect.any(Number) });
  cache.clear();
  revenueCat.fail({ on: `${first.id}/charts`, status: 500, times: 99 });
  await expect(collectRevenueCatSummary(ownerEmail, null)).rejects.toThrow();
});

test("a product has its own project's figures, the company those of all", async () => {
  const one = await collectRevenueCatSummary(ownerEmail, tidewatch?.bundleId ?? '');
  const other = await collectRevenueCatSummary(ownerEmail, orchard?.bundleId ?? '');
  const all = await collectRevenueCatSummary(ownerEmail, null);
  expect(metric(one, 'mrr')).not.toBe(metric(other, 'mrr'));
  expect(metric(all, 'mrr')).toBeCloseTo(metric(one, 'mrr') + metric(other, 'mrr'), 0);
  expect(all?.revenue7d).toBeCloseTo((one?.revenue7d ?? 0) + (other?.revenue7d ?? 0), 0);
  expect(one).toMatchObject({
    trialConversionPct: expect.any(Number),
    offerings: [{ isCurrent: true }, { isCurrent: false }],
    experiments: [{ leadingVariant: 'Spring' }],
  });
  expect(formatRevenueCatSummary(one)).toMatch(
    /^## RevenueCat \(this product only.+- Revenue 7d \(this product, all stores incl\. web\): \$.+← CURRENT.+leading: Spring/s,
  );
  expect(await findRevenueCatScopeForApp(ownerEmail, orchard?.bundleId ?? '')).toEqual({
    projectId: second.id,
    projectName: second.name,
  });
});

test('what a sync has stored is not asked for again', async () => {
  await db.exec(`
    insert into revenuecat_overview_snapshots (owner_email, project_id, metric_id, name, unit, value)
      values ('${ownerEmail}', '${first.id}', 'mrr', 'MRR', '$', 4321);
    insert into revenuecat_chart_daily_metrics (owner_email, project_id, chart_name, metric_date, value)
      select '${ownerEmail}', '${first.id}', chart, current_date - day, share * (10 + 10 * (day <= 7)::int)
      from generate_series(1, 40) day, (values ('revenue', 1), ('proceeds', 0.85)) charts (chart, share)`);
  revenueCat.requests.length = 0;
  const summary = await collectRevenueCatSummary(ownerEmail, tidewatch?.bundleId ?? '');
  expect(metric(summary, 'mrr')).toBe(4321);
  expect(summary).toMatchObject({
    revenue7d: 140,
    revenue30d: 370,
    proceeds30d: 314.5,
    deltaRevenuePct: 100,
    revenueWeek: { from: isoDaysAgo(7), to: isoDaysAgo(1) },
  });
  expect(revenueCat.requests.filter((one) => one.includes('/charts/'))).toEqual([]);
});

test('no project has the app: no figures, unless one of them can not be asked', async () => {
  expect(await collectRevenueCatSummary(ownerEmail, 'com.example.other')).toBeNull();
  cache.clear();
  revenueCat.fail({ on: '/apps', status: 403 });
  await expect(collectRevenueCatSummary(ownerEmail, 'com.example.other')).rejects.toThrow();
});
