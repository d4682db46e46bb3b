import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import { DatabaseError } from '#common/database.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startModelProviders } from '../../../../demo/model-providers.ts';
import { embedMemoryTexts, MEMORY_EMBED_DIM } from './embeddings.ts';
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

test('facts are found by meaning, and by their words when that fails', async () => {
  await remember({ key: 'theme', value: 'People ask for a dark theme', source: 'user' });
  await remember({ key: 'discount', value: 'Sale (50%, summer)', source: 'user', appId: '1' });
  const found = async (query: string, appId: string | null = '1') =>
    valuesOf(await searchFacts(ownerEmail, appId, query));
  expect(await found('a theme that is dark')).toEqual(['People ask for a dark theme']);
  models.openai.fail({ status: 500, times: 100 });
  expect(await found('a theme that is dark')).toEqual([]);
  expect(await found(' SALE (50%, ')).toEqual(['Sale (50%, summer)']);
  expect(await found('SALE (50%, ', '2')).toEqual([]);
  expect(await found('5%')).toEqual([]);
  expect(await found('" \\')).toEqual([]);
  expect(await found(' ')).toEqual([]);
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
  const vectors = await embedMemoryTexts([' ', ' tides ', 'surf']);
  expect(vectors.map((vector) => vector?.length)).toEqual([
    undefined,
    MEMORY_EMBED_DIM,
    MEMORY_EMBED_DIM,
  ]);
  expect(vectors[1]).toEqual((await embedMemoryTexts(['tides']))[0]);
  models.openai.requests.length = 0;
  expect(await embedMemoryTexts(['', ' '])).toEqual([null, null]);
  expect(models.openai.requests).toEqual([]);
  models.openai.fail({ status: 429, times: 3 });
  expect(await embedMemoryTexts(['tides'])).toEqual([null]);
});
