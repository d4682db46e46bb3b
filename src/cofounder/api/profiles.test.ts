import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { writeDocument } from '../knowledge/document-writes.ts';
import { upsertAppProfile, upsertCompanyProfile } from '../knowledge/profiles.ts';
import { testApi } from './test-api.ts';

const { db, clear } = await testDatabase();
const owner = 'maya@lanternrow.example';
const { call, caller } = testApi(owner);
beforeEach(async () => {
  await clear();
  caller.seat = null;
});

test('a save changes and confirms what it names, within its limits', async () => {
  expect(await call('GET', '/company')).toEqual({
    company: null,
    appProfiles: [],
    isEmpty: true,
    needsReview: false,
  });
  await upsertCompanyProfile(owner, { icp: 'Divers' }, { source: 'auto_draft' });
  await upsertAppProfile(owner, '1', {}, { source: 'auto_draft' });
  expect((await call('GET', '/company')).needsReview).toBe(true);
  const { company } = await call('PUT', '/company', {
    companyName: ` ${'x'.repeat(300)} `,
    teamSize: 3.6,
    primaryMarkets: ['US', ' ', 7, ...Array(30).fill('DE')],
    constraints: 'no list',
    mission: '',
    unknown: 1,
  });
  expect(company).toMatchObject({ icp: 'Divers', teamSize: 4, constraints: [], mission: null });
  expect(company.companyName).toHaveLength(200);
  expect(company.primaryMarkets).toHaveLength(20);
  expect(company).toMatchObject({ confirmedAt: null, draftedFields: ['icp'] });
  expect((await call('GET', '/company')).needsReview).toBe(true);
  await call('PUT', '/company', { icp: 'Divers and surfers' });
  expect((await call('GET', '/company')).needsReview).toBe(false);
  const { appProfile } = await call('PUT', '/company/apps/1', { doNotTouch: ['The name'] });
  expect(appProfile).toMatchObject({ appId: '1', doNotTouch: ['The name'], source: 'user' });
});

test.each([
  [
    'PUT',
    '/company',
    { stage: 'growing' },
    'stage must be one of idea, pre_launch, launched, scaling',
  ],
  ['PUT', '/company', { colour: 'blue' }, 'no recognised fields to update'],
  ['PUT', '/company/apps/1', {}, 'no recognised fields to update'],
  ['GET', '/company/preview', undefined, 'appId is required'],
])('%s %s with %j is refused', async (method, path, body, message) => {
  expect(await call(method, path, body)).toMatchObject({ status: 400, message });
});

test('the preview is what every prompt gets', async () => {
  expect(await call('GET', '/company/preview?appId=1')).toMatchObject({
    isEmpty: true,
    estimatedTokens: 0,
  });
  await upsertCompanyProfile(owner, { constraints: ['No ads'] });
  await writeDocument(owner, { path: 'business_context.md', content: 'We make tide tables.' });
  const preview = await call('GET', '/company/preview?appId=1');
  expect(preview).toMatchObject({ alwaysInjectPaths: ['business_context.md'], isEmpty: false });
  expect(preview.rendered).toMatch(/- No ads\n\n## Business context[\s\S]*We make tide tables\./);
});

test('a database that can’t be read is no empty profile', async () => {
  const log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  await db.exec('alter table cofounder_company_profile rename to gone');
  try {
    expect(await call('GET', '/company')).toMatchObject({ status: 500, code: 'DB_ERROR' });
  } finally {
    await db.exec('alter table gone rename to cofounder_company_profile');
    log.mockRestore();
  }
});

test('whoever has some apps only changes their profiles alone', async () => {
  caller.seat = ['1'];
  expect(await call('PUT', '/company/apps/1', { roadmapFocus: 'x' })).toHaveProperty('appProfile');
  for (const path of ['/company', '/company/apps/2']) {
    const change = { mission: 'x', roadmapFocus: 'x' };
    expect(await call('PUT', path, change)).toMatchObject({ status: 403 });
  }
});
