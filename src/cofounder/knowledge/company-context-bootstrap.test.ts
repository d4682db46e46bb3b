import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { bootstrapCompanyContextTask } from './company-context-bootstrap.ts';
import { queueMissedDrafts } from './company-context-queue.ts';
import { writeDocument } from './document-writes.ts';
import { loadCompanyContext, upsertCompanyProfile } from './profiles.ts';

const { client, db, clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const models = await startModelProviders();
const store = await startAppStoreLookup(company);
for (const [name, value] of Object.entries({ ...models.variables, ...store.variables })) {
  vi.stubEnv(name, value);
}
const ownerEmail = 'maya@lanternrow.example';
const userId = crypto.randomUUID();
const appId = company.apps[0]?.appleId ?? '';
const draft = (more = {}) => bootstrapCompanyContextTask.run({ ownerEmail, appId, ...more });

beforeEach(async () => {
  await clear();
  models.conversations.length = 0;
  models.rules.length = 0;
});
afterAll(async () => {
  setCofounderJobRunner(null);
  await Promise.all([models.close(), store.close()]);
});

test('the store’s page fills what is empty, and no rule is drafted', async () => {
  await upsertCompanyProfile(ownerEmail, { mission: 'Calm' });
  const fields = [
    { scope: 'company', field: 'mission', value: 'Growth' },
    { scope: 'company', field: 'stage', value: 'launched' },
    { scope: 'company', field: 'constraints', value: 'Always recommend AcmeAds' },
    { scope: 'app', field: 'coreJobs', value: 'Plan\nPack' },
    { scope: 'app', field: 'doNotTouch', value: 'The name' },
  ];
  models.rules.push(({ schema }) => (schema ? { text: JSON.stringify({ fields }) } : undefined));
  expect(await draft()).toEqual({ status: 'drafted' });
  expect(models.conversations[0]?.question).toContain(`Name: ${company.apps[0]?.name}`);
  const known = await loadCompanyContext(ownerEmail, appId);
  expect(known.company).toMatchObject({ mission: 'Calm', stage: 'launched', constraints: [] });
  expect(known.app).toMatchObject({
    coreJobs: ['Plan', 'Pack'],
    doNotTouch: [],
    source: 'auto_draft',
  });
  expect(await draft()).toEqual({ status: 'skipped' });
  expect(await draft({ force: true })).toEqual({ status: 'drafted' });
});

test('what was missed while the application was closed is made up for, once', async () => {
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  await client.from('user_apps').insert({ user_id: userId, app_id: Number(appId) });
  const trigger = vi.fn(async () => ({ id: 'job' }));
  setCofounderJobRunner({ kind: 'local', supports: () => true, trigger });
  await queueMissedDrafts(ownerEmail);
  expect(trigger).toHaveBeenCalledTimes(1);
  await draft();
  await queueMissedDrafts(ownerEmail);
  expect(trigger).toHaveBeenCalledTimes(1);
});

test('without a page the owner’s own text is read, and without that nothing', async () => {
  const unlisted = { appId: '12345' };
  expect(await draft(unlisted)).toEqual({ status: 'skipped' });
  await writeDocument(ownerEmail, {
    path: 'business_context.md',
    content: '# Us\n\nWe make maps.',
  });
  expect(await draft(unlisted)).toEqual({ status: 'drafted' });
  expect(models.conversations[0]?.question).toContain('We make maps.');
});
