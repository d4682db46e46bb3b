import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { sectionText, withSection } from './document-sections.ts';
import { writeDocument } from './document-writes.ts';
import { getDocument } from './documents.ts';
import {
  applyPatch,
  countPendingPatches,
  describePatchTarget,
  getPatch,
  listPatches,
  listUnsurfacedPatches,
  markPatchesSurfaced,
  type PatchProposal,
  proposePatch,
  rejectPatch,
} from './patches.ts';
import { getAppProfile, getCompanyProfile, upsertCompanyProfile } from './profiles.ts';

const { clear } = await testDatabase();
beforeEach(clear);
const owner = 'maya@lanternrow.example';

const mission: PatchProposal = {
  targetType: 'company_profile',
  targetField: 'mission',
  proposedValue: ' Calm water ',
  rationale: 'The listing says so.',
  origin: 'chat',
};

async function propose(changes: Partial<PatchProposal> = {}) {
  const outcome = await proposePatch(owner, { ...mission, ...changes });
  if (outcome.status !== 'created') throw new Error(JSON.stringify(outcome));
  return outcome.patch;
}

test.each([
  [{ targetField: null }, 'targetField is required for a company_profile patch'],
  [{ targetField: 'roadmapFocus' }, "unknown company profile field 'roadmapFocus'"],
  [{ targetType: 'app_profile' }, 'appId is required for an app_profile patch'],
  [{ targetType: 'app_profile', appId: '1' }, "unknown app profile field 'mission'"],
  [{ targetType: 'document' }, 'targetPath is required for a document patch'],
  [{ proposedValue: ' ' }, 'proposedValue is empty'],
  [
    { proposedValue: 'x'.repeat(4001) },
    'proposedValue is longer than 4000 characters; propose one section at a time',
  ],
  [{ rationale: '' }, 'rationale is required'],
  [{ targetField: 'stage', proposedValue: 'growing' }, 'stage can\'t be "growing"'],
] as const)('%j is refused', async (changes, reason) => {
  expect(await proposePatch(owner, { ...mission, ...changes })).toEqual({
    status: 'rejected',
    reason,
  });
});

test('a suggestion waits once, and takes the place of the owner’s text only when applied', async () => {
  await upsertCompanyProfile(owner, { mission: 'Tides', constraints: ['No ads'] });
  const patch = await propose();
  expect(patch).toMatchObject({ currentValue: 'Tides', proposedValue: 'Calm water', appId: null });
  expect(await proposePatch(owner, mission)).toMatchObject({
    status: 'duplicate',
    patch: { id: patch.id },
  });
  expect(await proposePatch(owner, { ...mission, proposedValue: 'Tides' })).toEqual({
    status: 'no_change',
  });
  const other = await propose({ proposedValue: 'Waves' });
  expect(await countPendingPatches(owner)).toBe(2);
  expect((await getCompanyProfile(owner))?.mission).toBe('Tides');

  expect(await applyPatch(owner, patch.id, { overrideValue: ' Still water ' })).toMatchObject({
    status: 'applied',
  });
  expect(await getCompanyProfile(owner)).toMatchObject({
    mission: 'Still water',
    constraints: ['No ads'],
    source: 'user',
  });
  expect((await getPatch(owner, other.id))?.status).toBe('superseded');
  expect(await applyPatch(owner, patch.id)).toEqual({
    status: 'failed',
    reason: 'patch is already applied',
  });
  expect(await applyPatch(owner, 'no-id')).toMatchObject({ reason: 'patch not found' });
});

test('what the owner wrote since is replaced only when they say so', async () => {
  const patch = await propose();
  await upsertCompanyProfile(owner, { mission: 'Mine' });
  expect(await applyPatch(owner, patch.id)).toMatchObject({
    status: 'stale',
    currentValue: 'Mine',
  });
  expect(await listPatches(owner, { status: 'stale' })).toHaveLength(1);
  expect(await applyPatch(owner, patch.id, { force: true })).toMatchObject({ status: 'applied' });
  expect((await getCompanyProfile(owner))?.mission).toBe('Calm water');
});

test('lists and documents grow by what is appended', async () => {
  const jobs = {
    targetType: 'app_profile',
    targetField: 'coreJobs',
    appId: '1',
    operation: 'append',
  } as const;
  await applyPatch(owner, (await propose({ ...jobs, proposedValue: 'Plan a dive' })).id);
  await applyPatch(owner, (await propose({ ...jobs, proposedValue: 'Log it' })).id);
  expect((await getAppProfile(owner, '1'))?.coreJobs).toEqual(['Plan a dive', 'Log it']);

  const path = 'business_context.md';
  await writeDocument(owner, { path, content: '# Us\n## Markets\nUS\n### Later\nJP\n## Price\n5' });
  const markets = {
    targetType: 'document',
    targetPath: path,
    targetSection: '## markets',
  } as const;
  await applyPatch(owner, (await propose({ ...markets, proposedValue: 'Europe' })).id);
  const written = await getDocument(owner, path);
  expect(written?.content).toBe('# Us\n## Markets\n\nEurope\n\n## Price\n5');
});

test('a briefing tells of a suggestion once, oldest first', async () => {
  const ids: string[] = [];
  for (const value of ['A', 'B', 'C', 'D']) ids.push((await propose({ proposedValue: value })).id);
  await propose({ targetType: 'app_profile', targetField: 'roadmapFocus', appId: '2' });
  await rejectPatch(owner, ids[0] ?? '');
  expect(await rejectPatch(owner, ids[0] ?? '')).toBe(false);
  const first = await listUnsurfacedPatches(owner, '1');
  expect(first.map(({ id }) => id)).toEqual(ids.slice(1));
  await markPatchesSurfaced(ids);
  expect(await listUnsurfacedPatches(owner, '1')).toEqual([]);
});

test('the heading in a block of code is none', () => {
  const content = '# A\ntext\n```\n# B\n```\n# B\nreal';
  expect([sectionText(content, 'b'), sectionText(content, 'C')]).toEqual(['real', null]);
  expect(withSection(content, '# C', 'new')).toBe(`${content}\n\n## C\n\nnew\n`);
  expect(withSection('', 'C', 'new')).toBe('## C\n\nnew\n');
});

test.each([
  [{ targetType: 'document', targetPath: 'a.md', targetSection: 'B' }, 'a.md › B'],
  [{ targetType: 'document' }, 'document'],
  [{ targetType: 'app_profile', targetField: 'doNotTouch' }, 'App profile · Do not touch'],
] as const)('%j is told as a target', (target, words) => {
  const none = { appId: null, targetField: null, targetPath: null, targetSection: null };
  expect(describePatchTarget({ ...none, ...target })).toBe(words);
});
