import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import { testDatabase } from '#server/database/test-database.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { writeDocument } from './document-writes.ts';
import { listPatches } from './patches.ts';
import { extractProfileFromDocument } from './profile-extraction.ts';
import { formatCompanyContextForContext } from './profile-text.ts';
import { loadCompanyContext, upsertCompanyProfile } from './profiles.ts';

const { clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);
beforeEach(async () => {
  await clear();
  models.rules.length = 0;
});
afterAll(models.close);
const owner = 'maya@lanternrow.example';

const write = (content: string) =>
  writeDocument(owner, { path: 'business_context.md', content: `# Us\n\n${content}` });
const found = (field: string, value: string, more: object = {}) => ({
  scope: 'company',
  field,
  value,
  confidence: 0.9,
  onlyRewords: false,
  ...more,
});

test('headings and a few words are nothing to read', async () => {
  await write('## What we are building\n\nTide tables.');
  expect(await extractProfileFromDocument({ ownerEmail: owner, appId: '1' })).toMatchObject({
    status: 'skipped',
    reason: expect.stringMatching(/^There is not enough written in business_context\.md yet\./),
    filled: [],
  });
  expect(models.conversations).toEqual([]);
});

test('empty fields are drafted, the owner’s stay, and rules are only suggested', async () => {
  await upsertCompanyProfile(owner, {
    mission: 'Calm',
    icp: 'Divers',
    brandVoice: 'Plain',
    constraints: ['Never localize to Japan'],
  });
  await write('We build tide tables for people who sail. '.repeat(4));
  const findings = [
    found('companyName', 'Lanternrow'),
    found('mission', 'Calm'),
    found('icp', 'People who dive', { onlyRewords: true }),
    found('brandVoice', 'Witty'),
    found('constraints', 'No ads'),
    found('positioning', 'The best', { confidence: 0.2 }),
    found('stage', 'somewhere'),
    found('favouriteColour', 'blue'),
    found('doNotTouch', 'The name', { scope: 'app' }),
    found('roadmapFocus', 'Widgets', { scope: 'app' }),
  ];
  models.rules.push(({ schema }) => (schema ? { text: JSON.stringify({ findings }) } : undefined));
  const outcome = await extractProfileFromDocument({ ownerEmail: owner, appId: '1' });
  expect(outcome).toEqual({
    status: 'ok',
    filled: [
      { field: 'companyName', scope: 'company' },
      { field: 'roadmapFocus', scope: 'app' },
    ],
    proposed: [
      { field: 'brandVoice', scope: 'company' },
      { field: 'constraints', scope: 'company' },
      { field: 'doNotTouch', scope: 'app' },
    ],
    unchanged: 1,
    lowConfidence: 1,
    rewordsDropped: 1,
  });
  const prompt = formatCompanyContextForContext(await loadCompanyContext(owner, '1'));
  expect(prompt.endsWith('### Rules never to break\n- Never localize to Japan')).toBe(true);
  const patches = await listPatches(owner, {});
  const rules = patches.find(({ targetField }) => targetField === 'constraints');
  expect(rules?.proposedValue).toBe('Never localize to Japan\nNo ads');
});

test('an answer without its form is asked for once more, then told in words', async () => {
  await write('We build tide tables for people who sail. '.repeat(4));
  models.rules.push(() => ({ text: '{"findings": "none"}' }));
  models.conversations.length = 0;
  await expect(extractProfileFromDocument({ ownerEmail: owner, appId: null })).rejects.toThrow(
    "The model's answer didn't have the form that was asked for. Try again.",
  );
  expect(models.conversations).toHaveLength(2);
});
