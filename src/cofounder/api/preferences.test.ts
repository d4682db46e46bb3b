import { Hono } from 'hono';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the platform keys when it loads.
vi.hoisted(() => {
  process.env.DEEPSEEK_API_KEY = 'platform';
  process.env.OPENAI_API_KEY = 'platform';
  process.env.COFOUNDER_CREDENTIALS_SECRET = 'secret';
});

import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { errorHandler } from '#server/api/errors.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { decryptApiKey } from '#server/secret-vault.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { registerCofounderRoutes } from './routes.ts';

const models = await startModelProviders();
for (const [name, value] of Object.entries(models.variables)) process.env[name] = value;
afterAll(models.close);

const { db, client, clear } = await testDatabase();
beforeEach(clear);

const app = new Hono<ServerEnv>();
app.use(jsonBody(10_000));
registerCofounderRoutes(app, async (c, next) => {
  c.set('orvantaWebUser', { id: 'user', email: 'ida@example.com' });
  await next();
});
app.onError(errorHandler);

async function call(method: string, path: string, body?: object) {
  const headers = { 'Content-Type': 'application/json' };
  const init = { method, headers, ...(body && { body: JSON.stringify(body) }) };
  const reply = await app.request(`/cofounder${path}`, init);
  const { data, error } = await reply.json();
  return { status: reply.status, data, error };
}

const save = async (body: object) => (await call('PUT', '/preferences', body)).data;
const saveModels = (body: object) => call('PUT', '/llm/settings', body);

async function storedKey(): Promise<string | null> {
  const { data } = await client.from('cofounder_preferences').select('llm_api_key_encrypted');
  return decryptApiKey(data?.[0]?.llm_api_key_encrypted);
}

test('an owner without a row has no preferences, and the first change makes one', async () => {
  expect(await call('GET', '/preferences')).toMatchObject({ status: 200, data: null });
  expect(await save({ briefingLength: 'detailed' })).toMatchObject({
    ownerEmail: 'ida@example.com',
    briefingLength: 'detailed',
    autopilotLevel: 1,
    hasLlmApiKey: false,
  });
  expect((await call('GET', '/preferences')).data).toMatchObject({ briefingLength: 'detailed' });
});

test('what the settings show can all be saved', async () => {
  const shown = await save({ timezone: 'Europe/Berlin' });
  const others: Partial<CofounderPreferences> = {
    enabled: false,
    timezone: 'Asia/Tokyo',
    scheduleCrons: ['0 7 * * *'],
    agentMode: 'write',
    personaPreset: 'cfo',
    personaPrompt: 'Be brief.',
    enabledIntegrations: ['slack'],
    autoApproveTypes: ['slack_summary'],
    autopilotLevel: 3,
    specialistAgents: [{ id: 'ads', enabled: true, installedAt: null, profileImageUrl: null }],
    analysisDepth: 'deep',
    briefingLanguage: 'tr',
    personalityProfile: 'yc_partner',
    briefingLength: 'short',
    briefingExcludeTopics: ['revenue'],
    publicDiaryEnabled: true,
    proactiveMode: 'off',
    minSignalSeverity: 'high',
    alertsEnabled: false,
    alertsMinSeverity: 'critical',
    alertsMaxPerDay: 0,
    alertsQuietStart: 0,
    alertsQuietEnd: 6,
    portfolioScheduleCrons: ['0 9 * * 2'],
    portfolioEnabled: false,
    runwayFloorMonths: 4.5,
    paybackCeilingMonths: 12,
    llmProvider: 'openai',
    researchModel: 'gpt-5-mini',
    synthesisModel: 'gpt-5',
  };
  expect(await save(others)).toEqual({
    ...shown,
    ...others,
    publicDiarySlug: expect.any(String),
  });
});

test.each<[object, object, object]>([
  [{ autopilotLevel: 2 }, { autopilotLevel: '3' }, { autopilotLevel: 3 }],
  [{ autopilotLevel: 2 }, { autopilotLevel: 5 }, { autopilotLevel: 2 }],
  [{ autopilotLevel: 2 }, { autopilotLevel: null }, { autopilotLevel: 2 }],
  [
    { briefingLength: 'short' },
    { briefingLength: 'long', enabled: 0 },
    { briefingLength: 'short', enabled: false },
  ],
  [{ personaPrompt: 'Be brief.' }, { personaPrompt: null }, { personaPrompt: null }],
  [
    { autoApproveTypes: ['a'], scheduleCrons: ['0 8 * * *'] },
    { autoApproveTypes: [], scheduleCrons: [] },
    { autoApproveTypes: [], scheduleCrons: [] },
  ],
  [
    { alertsQuietStart: 22, alertsQuietEnd: 7 },
    { alertsQuietStart: 1 },
    { alertsQuietStart: 22, alertsQuietEnd: 7 },
  ],
  [
    { alertsQuietStart: 22, alertsQuietEnd: 7 },
    { alertsQuietStart: 24, alertsQuietEnd: 7 },
    { alertsQuietStart: 22 },
  ],
  [
    { alertsQuietStart: 22, alertsQuietEnd: 7 },
    { alertsQuietStart: null, alertsQuietEnd: 7 },
    { alertsQuietStart: null, alertsQuietEnd: null },
  ],
  [{ runwayFloorMonths: 6 }, { runwayFloorMonths: '' }, { runwayFloorMonths: null }],
])('after %j the change %j gives %j', async (before, change, after) => {
  await save(before);
  expect(await save(change)).toMatchObject(after);
});

test('the public diary keeps its address', async () => {
  const { publicDiarySlug } = await save({ publicDiaryEnabled: true });
  expect(publicDiarySlug).toMatch(/^[\w-]{12}$/);
  await save({ publicDiaryEnabled: false });
  expect(await save({ publicDiaryEnabled: true })).toMatchObject({ publicDiarySlug });
});

test('a database without the later columns saves the rest', async () => {
  await db.exec('alter table cofounder_preferences rename alerts_enabled to not_yet');
  const change = { alertsEnabled: false, specialistAgents: [], timezone: 'Europe/Berlin' };
  const answer = await save(change);
  await db.exec('alter table cofounder_preferences rename not_yet to alerts_enabled');
  expect(answer).toMatchObject({ timezone: 'Europe/Berlin', alertsEnabled: true });
});

test('an own key is kept sealed, shown to nobody, and stays with its provider', async () => {
  const chosen = { llmProvider: 'openai', researchModel: 'gpt-5-mini', synthesisModel: 'gpt-5' };
  expect((await saveModels(chosen)).data).toMatchObject(chosen);
  expect(await saveModels({ apiKey: 'sk-wrong' })).toMatchObject({
    status: 400,
    error: { code: 'KEY_REFUSED', message: 'OpenAI refuses this key.' },
  });
  const answer = await saveModels({ apiKey: ` ${models.apiKey} ` });
  expect(answer.data).toMatchObject({ ...chosen, hasLlmApiKey: true });
  expect(JSON.stringify(answer)).not.toMatch(new RegExp(`${models.apiKey}|ncrypted`));
  expect(await storedKey()).toBe(models.apiKey);

  await save({ timezone: 'UTC', llmProvider: 'openai' });
  expect(await storedKey()).toBe(models.apiKey);
  await save({ llmProvider: 'deepseek' });
  expect(await storedKey()).toBeNull();

  await saveModels({ apiKey: models.apiKey });
  expect((await saveModels({ clearApiKey: true })).data).toMatchObject({ hasLlmApiKey: false });
});

test('a good key gives hope to the briefings that failed by the old one', async () => {
  const failure = { provider: 'openai', isOwnKeyRefused: true };
  await client
    .from('cofounder_runs')
    .insert({ owner_email: 'ida@example.com', status: 'failed', metrics: { failure } });
  const marks = async () => (await client.from('cofounder_runs').select('metrics').single()).data;
  await saveModels({ apiKey: 'sk-wrong' });
  expect(await marks()).toEqual({ metrics: { failure } });
  await saveModels({ apiKey: models.apiKey });
  expect(await marks()).toEqual({ metrics: { failure: { provider: 'openai' } } });
});

test('models that nobody offers are refused, and a key without a secret to seal it', async () => {
  expect(await saveModels({ llmProvider: 'acme' })).toMatchObject({
    status: 400,
    error: { code: 'INVALID_PROVIDER' },
  });
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', '');
  expect(await saveModels({ apiKey: 'sk-mine' })).toMatchObject({
    status: 503,
    error: { code: 'NOT_CONFIGURED' },
  });
  vi.unstubAllEnvs();
  expect((await call('GET', '/preferences')).data).toBeNull();
  const { data } = await call('GET', '/llm/models');
  expect(data).toMatchObject({ platformAvailable: { deepseek: true, google: false } });
});
