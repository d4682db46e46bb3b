import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createCompany } from '../../../demo/company.ts';
import { type SuperwallService, startSuperwall } from '../../../demo/superwall.ts';
import { listAccessibleApps } from './client.ts';
import {
  getApplicationStatistics,
  getMetricsDashboard,
  getRecentTransactions,
  listCampaigns,
  parseMetricValue,
  queryChartData,
  rangeFromPreset,
} from './reports.ts';

const company = createCompany({ days: 40 });
let superwall: SuperwallService;
beforeAll(async () => {
  superwall = await startSuperwall(company);
  for (const [name, value] of Object.entries(superwall.variables)) vi.stubEnv(name, value);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await superwall.close();
});

test('an application is the first of the key, or the one that is named', async () => {
  const { apiKey: key, projectKey } = superwall;
  const { apps, ...organization } = await listAccessibleApps(key);
  expect(organization).toEqual({ organizationId: '96', organizationName: company.name });
  // Without the right to see the organization its apps are there all the same.
  expect(await listAccessibleApps(projectKey)).toEqual({
    organizationId: '96',
    organizationName: null,
    apps,
  });
  const [first, second] = apps;
  const of = async (applicationId?: string) =>
    (await getApplicationStatistics(key, { applicationId })).applicationId;
  expect([await of(), await of(` ${second?.id} `)]).toEqual([first?.id, second?.id]);
  await expect(of('9')).rejects.toMatchObject({
    status: 404,
    message: 'Superwall application 9 is not in this organization.',
  });
  await expect(listAccessibleApps('revoked')).rejects.toMatchObject({
    kind: 'auth',
    code: 'authentication_error',
    message: 'Invalid API key.',
  });
});

test('a dashboard has the figures of its charts, and lives with one less', async () => {
  const { apiKey: key } = superwall;
  const { points, ...chart } = await queryChartData(key, { yAxis: 'mrr' });
  expect(chart).toMatchObject({ xAxis: 'mrrDate', valueType: 'currency' });
  const last = points.at(-1);
  expect(last?.value).toBeGreaterThan(0);

  superwall.requests.length = 0;
  superwall.fail({ on: '/charts/data', status: 400 });
  const dashboard = await getMetricsDashboard(key, { datePreset: 'someday' });
  expect(superwall.requests.filter((one) => one.includes('/v2/projects?'))).toHaveLength(1);
  expect(dashboard.datePreset).toBe('last_30_days');
  const mrr = dashboard.statistics.find((one) => one.key === 'mrr');
  expect(mrr?.value).toEqual({ type: 'currency', value: last?.value });
  const lengths = Object.values(dashboard.charts).map((series) => series.length);
  expect(lengths.toSorted()).toEqual([0, 30, 30, 30, 30]);
  expect(dashboard.transactions[0]).toMatchObject({ paywallName: 'Spring', countryCode: 'US' });
  expect(await getRecentTransactions(key)).toMatchObject({ transactions: dashboard.transactions });
  expect((await listCampaigns(key)).campaigns).toMatchObject([
    { placements: ['app_launch', 'onboarding_done'] },
  ]);
  await expect(queryChartData(key, { yAxis: ' ' })).rejects.toThrow('yAxis is required.');
});

test.each([
  [
    { type: 'percentage', value: '12.5' },
    { type: 'percentage', value: 12.5 },
  ],
  [
    { type: 'duration', value: 'long' },
    { type: 'number', value: 0 },
  ],
  [undefined, { type: 'error', value: 'Missing Value' }],
  [
    { type: 'error', value: 'Not enough data' },
    { type: 'error', value: 'Not enough data' },
  ],
])('the figure %o is %o', (given, value) => {
  expect(parseMetricValue(given)).toEqual(value);
});

test('yesterday ends where today begins', () => {
  const now = new Date(2026, 2, 1, 9, 30);
  expect(rangeFromPreset('yesterday', now)).toEqual({
    from: new Date(2026, 1, 28).toISOString(),
    to: rangeFromPreset('today', now).from,
  });
});

test('seven days are complete ones', () => {
  const now = new Date(2026, 2, 3, 9, 30);
  expect(rangeFromPreset('last_7_days', now)).toEqual({
    from: new Date(2026, 1, 24).toISOString(),
    to: new Date(2026, 2, 3).toISOString(),
  });
});
