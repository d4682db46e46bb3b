import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { signedInBy, webApi } from './web-api.ts';

const { client, clear } = await testDatabase('hosted');
const [maya, max] = [
  '00000000-0000-4000-8000-000000000001',
  '00000000-0000-4000-8000-000000000002',
];
const people: Readonly<Record<string, string>> = {
  [maya]: 'maya@example.com',
  [max]: 'max@example.com',
};
const api = webApi(
  signedInBy(async (id) => {
    const email = people[id];
    return email ? { id, email } : null;
  }),
);

beforeEach(async () => {
  await clear();
  await client.from('user_apps').insert([
    { user_id: maya, app_id: 7, store_app_id: '7', app_name: 'Tidewatch' },
    { user_id: max, app_id: 7, store_app_id: '7', app_name: 'Another Tidewatch' },
  ]);
  await client.from('ai_visibility_app_settings').insert({
    owner_email: 'maya@example.com',
    app_id: '7',
    last_scan_at: '2026-12-30T00:00:00Z',
    scan_cadence_days: 7,
  });
});

async function call(method: string, path: string, body?: object, user = maya) {
  const response = await api.request(`/ai-visibility${path}`, {
    method,
    headers: { Authorization: `Bearer ${user}`, 'Content-Type': 'application/json' },
    ...(body && { body: JSON.stringify(body) }),
  });
  const { data, error } = await response.json();
  return error ? response.status : data;
}

test('settings move the next scan, and take no assistant that nobody knows', async () => {
  const change = { scanCadenceDays: 3.9, models: ['gemini', 'eliza', 'claude'], enabled: 'no' };
  expect(await call('PUT', '/7/settings', change)).toMatchObject({
    settings: {
      enabled: true,
      models: ['claude', 'gemini'],
      scanCadenceDays: 3,
      nextScanAt: expect.stringMatching(/^2027-01-02T00:00:00/),
    },
  });
  expect(await call('PUT', '/7/settings?country=de', change)).toBe(404);
  expect(await call('GET', '/catalog', undefined, max)).toEqual([]);
});

test('intents and prompts are added, changed and archived by their owner alone', async () => {
  expect(await call('POST', '/7/intents', { label: '  ' })).toBe(400);
  const { intentId } = await call('POST', '/7/intents', {
    label: 'Know the tide',
    description: '',
  });
  const prompts = `/7/intents/${intentId}/prompts`;
  expect(await call('POST', prompts, { text: 'Which app?' }, max)).toBe(404);
  const { promptId } = await call('POST', prompts, { text: 'Which app?', style: 'problem' });
  expect(await call('PATCH', `/7/prompts/${promptId}`, { status: 'paused' }, max)).toBe(404);
  await call('PATCH', `/7/prompts/${promptId}`, { status: 'paused' });
  expect(await call('GET', `/7/intents/${intentId}`)).toEqual({
    label: 'Know the tide',
    prompts: [
      {
        promptId,
        text: 'Which app?',
        style: 'problem',
        source: 'user',
        status: 'paused',
        latestAnswers: [],
      },
    ],
  });
  // What has been answered stays with the question that was asked.
  await call('PATCH', `/7/prompts/${promptId}`, { text: 'Which free app?' });
  const edited = await call('GET', `/7/intents/${intentId}`);
  expect(edited.prompts).toMatchObject([{ text: 'Which free app?', style: 'problem' }]);
  const { data: asked } = await client.from('ai_visibility_prompts').select().eq('id', promptId);
  expect(asked).toMatchObject([{ text: 'Which app?', status: 'archived' }]);
  expect(await call('GET', '/7/intents')).toMatchObject([{ visibilityPct: null, topApps: [] }]);
  await call('PATCH', `/7/intents/${intentId}`, { status: 'archived' });
  expect(await call('GET', '/7/intents')).toEqual([]);
  expect(await call('GET', `/7/intents/${intentId}`)).toBe(404);
  expect(await call('GET', '/7/intents/none')).toBe(404);
  expect(await call('GET', '/7/answers/none')).toBe(404);
});
