import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { invalidateLlmCatalogCache } from '../models/llm-catalog.ts';
import { normalizePolicyRules } from './policy-rules.ts';
import { mapPreferences } from './preference-fields.ts';
import {
  ensureCofounderPreferences,
  loadCofounderPreferences,
  sanitizePreferencesForApi,
} from './preferences.ts';

const { client, clear } = await testDatabase();
const owner = 'maya@lanternrow.example';

beforeEach(async () => {
  await clear();
  invalidateLlmCatalogCache();
});

test('a row that holds nothing but the owner reads as the defaults', async () => {
  const prefs = await ensureCofounderPreferences(owner);
  expect(prefs).toEqual({
    id: expect.any(String),
    ownerEmail: owner,
    enabled: true,
    timezone: 'UTC',
    scheduleCrons: ['0 8 * * *'],
    agentMode: 'read',
    personaPreset: 'default',
    personaPrompt: null,
    enabledIntegrations: [],
    autoApproveTypes: [],
    autopilotLevel: 1,
    specialistAgents: [],
    analysisDepth: 'standard',
    briefingLanguage: 'auto',
    personalityProfile: 'balanced',
    briefingLength: 'standard',
    briefingExcludeTopics: [],
    publicDiaryEnabled: false,
    publicDiarySlug: null,
    proactiveMode: 'mixed',
    minSignalSeverity: 'medium',
    alertsEnabled: true,
    alertsMinSeverity: 'high',
    alertsMaxPerDay: 3,
    alertsQuietStart: 22,
    alertsQuietEnd: 8,
    llmProvider: 'deepseek',
    llmApiKeyEncrypted: null,
    llmProfile: 'fast',
    researchModel: 'deepseek-v4-pro',
    synthesisModel: 'deepseek-v4-pro',
    portfolioScheduleCrons: ['0 8 * * 1'],
    portfolioEnabled: true,
    runwayFloorMonths: null,
    paybackCeilingMonths: null,
    policyRules: [],
  });
  // Without the column there is no schedule; a new row has one.
  const bare = mapPreferences({ id: prefs.id, owner_email: owner });
  expect(bare).toEqual({ ...prefs, scheduleCrons: [] });
});

test('stored settings survive, and a second first use changes none', async () => {
  const installs = [{ id: 'reviews', enabled: true, appIds: ['1'] }];
  await client.from('cofounder_preferences').insert({
    owner_email: owner,
    enabled: false,
    schedule_crons: ['0 7 * * *'],
    specialist_agents: installs,
    briefing_exclude_topics: ['revenue'],
    runway_floor_months: 4.5,
    alerts_quiet_start: null,
    llm_api_key_encrypted: 'sealed',
  });
  const prefs = await ensureCofounderPreferences(owner);
  expect(prefs).toMatchObject({
    enabled: false,
    scheduleCrons: ['0 7 * * *'],
    specialistAgents: [{ id: 'product_intelligence', appIds: ['1'] }],
    briefingExcludeTopics: ['revenue'],
    runwayFloorMonths: 4.5,
    alertsQuietStart: null,
  });
  const shown = sanitizePreferencesForApi(prefs, { timezone: null });
  expect(shown.hasLlmApiKey).toBe(true);
  expect(JSON.stringify(shown)).not.toContain('sealed');
});

test('first uses at the same moment make one row', async () => {
  const [one, other] = await Promise.all([1, 2].map(() => ensureCofounderPreferences(owner)));
  expect(one?.id).toBe(other?.id);
  expect(await loadCofounderPreferences('nobody@a.test')).toBeNull();
});

test.each([
  ['alerts_max_per_day', 'alertsMaxPerDay', { 15: 10, '-2': 0, 2.5: 3, '': 3 }],
  ['alerts_quiet_end', 'alertsQuietEnd', { 30: 23, 6: 6, '': null }],
  ['autopilot_level', 'autopilotLevel', { 0: 0, 4: 4, 7: 1, x: 1 }],
  ['briefing_language', 'briefingLanguage', { ja: 'ja', it: 'auto' }],
  ['llm_provider', 'llmProvider', { openai: 'openai', acme: 'deepseek' }],
  ['research_model', 'researchModel', { 'gemini-1.5-pro': 'gemini-2.5-pro' }],
] as const)('%s is read within its limits', (column, field, cases) => {
  for (const [stored, read] of Object.entries(cases)) {
    expect([stored, mapPreferences({ [column]: stored })[field]]).toEqual([stored, read]);
  }
});

test('a profile of the database’s catalog brings its models, unless the owner’s key pins them', async () => {
  await client.from('cofounder_llm_providers').insert({ id: 'anthropic' });
  const profile = { label: 'House', provider_id: 'anthropic', research_model_id: 'claude-a' };
  for (const [id, more] of Object.entries({ house: {}, own: { requires_byok: true } })) {
    await client.from('cofounder_llm_profiles').insert({
      id,
      ...profile,
      synthesis_model_id: 'claude-b',
      ...more,
    });
  }
  const modelOf = async (row: object) => {
    await client.from('cofounder_preferences').delete().eq('owner_email', owner);
    await client.from('cofounder_preferences').insert({ owner_email: owner, ...row });
    return (await loadCofounderPreferences(owner))?.researchModel;
  };
  const stored = 'deepseek-v4-pro';
  expect(await modelOf({ llm_profile: ' house ' })).toBe('claude-a');
  expect(await modelOf({ llm_profile: 'own' })).toBe(stored);
  expect(await modelOf({ llm_profile: 'gone' })).toBe(stored);
  expect(await modelOf({})).toBe(stored);
  expect(await modelOf({ llm_profile: 'house', llm_api_key_encrypted: 'sealed' })).toBe(stored);
});

test('policy rules are bounded and harmless when malformed', () => {
  const [rule] = normalizePolicyRules([
    7,
    {
      label: 'x'.repeat(300),
      effect: 'explode',
      keywords: [' Price ', '', ...Array(30).fill('word')],
      actionTypes: 'all',
      enabled: 0,
    },
  ]);
  expect(rule).toMatchObject({ effect: 'require_approval', actionTypes: [], enabled: true });
  expect(rule?.id).toMatch(/^[\da-f-]{36}$/);
  expect(rule?.label).toHaveLength(200);
  expect(rule?.keywords.slice(0, 2)).toEqual(['price', 'word']);
  expect(rule?.keywords).toHaveLength(20);
  expect(normalizePolicyRules(Array(60).fill({ id: 'a' }))).toHaveLength(50);
  expect(normalizePolicyRules({})).toEqual([]);
});
