import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import type { StoredFact } from '#common/api/memory.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { getActiveFactsForContext, searchFacts } from '../memory/facts-and-episodes/facts.ts';
import { reflectWeekly } from '../memory/reflection.ts';
import { testApi } from './test-api.ts';

const { client, db, clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
afterAll(models.close);

const ownerEmail = 'maya@lanternrow.example';
const { caller, call: callApi } = testApi(ownerEmail);
const call = (method: string, path: string, body?: object) =>
  callApi(method, `/memory${path}`, body);
beforeEach(async () => {
  await clear();
  Object.assign(caller, { email: ownerEmail, seat: null });
  models.rules.length = 0;
});

const row = { key: 'a', value: 'b' };

const listFacts = async (): Promise<StoredFact[]> =>
  (await call('GET', '/facts?includeSuperseded=true')).facts;
const add = (key: string, value: string, more = {}) =>
  call('POST', '/facts', { key, value, ...more });
const told = async () =>
  (await getActiveFactsForContext(ownerEmail, '1')).map(({ value }) => value).toSorted();

test('the owner adds, approves and retires facts, and nobody else does', async () => {
  const rule = await add('japan', 'Never localize to Japan', { kind: 'constraint', importance: 3 });
  expect(rule).toMatchObject({ source: 'user', status: 'active', confidence: 1, importance: 1 });
  expect(await add('japan', 'Never, really', { kind: 'hunch' })).toMatchObject({
    kind: 'constraint',
    previousValue: 'Never localize to Japan',
  });
  expect(await add(' ', 'x')).toMatchObject({ status: 400, code: 'MISSING_PARAM' });
  expect(await call('POST', `/facts/${rule.id}/approve`)).toMatchObject({
    status: 400,
    message: 'fact is active, not pending',
  });
  caller.email = 'other@lanternrow.example';
  expect(await call('POST', `/facts/${rule.id}/supersede`)).toMatchObject({ status: 403 });
  Object.assign(caller, { email: ownerEmail, seat: ['1'] });
  expect(await call('POST', `/facts/${rule.id}/supersede`)).toMatchObject({ status: 403 });
  caller.seat = null;
  await call('POST', `/facts/${rule.id}/supersede`);
  expect((await call('GET', '/facts')).facts).toEqual([]);
  const [listed] = await listFacts();
  expect(listed).toMatchObject({ id: rule.id, status: 'superseded' });
  expect(listed).not.toHaveProperty('embedding');
  expect(await call('POST', '/facts/no-id/approve')).toMatchObject({ status: 404 });
});

test('the memory’s own export changes nothing, and an import can be taken back', async () => {
  await add('price', 'Never raise prices', { kind: 'constraint' });
  await add('tone', 'Plain', { appId: '1' });
  await client
    .from('cofounder_memory_episodes')
    .insert({ owner_email: ownerEmail, app_id: '1', summary: 'New icon', observed_outcome: '+4%' });
  const file = await call('GET', '/export');
  const { facts, episodes } = JSON.parse(file.content);
  expect([facts.length, episodes.length]).toEqual([2, 1]);
  const again = await call('POST', '/import', { facts, episodes, dryRun: true });
  expect(again.summary).toEqual({
    factsToInsert: 0,
    factsToUpdate: 0,
    factsUnchanged: 2,
    episodesToInsert: 0,
  });
  await call('POST', '/import', { facts, episodes });
  expect(await told()).toEqual(['Never raise prices', 'Plain']);

  const before = await listFacts();
  const changed = [
    { key: 'price', value: 'Raise prices yearly' },
    { key: 'tone', value: 'Loud', app_id: '1' },
    { key: 'new', value: 'Brand new' },
    { key: 'new', value: 'Newest' },
  ];
  const imported = await call('POST', '/import', {
    facts: changed,
    episodes: [...episodes, { summary: 'New price', app_id: '1' }],
    mode: 'active',
  });
  expect(imported).toMatchObject({ factsWritten: 3, episodesWritten: 1, mode: 'active' });
  expect(await told()).toEqual(['Loud', 'Newest', 'Raise prices yearly']);
  const [found] = await searchFacts(ownerEmail, '1', 'raise prices yearly');
  expect(found).toMatchObject({ key: 'price', kind: 'constraint' });

  expect(await call('DELETE', `/imports/${imported.batchId}`)).toMatchObject({
    factsRestored: 2,
    factsDeleted: 1,
    episodesDeleted: 1,
  });
  const comparable = (rows: StoredFact[]) =>
    rows.map(({ updated_at: _, ...fact }) => fact).toSorted((a, b) => a.key.localeCompare(b.key));
  expect(comparable(await listFacts())).toEqual(comparable(before));
  expect((await searchFacts(ownerEmail, '1', 'never raise prices'))[0]?.key).toBe('price');
  expect(await call('DELETE', `/imports/${imported.batchId}`)).toMatchObject({ status: 404 });
});

test('an import that fails in the middle changes nothing', async () => {
  const log = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  await add('tone', 'Plain');
  await db.exec(
    'alter table cofounder_memory_episodes add constraint none check (false) not valid',
  );
  try {
    const facts = [{ key: 'tone', value: 'Loud' }, row];
    const episodes = [{ summary: 'New icon', app_id: '1' }];
    const answer = await call('POST', '/import', { facts, episodes, mode: 'active' });
    expect(answer).toMatchObject({ status: 500, code: 'DB_ERROR' });
  } finally {
    await db.exec('alter table cofounder_memory_episodes drop constraint none');
    log.mockRestore();
  }
  expect(await told()).toEqual(['Plain']);
});

test('a search finds what is too old for the list', async () => {
  await add('old_price', 'The yearly plan cost $29');
  await client.from('cofounder_memory_episodes').insert(episode('Raised the price', 'up', [1, 2]));
  await add('newer', 'Surfers get up at six');
  const { facts: newest } = await call('GET', '/facts?limit=1');
  expect(newest).toMatchObject([{ key: 'newer' }]);
  await client
    .from('cofounder_memory_facts')
    .insert({ owner_email: ownerEmail, app_id: '2', key: 'of_another_app', value: 'New' });
  caller.seat = ['1'];
  expect((await call('GET', '/facts?limit=1')).facts).toMatchObject([{ key: 'newer' }]);
  caller.seat = null;
  const { facts: found } = await call('GET', '/facts?limit=1&search=prices');
  expect(found).toMatchObject([{ key: 'old_price' }]);
  const { episodes } = await call('GET', '/episodes?search=prices');
  expect(episodes).toMatchObject([{ summary: 'Raised the price' }]);
});

test('a rule holds until the owner has approved what would replace it', async () => {
  await add('never_localize_to', 'ja, ko', { kind: 'constraint' });
  const suggest = async (value: string) => {
    const facts = [{ key: 'never_localize_to', value }];
    const { batchId } = await call('POST', '/import', { facts });
    expect(await told()).toEqual(['ja, ko']);
    const listed = await call('GET', '/facts?includeSuperseded=true');
    const waiting = listed.facts.find(({ status }: StoredFact) => status === 'pending');
    expect(waiting).toMatchObject({ value, previous_value: 'ja, ko', kind: 'constraint' });
    return { id: waiting.id, batchId };
  };
  const refused = await suggest('ja only');
  await call('POST', `/facts/${refused.id}/supersede`);
  const takenBack = await suggest('ko only');
  await call('DELETE', `/imports/${takenBack.batchId}`);
  expect(await told()).toEqual(['ja, ko']);
  const approved = await suggest('zh only');
  await call('POST', `/facts/${approved.id}/approve`);
  expect(await told()).toEqual(['zh only']);
});

test('what was rewritten since an import stays when it is taken back', async () => {
  await add('tone', 'Plain');
  const mode = 'active';
  const facts = [{ key: 'tone', value: 'Loud' }];
  const { batchId } = await call('POST', '/import', { facts, mode });
  expect(await told()).toEqual(['Loud']);
  await add('tone', 'Warm');
  expect(await call('DELETE', `/imports/${batchId}`)).toMatchObject({ status: 404 });
  expect(await told()).toEqual(['Warm']);
});

test.each([
  [{}, 'facts or episodes must be provided'],
  [{ facts: [], episodes: [] }, 'no valid rows after validation'],
  [{ facts: [row, 7] }, 'facts[1] is not an object'],
  [{ facts: [{ value: 'b' }] }, 'facts[0].key is empty'],
  [{ facts: [{ ...row, value: 'x'.repeat(4001) }] }, 'facts[0].value too long'],
  [{ facts: [{ ...row, kind: 'hunch' }] }, 'facts[0].kind invalid: hunch'],
  [{ episodes: [{ summary: 'x' }], targetAppId: '1' }, 'episodes[0].app_id is required'],
  [{ facts: Array(100_001).fill(row) }, 'payload too large (>100000 rows)'],
])('an import is refused: %#', async (body, message) => {
  expect(await call('POST', '/import', body)).toMatchObject({ status: 400, message });
});

const episode = (summary: string, outcome: string, downloads: [number, number]) => ({
  owner_email: ownerEmail,
  app_id: '1',
  summary,
  observed_outcome: outcome,
  metric_before: {},
  metric_after: { downloadsBeforePerDay: downloads[0], downloadsAfterPerDay: downloads[1] },
});

test('a reflection keeps what several measured episodes have in common', async () => {
  expect(await call('POST', '/reflections', {})).toMatchObject({
    status: 'completed',
    notes: 'no episodes to reflect on',
  });
  const episodes = client.from('cofounder_memory_episodes');
  await episodes.insert([
    episode('New subtitle (en-US)', '+12% downloads', [40, 45]),
    episode('New icon', '+50% downloads', [2, 3]),
  ]);
  expect((await call('POST', '/reflections', {})).notes).toBe(
    'insufficient sample: 1 of 2 measured episodes have enough volume (need 2)',
  );
  await episodes.insert([episode('New subtitle (de-DE)', '+8% downloads', [20, 22])]);
  const result = await call('POST', '/reflections', {});
  expect(result).toMatchObject({ status: 'completed', episodesRead: 3, factsCreated: 1 });
  const [fact] = await listFacts();
  expect(fact).toMatchObject({ app_id: '1', source: 'agent', reflection_id: result.reflectionId });
  const { links } = await call('GET', '/links');
  expect(links.map((link: { targetType: string }) => link.targetType).toSorted()).toEqual([
    'episode',
    'episode',
    'reflection',
  ]);

  // The model makes up its evidence.
  const invented = {
    ...fact,
    kind: 'observation',
    appScope: 'app',
    derivedFromEpisodeIds: ['x', 'y'],
  };
  models.rules.push(({ schema }) =>
    schema ? { text: JSON.stringify({ facts: [invented] }) } : undefined,
  );
  expect(await call('POST', '/reflections', {})).toMatchObject({ factsCreated: 0 });
  models.openai.fail({ status: 401, times: 9 });
  expect(await call('POST', '/reflections', {})).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('openai'),
  });
  models.openai.recover();
  const { reflections } = await call('GET', '/reflections?limit=1');
  expect(reflections).toMatchObject([{ status: 'failed' }]);
});

test('a reflection reads what was measured, however much was changed since', async () => {
  const measured = episode('New icon', '+50% downloads', [2, 3]);
  const unmeasured = { ...measured, observed_outcome: null, outcome_observed_at: null };
  await client
    .from('cofounder_memory_episodes')
    .insert([
      { ...measured, created_at: '2026-01-01', outcome_observed_at: '2026-01-15' },
      ...Array.from({ length: 50 }, () => ({ ...unmeasured, created_at: '2026-01-14' })),
    ]);
  expect((await call('POST', '/reflections', {})).notes).toContain('0 of 1 measured');
});

test('the memory reflects by itself once a week', async () => {
  const passes = async () => (await call('GET', '/reflections')).reflections.length;
  await reflectWeekly(ownerEmail);
  await reflectWeekly(ownerEmail);
  expect(await passes()).toBe(1);
  const created_at = new Date(Date.now() - 8 * 86_400_000).toISOString();
  await client
    .from('cofounder_memory_reflections')
    .update({ created_at })
    .eq('status', 'completed');
  await reflectWeekly(ownerEmail);
  expect(await passes()).toBe(2);
});
