import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import {
  type AppStoreLookupService,
  startAppStoreLookup,
} from '../../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../../demo/company.ts';
import { queueMissedAudits } from './audit-queue.ts';
import { runOnboardingAudit } from './audit-task.ts';
import { findOpportunities } from './keyword-opportunities.ts';

const { client, db, clear } = await testDatabase('hosted');
const owner = 'maya@lanternrow.example';
const userId = crypto.randomUUID();
const company = createCompany({ days: 2 });
const [own] = company.apps;
if (!own) throw new Error('The company has no app.');
const started: string[] = [];
let store: AppStoreLookupService;

beforeAll(async () => {
  store = await startAppStoreLookup(company);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'audit-')));
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
});
beforeEach(async () => {
  await clear();
  cache.clear();
  started.length = 0;
  setCofounderJobRunner({
    kind: 'local',
    supports: () => true,
    trigger: async (task, payload) => {
      started.push(`${task} ${payload.appId}`);
      return { id: 'job' };
    },
  });
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, owner]);
  await client
    .from('user_apps')
    .insert({ user_id: userId, app_id: Number(own.appleId), platform: 'ios' });
});
afterEach(() => setCofounderJobRunner(null));
afterAll(() => store.close());

test('a new app is audited once its keywords were looked for, and the audit is saved', async () => {
  const payload = { ownerEmail: owner, appId: own.appleId, country: 'US' };
  await queueMissedAudits(owner);
  expect(started.splice(0)).toEqual([`onboarding-audit ${own.appleId}`]);
  expect(await runOnboardingAudit(payload)).toMatchObject({ reason: 'keywords_pending' });
  expect(started.splice(0)).toEqual([
    `discover-app-keywords ${own.appleId}`,
    `onboarding-audit ${own.appleId}`,
  ]);
  await client.from('keyword_discovery_jobs').update({ status: 'completed' }).neq('app_id', '');
  expect(await runOnboardingAudit(payload)).toEqual({
    appId: Number(own.appleId),
    audited: true,
    reportSaved: true,
    emailSent: false,
  });
  expect(started).toEqual([]);
  const { data: reports } = await client.from('reports').select();
  expect(reports[0]).toMatchObject({
    report_type: 'aso_audit',
    title: `ASO audit — ${own.name}`,
    input_params: { country: 'us', platform: 'apple', source: 'onboarding' },
    result_json: { scoreBreakdown: { keywordCoverageScore: 0 } },
  });
  started.length = 0;
  await queueMissedAudits(owner);
  expect(started).toEqual([]);

  const found = await findOpportunities(own.appleId);
  expect(found?.opportunities.length).toBeGreaterThan(0);
  expect(found?.opportunities.every(({ opportunityScore }) => opportunityScore > 5)).toBe(true);
  store.gone.add(own.appleId);
  cache.clear();
  await client.from('app_store_apps').delete().eq('app_id', own.appleId);
  expect(await runOnboardingAudit(payload)).toMatchObject({ reason: 'audit_unavailable' });
});
