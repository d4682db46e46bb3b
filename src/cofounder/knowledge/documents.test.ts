import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import type { CofounderDocument } from '#common/api/documents.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { normalizeDocumentPath } from './document-defaults.ts';
import {
  deleteDocument,
  restoreDocument,
  seedWorkspaceLibrary,
  updateDocumentMetadata,
  writeDocument,
} from './document-writes.ts';
import {
  getDocument,
  listDocuments,
  listRevisions,
  loadLibraryContext,
  searchDocuments,
} from './documents.ts';

const { clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
const owner = 'maya@lanternrow.example';

beforeEach(async () => {
  await clear();
  models.openai.recover();
  models.openai.requests.length = 0;
});
afterAll(models.close);

async function write(
  path: string,
  content = 'Text',
  more: Partial<Parameters<typeof writeDocument>[1]> = {},
  author?: string,
): Promise<CofounderDocument> {
  const document = await writeDocument(owner, { path, content, ...more }, { author });
  if (!document) throw new Error('not written');
  return document;
}
const pathsOf = (documents: { path: string }[]) => documents.map(({ path }) => path);

test.each([
  [' growth \\ ./ plan ', 'growth/plan.md'],
  ['Notes.MDX', 'Notes.MDX'],
  ['a/../b', null],
  [' / ./', null],
  ['a/b/c/d/e/f/g', null],
  ['x'.repeat(121), null],
  [Array(4).fill('x'.repeat(110)).join('/'), null],
])('%j lies at %j', (text, path) => {
  expect(normalizeDocumentPath(text)).toBe(path);
});

test('a new document tells by its path and text what it is', async () => {
  expect(await write('growth/q3-plan', 'No heading')).toMatchObject({
    path: 'growth/q3-plan.md',
    appId: null,
    kind: 'document',
    department: 'growth',
    title: 'q3 plan',
    visibility: 'agents',
    alwaysInject: false,
    frontmatter: {},
    revision: 1,
  });
  const context = await write('business_context.md', 'Intro\n# Tide tables  \n## More');
  expect(context).toMatchObject({
    kind: 'business_context',
    title: 'Tide tables',
    alwaysInject: true,
  });
  expect(await writeDocument(owner, { path: '..', content: '' })).toBeNull();
});

test('what a document said before stays, with its author', async () => {
  const first = await write('plan', 'One', { title: 'Plan', appId: '1', alwaysInject: true });
  const second = await write('plan', 'Two', { appId: null }, 'agent');
  expect(second).toMatchObject({ title: 'Plan', appId: null, alwaysInject: true, revision: 2 });
  models.openai.requests.length = 0;
  expect((await write('plan', 'Two')).revision).toBe(2);
  expect(models.openai.requests).toEqual([]);
  await updateDocumentMetadata(owner, 'plan', { title: 'The plan' });
  expect(models.openai.requests).toHaveLength(1);
  expect((await write('plan', 'Three')).title).toBe('The plan');
  const revisions = await listRevisions(owner, first.id, 5);
  expect(revisions.map(({ content, author }) => [content, author])).toEqual([
    ['Two', 'agent'],
    ['One', 'user'],
  ]);
});

test('of writes at the same moment none is lost', async () => {
  const texts = ['One', 'Two', 'Three'];
  await Promise.all(texts.map((text) => write('plan', text)));
  const last = await getDocument(owner, 'plan');
  const revisions = await listRevisions(owner, last?.id ?? '');
  expect(last?.revision).toBe(3);
  const kept = [last?.content, ...revisions.map(({ content }) => content)];
  expect(kept.toSorted()).toEqual(texts.toSorted());
});

test('lists keep to the app, the folder and what agents may see', async () => {
  await write('growth/b');
  await write('a', 'Text', { appId: '1' });
  await write('c', 'Four', { appId: '2', visibility: 'private' });
  expect(pathsOf(await listDocuments(owner, { appId: '1' }))).toEqual(['a.md', 'growth/b.md']);
  expect(pathsOf(await listDocuments(owner, { department: 'growth' }))).toEqual(['growth/b.md']);
  expect(await listDocuments(owner, { appId: '2', includePrivate: true })).toMatchObject([
    { path: 'c.md', size: 4 },
    { path: 'growth/b.md' },
  ]);
  expect(await deleteDocument(owner, 'a')).toBe(true);
  expect(await deleteDocument(owner, 'a')).toBe(true);
  expect(await getDocument(owner, 'a')).toBeNull();
  expect(await updateDocumentMetadata(owner, 'a', { title: 'A' })).toBeNull();
  expect(await updateDocumentMetadata(owner, 'c', {})).toMatchObject({ visibility: 'private' });
});

test('a deleted document comes back with its history, and never by itself', async () => {
  const { id } = await write('plan', 'First', { visibility: 'private' });
  await write('plan', 'Second');
  await deleteDocument(owner, 'plan');
  expect(await searchDocuments(owner, null, 'Second')).toEqual([]);
  expect(await listDocuments(owner, { includePrivate: true })).toEqual([]);
  const deleted = { includePrivate: true, isDeleted: true };
  expect(pathsOf(await listDocuments(owner, deleted))).toEqual(['plan.md']);
  expect(await restoreDocument(owner, 'plan')).toMatchObject({ id, content: 'Second' });
  expect(await restoreDocument(owner, 'plan')).toBeNull();
  expect(await listRevisions(owner, id)).toMatchObject([{ content: 'First' }]);

  await deleteDocument(owner, 'plan');
  expect(await write('plan', 'Third')).toMatchObject({ id, visibility: 'agents', title: 'plan' });
  expect(await listRevisions(owner, id)).toMatchObject([{ content: 'Second' }, {}]);
});

test('documents are found by meaning, and by their words when that fails', async () => {
  await write('pricing', 'We never discount the yearly plan');
  await write('secret', 'We never discount the yearly plan', { visibility: 'private' });
  await write('of-another-app', 'Growth (50%) in "Japan"', { appId: '2' });
  const found = async (query: string, appId: string | null = '1') =>
    (await searchDocuments(owner, appId, query)).map(({ path, similarity }) => [
      path,
      similarity > 0,
    ]);
  expect(await found('discount for yearly plan')).toEqual([['pricing.md', true]]);
  models.openai.fail({ status: 503, times: 100 });
  expect(await found('NEVER discount')).toEqual([['pricing.md', false]]);
  expect(await found('(50%) in "japan')).toEqual([]);
  expect(await found('(50%) in "japan', null)).toEqual([['of-another-app.md', false]]);
  expect(await found(' ')).toEqual([]);
});

test('a prompt gets the company’s documents first, and none that is private', async () => {
  expect(await seedWorkspaceLibrary(owner)).toEqual(['business_context.md', 'AGENTS.md']);
  expect(await seedWorkspaceLibrary(owner)).toEqual([]);
  const always = { alwaysInject: true };
  await write('a', 'Text', { ...always, appId: '1' });
  await write('b', 'Text', always);
  await write('c', ' \n', always);
  await write('d', 'Text', { ...always, appId: '2' });
  await write('e', 'Text', { ...always, visibility: 'private' });
  const { alwaysInject, agentsMd } = await loadLibraryContext(owner, '1');
  expect(pathsOf(alwaysInject)).toEqual(['b.md', 'business_context.md', 'a.md']);
  expect(agentsMd?.title).toBe('Workspace rules');
  await updateDocumentMetadata(owner, 'AGENTS.md', { visibility: 'private' });
  expect((await loadLibraryContext(owner, null)).agentsMd).toBeNull();
});
