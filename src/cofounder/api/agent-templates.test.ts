import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { testApi } from './test-api.ts';

const { client, clear } = await testDatabase();
const { call, caller } = testApi('ida@example.com');

beforeEach(async () => {
  await clear();
  caller.email = 'ida@example.com';
});

const shared = { slug: ' My Great_Agent!! ', title: 'Mine', baseAgentId: 'apple_ads' };
const publish = (changes: object = {}) =>
  call('POST', '/agent-templates', { ...shared, ...changes });

test('a template belongs to who shared it first, and is used by all', async () => {
  const { template } = await publish({
    instructions: 'Spend less',
    suggestedIntegrations: ['slack'],
  });
  expect(template).toMatchObject({
    slug: 'my-great-agent',
    baseAgentId: 'ads',
    solution: 'Growth',
    authorName: 'ida',
  });
  caller.email = 'bo@example.com';
  expect(await publish()).toMatchObject({ status: 409, code: 'SLUG_TAKEN' });

  const ads = { id: 'apple_ads', enabled: false, maxAutopilotLevel: 2 };
  const aso = { id: 'aso', enabled: true };
  await client
    .from('cofounder_preferences')
    .insert({ owner_email: caller.email, specialist_agents: [ads, aso] });
  for (const _ of [1, 2]) {
    const used = await call('POST', '/agent-templates/my-great-agent/use', { appIds: [' 7 ', ''] });
    expect(used).toMatchObject({ agentId: 'ads', install: { appIds: ['7'] } });
  }
  const { specialistAgents } = await call('GET', '/preferences');
  expect(specialistAgents).toMatchObject([
    { id: 'aso' },
    {
      id: 'ads',
      enabled: true,
      config: { instructions: 'Spend less', connectors: ['slack'], triggers: { timezone: 'UTC' } },
    },
  ]);
  expect(specialistAgents[1]).not.toHaveProperty('maxAutopilotLevel');

  caller.email = 'ida@example.com';
  expect((await publish({ title: 'Better' })).template).toMatchObject({
    id: template.id,
    useCount: 2,
  });
  expect(await call('GET', '/agent-templates')).toMatchObject({
    count: 1,
    templates: [{ title: 'Better', authorEmail: null }],
  });
  await publish({ isPublic: false });
  expect(await call('GET', '/agent-templates?solution=Growth')).toMatchObject({ count: 0 });
  expect(await call('GET', '/agent-templates/my-great-agent')).toMatchObject({ status: 404 });
});

test.each([
  [{ title: ' ' }, 'slug, title, and baseAgentId are required'],
  [{ baseAgentId: 'toString' }, 'Invalid baseAgentId'],
  [{ slug: '!!' }, 'Invalid slug'],
])('%o is refused: %s', async (changes, message) => {
  expect(await publish(changes)).toMatchObject({ status: 400, message });
});
