import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { proposePatch } from '../knowledge/patches.ts';
import { testApi } from './test-api.ts';

const { clear } = await testDatabase();
const owner = 'maya@lanternrow.example';
const { call, caller } = testApi(owner);
beforeEach(async () => {
  await clear();
  caller.seat = null;
});

const write = (path: string, content = 'Text', more = {}) =>
  call('PUT', '/documents', { path, content, ...more });

test('documents are written, found and read with their history', async () => {
  expect((await call('POST', '/documents/seed')).created).toContain('business_context.md');
  expect(await call('POST', '/documents/seed')).toEqual({ created: [], seeded: false });
  await write('growth/plan', 'x'.repeat(400), { visibility: 'private' });
  await write('growth/plan', `Referrals ${'x'.repeat(400)}`);
  const { document, revisions } = await call('GET', '/documents/content?path=growth/plan');
  expect(document).toMatchObject({ revision: 2, visibility: 'private', department: 'growth' });
  expect(revisions).toEqual([expect.not.objectContaining({ content: expect.anything() })]);
  expect((await call('GET', `/documents/revisions?id=${document.id}`)).count).toBe(1);
  expect((await call('GET', '/documents?department=growth')).count).toBe(1);
  await call('PATCH', '/documents', { path: 'growth/plan', visibility: 'agents' });
  const { results } = await call('GET', '/documents/search?q=referrals&limit=0');
  expect(results).toMatchObject([{ path: 'growth/plan.md', truncated: true, similarity: 0 }]);
  expect(results[0].snippet).toHaveLength(300);
});

test('what an agent has written since the editor opened stays', async () => {
  const base = 'One\n\nTwo';
  await write('plan', base);
  await write('plan', 'One\n\nTwo\n\nThree');
  const { document } = await write('plan', 'One!\n\nTwo', { base });
  expect(document.content).toBe('One!\n\nTwo\n\nThree');
});

test.each([
  ['PUT', { content: 'x' }, 'path is required'],
  ['PUT', { path: 'a' }, 'content is required'],
  ['PUT', { path: 'a/../b', content: '' }, "path must be a relative markdown path without '..'"],
  [
    'PUT',
    { path: 'a', content: '', visibility: 'all' },
    'visibility must be one of agents, private',
  ],
  ['PUT', { path: 'a', content: 'x'.repeat(200_001) }, 'content exceeds 200,000 characters'],
  ['PATCH', { path: 'a' }, 'no document at a.md'],
])('%s refuses a document: %#', async (method, body, message) => {
  expect(await call(method, '/documents', body)).toMatchObject({ message });
});

test('only so many documents enter every prompt', async () => {
  for (const name of 'abcde') await write(name, 'x', { alwaysInject: true });
  expect(await write('a', 'y', { alwaysInject: true })).toHaveProperty('document');
  expect(await write('f', 'x', { alwaysInject: true })).toMatchObject({
    code: 'LIMIT_REACHED',
    message: 'at most 5 documents can be always-injected; currently: a.md, b.md, c.md, d.md, e.md',
  });
  for (const name of 'bcde') await write(name, 'x', { alwaysInject: false });
  for (let app = 1; app <= 6; app += 1) {
    const ofApp = { appId: String(app), alwaysInject: true };
    expect(await write(`app-${app}`, 'x', ofApp)).toHaveProperty('document');
  }
});

test('a suggestion about a text that was changed since shows what it says now', async () => {
  const outcome = await proposePatch(owner, {
    targetType: 'document',
    targetPath: 'plan.md',
    proposedValue: 'New',
    rationale: 'Old news',
    origin: 'chat',
  });
  const id = 'patch' in outcome ? outcome.patch.id : '';
  await write('plan', 'Mine');
  caller.seat = ['1'];
  expect(await call('POST', `/knowledge-patches/${id}/apply`)).toMatchObject({ status: 403 });
  caller.seat = null;
  expect(await call('POST', `/knowledge-patches/${id}/apply`)).toMatchObject({
    status: 409,
    code: 'PATCH_STALE',
    details: { currentValue: 'Mine', patch: { id } },
  });
  expect(await call('GET', '/knowledge-patches')).toMatchObject({ count: 0, pendingCount: 0 });
  expect(await call('GET', '/knowledge-patches?status=open')).toMatchObject({ count: 1 });
  expect(await call('GET', '/knowledge-patches?status=new')).toMatchObject({ status: 400 });
  await call('POST', `/knowledge-patches/${id}/apply`, { force: true, value: ' Ours ' });
  expect((await call('GET', '/documents/content?path=plan')).document.content).toBe('Ours');
  expect(await call('POST', `/knowledge-patches/${id}/reject`)).toMatchObject({
    code: 'REJECT_FAILED',
  });
});
