import { afterAll, beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { type JobPayload, setCofounderJobRunner } from '#server/jobs.ts';
import { testApi } from './test-api.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const { call, caller } = testApi(ownerEmail);
const started: JobPayload[] = [];
setCofounderJobRunner({
  kind: 'local',
  supports: () => true,
  trigger: async (_task, payload) => {
    started.push(payload);
    return { id: 'local_1' };
  },
});
afterAll(() => setCofounderJobRunner(null));

beforeEach(async () => {
  await clear();
  started.length = 0;
  Object.assign(caller, { email: ownerEmail, seat: null });
});

const row = (app_id: string) => ({ owner_email: ownerEmail, app_id });

test('an analysis starts with a whole window, for an app of the seat', async () => {
  const asked = { appId: '1', metricPath: 'asc.revenue', userQuestion: '' };
  const timeRange = { from: '2026-06-01T00:00:00Z', to: '2026-06-30T00:00:00Z' };
  const { from } = timeRange;
  expect(await call('POST', '/why', { ...asked, timeRange: { from } })).toMatchObject({
    status: 400,
    code: 'MISSING_PARAM',
  });
  caller.seat = ['2'];
  expect(await call('POST', '/why', { ...asked, timeRange })).toMatchObject({ status: 403 });
  expect(started).toEqual([]);
  caller.seat = ['1'];
  expect(await call('POST', '/why', { ...asked, timeRange })).toEqual({
    triggered: true,
    triggerRunId: 'local_1',
  });
  expect(started).toEqual([
    { ...asked, ownerEmail, timeRange, userQuestion: null, signalId: null },
  ]);
});

test('reports and hypotheses are read and closed by their owner alone, within the seat', async () => {
  const report = { metric_path: 'asc.revenue', time_range_hash: 'x', report: { schemaVersion: 1 } };
  const { data: reports } = await client
    .from('cofounder_rca_reports')
    .insert(['1', '2'].map((app) => ({ ...row(app), ...report })))
    .select('id, app_id');
  const { data: hypotheses } = await client
    .from('cofounder_hypotheses')
    .insert(['1', '2'].map((app) => ({ ...row(app), statement: `About ${app}` })))
    .select('id, app_id');
  const idFor = (rows: { id: string; app_id: string }[], app: string) =>
    rows.find(({ app_id }) => app_id === app)?.id;
  const [own, other] = [idFor(reports, '1'), idFor(reports, '2')];

  caller.seat = ['1'];
  const listed = await call('GET', '/why/reports?limit=1000');
  expect(listed.reports).toMatchObject([{ id: own }]);
  expect(listed.reports[0]).not.toHaveProperty('report');
  expect((await call('GET', `/why/reports/${own}`)).report.report).toEqual(report.report);
  const notFound = { status: 404, code: 'NOT_FOUND' };
  expect(await call('GET', `/why/reports/${other}`)).toMatchObject(notFound);
  expect(await call('GET', '/why/reports/none')).toMatchObject(notFound);

  const close = (app: string) => call('POST', `/hypotheses/${idFor(hypotheses, app)}/close`, {});
  expect(await close('2')).toMatchObject(notFound);
  expect((await close('1')).hypothesis).toMatchObject({
    status: 'abandoned',
    closedReason: 'closed by user',
  });
  expect((await call('GET', '/hypotheses')).hypotheses).toEqual([]);
  caller.email = 'ida@example.com';
  caller.seat = null;
  expect(await close('2')).toMatchObject(notFound);
  expect(await call('GET', '/experiments')).toEqual({ experiments: [] });
  expect(await call('GET', '/releases')).toEqual({ releases: [] });
});
