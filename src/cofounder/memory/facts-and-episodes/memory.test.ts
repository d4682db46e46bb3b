import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import { DatabaseError } from '#common/database.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { startModelProviders } from '../../../../demo/model-providers.ts';
import { compareTexts } from './alike-texts.ts';
import { embeddingsOf } from './embeddings.ts';
import {
  formatEpisodesForContext,
  getEpisodesWithOutcomes,
  insertEpisode,
  searchEpisodes,
} from './episodes.ts';
import {
  activateFact,
  type FactInput,
  getActiveFactsForContext,
  searchFacts,
  supersedeFact,
  upsertFact,
} from './facts.ts';

const { client, db, clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
const ownerEmail = 'maya@lanternrow.example';
vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');

beforeEach(async () => {
  await clear();
  models.openai.recover();
  models.openai.requests.length = 0;
});
afterAll(models.close);

const remember = async (fact: Partial<FactInput>) => {
  const stored = await upsertFact({ ownerEmail, key: 'note', value: 'Note', ...fact });
  if (!stored) throw new Error('not stored');
  return stored;
};
const valuesOf = (facts: { value: string }[]) => facts.map((fact) => fact.value);

test('a fact is rewritten in place', async () => {
  const rule = { key: 'tone', value: 'Be brief', source: 'user', kind: 'constraint' } as const;
  const first = await remember(rule);
  expect(first).toMatchObject({ appId: null, previousValue: null, confidence: 1, importance: 0.5 });
  await remember({ ...rule, appId: '1', value: 'Be funny' });
  const again = await upsertFact(ownerEmail, null, 'tone', 'Be kind this week');
  expect(again).toMatchObject({
    id: first.id,
    expiresAt: null,
    previousValue: 'Be brief',
    kind: 'constraint',
    source: 'agent',
    confidence: 0.4,
  });
  expect(models.openai.requests).toHaveLength(3);
  expect(await remember({ key: 'tone', value: 'Be kind this week' })).toMatchObject({
    previousValue: 'Be brief',
  });
  expect(models.openai.requests).toHaveLength(3);
  // Two first writes at once leave one row, for facts without app too.
  await Promise.all(['a', 'b'].map((value) => remember({ key: 'new', value, source: 'user' })));
  const { data } = await client.from('cofounder_memory_facts').select('id').eq('key', 'new');
  expect(data).toHaveLength(1);
});

test('the agent’s notes of one day fold into one, and never into a rule', async () => {
  const drop = await remember({ key: 'tr_drop', value: 'Turkey fell' });
  await remember({ key: 'tr_price', value: 'No changes in Turkey', kind: 'constraint' });
  const folded = await remember({ key: 'tr_drop_v2', value: 'Turkey fell again' });
  expect(folded).toMatchObject({ id: drop.id, key: 'tr_drop', previousValue: 'Turkey fell' });
  expect((await remember({ key: 'tr_drop_v3', appId: '1' })).key).toBe('tr_drop_v3');
  expect((await remember({ key: 'tr_drop_v4', source: 'user' })).key).toBe('tr_drop_v4');
  expect((await remember({ key: 'tr_price_2', value: 'Cheaper rivals' })).key).toBe('tr_price_2');
  await db.query(`update cofounder_memory_facts set created_at = now() - interval '1 day'`);
  expect((await remember({ key: 'tr_drop_v5' })).key).toBe('tr_drop_v5');
});

test('a prompt gets the active facts of the app and the global ones', async () => {
  await remember({ key: 'a', value: 'Global', source: 'user' });
  await remember({ key: 'b', value: 'Of the app', appId: '1', source: 'user' });
  await remember({ key: 'c', value: 'Of another app', appId: '2', source: 'user' });
  await remember({ key: 'd', value: 'Waiting', status: 'pending', source: 'user' });
  await remember({ ownerEmail: 'other@a.test', key: 'a', value: 'Of another owner' });
  await remember({ key: 'e', value: 'MRR is $1,234', importance: 1 });
  await remember({ key: 'f', value: 'MRR was $900 then', importance: 1, reflectionId: 'r1' });
  const facts = valuesOf(await getActiveFactsForContext(ownerEmail, '1'));
  expect(facts.sort()).toEqual(['Global', 'MRR was $900 then', 'Of the app']);
  expect(valuesOf(await getActiveFactsForContext(ownerEmail, null))).not.toContain('Of the app');
});

test('a rule is in every prompt, however much has been learned since', async () => {
  const rule = { source: 'user', kind: 'constraint' } as const;
  await remember({ ...rule, key: 'markets', value: 'Never localize to Japan' });
  await client.from('cofounder_memory_facts').insert(
    Array.from({ length: 100 }, (_, place) => ({
      owner_email: ownerEmail,
      key: `learned_${place}`,
      value: 'Something newer',
      source: 'user',
      updated_at: new Date(Date.now() + 1000).toISOString(),
    })),
  );
  const facts = valuesOf(await getActiveFactsForContext(ownerEmail, '1'));
  expect(facts).toContain('Never localize to Japan');
});

test('the owner’s decisions move a fact in and out of use', async () => {
  const { id } = await remember({ value: 'Waiting', status: 'pending' });
  await activateFact(id);
  expect(valuesOf(await searchFacts(ownerEmail, null, 'waiting'))).toEqual(['Waiting']);
  await supersedeFact(id);
  expect(await searchFacts(ownerEmail, null, 'waiting')).toEqual([]);
  await expect(activateFact('no id')).rejects.toThrow(DatabaseError);
});

test('facts are found by meaning, and by any of their words without it', async () => {
  const user = { source: 'user' };
  await remember({ ...user, key: 'yearly_price', value: 'We raised the subscription to $39' });
  await remember({ ...user, key: 'icon_test_won', value: 'The blue icon beat the red one' });
  await remember({ ...user, key: 'preis', value: 'Preiserhöhung im Herbst', appId: '1' });
  await remember({ ...user, key: 'jp', value: '潮汐アプリの値段' });
  const found = async (query: string, appId: string | null = '1') =>
    (await searchFacts(ownerEmail, appId, query)).map(({ key }) => key);
  expect(await found('which blue icon beat the red one')).toEqual(['icon_test_won']);
  models.openai.fail({ status: 401, times: 100 });
  const questions: [string, string[]][] = [
    ['What did we decide about the price of the yearly subscription?', ['yearly_price']],
    ['which icon won', ['icon_test_won']],
    ['red subscriptions, raised', ['yearly_price', 'icon_test_won']],
    ['Preis', ['preis']],
    ['値段', ['jp']],
    ['the of', []],
    ['" \\ :* & | \'', []],
    [' ', []],
  ];
  for (const [query, keys] of questions) expect([query, await found(query)]).toEqual([query, keys]);
  expect(await found('Preis', '2')).toEqual([]);
});

test('what was written before there was a key is found beside the rest', async () => {
  models.openai.fail({ status: 401, times: 1 });
  await remember({ key: 'before', value: 'Surfers want a widget', source: 'user' });
  await remember({ key: 'since', value: 'Sailors want a widget', source: 'user' });
  const found = await searchFacts(ownerEmail, null, 'who wants a widget');
  expect(found.map(({ key }) => key).sort()).toEqual(['before', 'since']);
});

test('the owner’s own key pays for vectors where its provider makes them', async () => {
  const google = { llm_provider: 'google', llm_api_key_encrypted: encryptApiKey(models.apiKey) };
  await client.from('cofounder_preferences').insert({ owner_email: ownerEmail, ...google });
  models.google.requests.length = 0;
  await remember({ value: 'People ask for a dark theme', source: 'user' });
  expect(valuesOf(await searchFacts(ownerEmail, null, 'dark theme'))).toHaveLength(1);
  expect(models.google.requests).toHaveLength(2);
  expect(models.openai.requests).toEqual([]);
});

test.each([
  ['by meaning', 0],
  ['by words', 100],
])('what says the same again is recognized %s', async (_, times) => {
  if (times > 0) models.openai.fail({ status: 401, times });
  const known = ['Raise the yearly price to $39', 'Localize the texts into French'];
  const asked = ['Raise yearly price to $39', 'Localize the texts into German'];
  const { similarities, sameFrom } = await compareTexts(ownerEmail, asked, known);
  expect(similarities.map((row) => row.map((one) => one >= sameFrom))).toEqual([
    [true, false],
    [false, false],
  ]);
});

test('an action and what came of it', async () => {
  const episode = { ownerEmail, appId: '1', actionId: 'a1' };
  const icon = await insertEpisode({
    ...episode,
    summary: 'New icon',
    metricBefore: { asoScore: 7 },
  });
  await insertEpisode({ ...episode, summary: 'Shorter subtitle' });
  expect(icon).toMatchObject({ metricBefore: { asoScore: 7 }, observedOutcome: null });
  const found = async (query: string) =>
    (await searchEpisodes(ownerEmail, '1', query)).map((one) => one.summary);
  expect(await found('which icon')).toEqual(['New icon']);
  expect(await found('weather')).toEqual(['Shorter subtitle', 'New icon']);
  expect(formatEpisodesForContext(await searchEpisodes(ownerEmail, '1', 'icon'))).toBe('');
  await client
    .from('cofounder_memory_episodes')
    .update({ observed_outcome: 'downloads +18%', outcome_observed_at: '2026-07-01T00:00:00Z' })
    .eq('id', icon?.id);
  expect(formatEpisodesForContext(await getEpisodesWithOutcomes(ownerEmail, '1'))).toBe(
    '\n\n## Past action outcomes (use to calibrate recommendations)\n- New icon → Outcome: downloads +18%',
  );
});

test('a list of texts costs one request and keeps its order', async () => {
  const [blank, tides, surf] = await embeddingsOf(ownerEmail, [' ', ' tides ', 'surf']);
  expect([blank, surf === tides]).toEqual([null, false]);
  expect(models.openai.requests).toHaveLength(1);
  expect(await embeddingsOf(ownerEmail, ['tides'])).toEqual([tides]);
  models.openai.requests.length = 0;
  expect(await embeddingsOf(ownerEmail, ['', ' '])).toEqual([null, null]);
  expect(models.openai.requests).toEqual([]);
});
