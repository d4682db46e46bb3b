import { beforeEach, expect, test } from 'vitest';
import { profileFieldFromText, profileFieldToText } from '#common/company-profile.ts';
import { DatabaseError } from '#common/database.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { estimateContextTokens, formatCompanyContextForContext } from './profile-text.ts';
import {
  confirmAppProfile,
  confirmCompanyProfile,
  getAppProfile,
  getCompanyProfile,
  isCompanyProfileEmpty,
  listAppProfiles,
  loadCompanyContext,
  upsertAppProfile,
  upsertCompanyProfile,
} from './profiles.ts';

const { clear } = await testDatabase();
beforeEach(clear);
const owner = 'maya@lanternrow.example';

test('only the given fields change, and a draft waits for the owner', async () => {
  const first = await upsertCompanyProfile(owner, {
    companyName: 'Lanternrow',
    teamSize: 3,
    constraints: ['No ads'],
  });
  expect(first).toMatchObject({ source: 'user', confirmedAt: expect.any(String), mission: null });
  const draft = await upsertCompanyProfile(owner, { mission: 'Calm' }, { source: 'auto_draft' });
  expect(draft).toMatchObject({
    companyName: 'Lanternrow',
    teamSize: 3,
    constraints: ['No ads'],
    companyValues: [],
    mission: 'Calm',
    source: 'auto_draft',
    confirmedAt: null,
    draftedFields: ['mission'],
  });
  // The owner saves another panel: nobody has read the draft yet.
  const company = await upsertCompanyProfile(owner, { constraints: ['No ads', 'No Japan'] });
  expect(company).toMatchObject({ confirmedAt: null, draftedFields: ['mission'] });
  expect(formatCompanyContextForContext({ company, app: null })).toMatch(
    /- Name: Lanternrow\n- Team size: 3\nAn unreviewed draft.+\n- Mission: Calm\n/,
  );
  const rewritten = await upsertCompanyProfile(owner, { mission: 'Calm seas' });
  expect(rewritten).toMatchObject({ source: 'user', confirmedAt: expect.any(String) });
  await upsertCompanyProfile(owner, { icp: 'Divers' }, { source: 'auto_draft' });
  await confirmCompanyProfile(owner);
  expect(await getCompanyProfile(owner)).toMatchObject({
    source: 'user',
    confirmedAt: expect.any(String),
  });
  await confirmAppProfile(owner, '1');
  expect(await getAppProfile(owner, '1')).toBeNull();
  const impossible = upsertCompanyProfile(owner, { teamSize: 3e12 });
  await expect(impossible).rejects.toThrow(DatabaseError);
});

test('each app has a profile of its own', async () => {
  await upsertAppProfile(owner, '1', { roadmapFocus: 'Widgets' });
  await upsertAppProfile(owner, '2', { roadmapFocus: 'Watch' });
  await upsertAppProfile(owner, '1', { doNotTouch: ['The name'] });
  expect((await listAppProfiles(owner)).map(({ appId }) => appId)).toEqual(['1', '2']);
  expect(await loadCompanyContext(owner, '1')).toMatchObject({
    company: null,
    app: { roadmapFocus: 'Widgets', doNotTouch: ['The name'] },
  });
});

test('a prompt gets what is filled in, with the rules last', async () => {
  const app = await upsertAppProfile(
    owner,
    '1',
    { coreJobs: ['Plan a dive', 'Log it'], doNotTouch: ['The name'] },
    { source: 'auto_draft' },
  );
  const company = await upsertCompanyProfile(owner, { companyName: 'Lanternrow', oneLiner: ' ' });
  const text = formatCompanyContextForContext({ company, app });
  expect(text).toMatch(/^\n\n## .+\n### The company\n- Name: Lanternrow\n\n### This app\nAn unre/);
  expect(text).toContain('- What people use it for: Plan a dive; Log it');
  expect(text.endsWith('### Rules never to break\n- The name')).toBe(true);
  const blank = await upsertCompanyProfile(owner, { companyName: null, website: 'a.test' });
  expect([isCompanyProfileEmpty(company), isCompanyProfileEmpty(blank)]).toEqual([false, true]);
  expect(formatCompanyContextForContext({ company: null, app: null })).toBe('');
  expect(estimateContextTokens('12345')).toBe(2);
});

test.each([
  ['primaryMarkets', 'US, Japan\n Brazil ', ['US', 'Japan', 'Brazil']],
  ['coreJobs', 'Plan, then dive\n\n', ['Plan, then dive']],
  ['teamSize', 'about 1,200 people', 1200],
  ['teamSize', 'a few', undefined],
  ['stage', 'Pre-launch', 'pre_launch'],
  ['businessModel', 'donations', undefined],
  ['mission', ' Calm ', 'Calm'],
] as const)('%s reads %j', (field, text, value) => {
  expect(profileFieldFromText(field, text)).toEqual(value);
});

test('fields become text again', async () => {
  const company = await upsertCompanyProfile(owner, { primaryMarkets: ['US', 'JP'], teamSize: 0 });
  expect(profileFieldToText(company, 'primaryMarkets')).toBe('US\nJP');
  expect(profileFieldToText(company, 'teamSize')).toBe('0');
  expect(profileFieldToText(company, 'mission') + profileFieldToText(null, 'stage')).toBe('');
});
