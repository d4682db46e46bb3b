import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { addDays, isoDaysAgo } from '#common/days.ts';
import { createCompany } from '../../../../demo/company.ts';
import { type GooglePlayService, startGooglePlay } from '../../../../demo/google-play.ts';
import { androidApps } from '../../../../demo/google-play-reports.ts';
import { vitalsDay } from '../../../../demo/google-play-vitals.ts';

vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'vitals-')));
vi.stubEnv('ORVANTA_USER_DATA', mkdtempSync(path.join(tmpdir(), 'vitals-')));
vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '');

const company = createCompany({ apps: 4, days: 100 });
const apps = androidApps(company);
let google: GooglePlayService;
let rows: typeof import('./rows.ts');
let vitals: typeof import('./vitals-sync.ts');

beforeAll(async () => {
  google = await startGooglePlay(company);
  for (const [name, value] of Object.entries(google.variables)) vi.stubEnv(name, value);
  const { writeKeychain } = await import('#shell/keychain.ts');
  const { CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT } = await import(
    '#main/databases/connector-store.ts'
  );
  const blob = { googlePlay: { serviceAccountJson: google.serviceAccountJson } };
  const text = Buffer.from(JSON.stringify(blob)).toString('base64');
  await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, text);
  rows = await import('./rows.ts');
  vitals = await import('./vitals-sync.ts');
});
afterEach(() => google.recover());
afterAll(() => google.close());

const read = () => rows.readGooglePlayVitals(isoDaysAgo(100), isoDaysAgo(0));

test('both sets of figures meet in the days that they share, and a failed app keeps its own', async () => {
  const summary = await vitals.syncGooglePlayVitalsLocal({ days: 30 });
  expect(summary).toMatchObject({ ok: true, packages: 2, to: company.lastDay, errorsSample: [] });
  const stored = read();
  expect(stored).toHaveLength(summary.rows);
  // Google's windows end before their last day, and hangs are published a day after crashes.
  const newest = addDays(company.lastDay, -1);
  for (const app of apps) {
    const ofApp = stored.filter((row) => row.package_name === app.packageName);
    expect(ofApp).toHaveLength(29);
    for (const row of ofApp) {
      const day = vitalsDay(company, app, row.metric_date);
      const isNewest = row.metric_date === newest;
      expect(row).toMatchObject({
        crash_rate: day?.crashRate,
        user_perceived_crash_rate: day?.userPerceivedCrashRate,
        anr_rate: isNewest ? null : day?.anrRate,
        user_perceived_anr_rate: isNewest ? null : day?.userPerceivedAnrRate,
        distinct_users: day?.distinctUsers,
      });
    }
  }

  google.fail({ on: `${apps[0]?.packageName}/anrRateMetricSet:query`, status: 403 });
  const failed = await vitals.syncGooglePlayVitalsLocal({ days: 30 });
  expect(failed).toMatchObject({
    ok: false,
    rows: 29,
    errorsSample: [`${apps[0]?.packageName}: The request failed.`],
  });
  expect(read()).toEqual(stored);
});

test('data that end before the window are not asked for', async () => {
  google.requests.length = 0;
  const summary = await vitals.syncGooglePlayVitalsLocal({ days: 0 });
  expect(summary).toMatchObject({ ok: true, days: 1, rows: 0, to: company.lastDay });
  expect(summary.message).toMatch(/^Google has no vitals of 2 apps/);
  expect(google.requests.filter((request) => request.includes(':query'))).toEqual([]);
});

test.each([
  [{}, company.lastDay, 28],
  [{ endOffsetDays: 9, days: 3 }, isoDaysAgo(9), 3],
  [{ endOffsetDays: 2, days: 500, metrics: ['userPerceivedCrashRate'] }, isoDaysAgo(2), 90],
])('a query passed on with %j ends before %s', async (query, end, days) => {
  const reply = await vitals.localQueryVitals(apps[0]?.packageName ?? '', 'Crashes', query);
  const found = reply.rows as { startTime: { day: number }; metrics: { metric: string }[] }[];
  expect(found).toHaveLength(days);
  expect(found.at(-1)?.startTime.day).toBe(Number(addDays(end, -1).slice(8)));
  const metrics = found[0]?.metrics.map(({ metric }) => metric);
  expect(metrics).toEqual('metrics' in query ? query.metrics : ['crashRate', 'distinctUsers']);
});

test("a query in Google's own form only gets the metrics that it lacks", async () => {
  const { packageName } = apps[0] ?? { packageName: '' };
  const [startTime, endTime] = [5, 3].map((days) => {
    const [year, month, day] = isoDaysAgo(days).split('-').map(Number);
    return { year, month, day };
  });
  const timelineSpec = { aggregationPeriod: 'DAILY', startTime, endTime };
  const reply = await vitals.localQueryVitals(packageName, 'anr', { body: { timelineSpec } });
  expect(reply.rows).toMatchObject([
    { metrics: [{ metric: 'anrRate' }, { metric: 'distinctUsers' }] },
    {},
  ]);
  await expect(vitals.localQueryVitals(packageName, 'toString')).rejects.toMatchObject({
    code: 'INVALID_METRIC_SET',
  });
});
