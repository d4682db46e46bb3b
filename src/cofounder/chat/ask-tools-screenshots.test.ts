import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { startGooglePlayStore } from '../../../demo/google-play-store.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { buildAskTools } from './tool-routing/ask-tools.ts';

await testDatabase();
const company = createCompany({ days: 2 });
const [made] = company.apps;
const {
  appleId = '',
  packageName = '',
  name = '',
} = { ...made, packageName: made?.packageName ?? '' };
const models = await startModelProviders();
const services = [await startAppStoreLookup(company), await startGooglePlayStore(company), models];
for (const { variables } of services) {
  for (const [variable, value] of Object.entries(variables)) vi.stubEnv(variable, value);
}
vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'a secret of this test');

beforeEach(() => {
  models.conversations.length = 0;
});

/** Of an owner who pays for the models of `provider`. */
async function call(tool: string, input: object, provider = 'anthropic') {
  const prefs = mapPreferences({
    llm_provider: provider,
    llm_api_key_encrypted: encryptApiKey(models.apiKey),
  });
  const context = { ownerEmail: company.ownerEmail, appId: appleId, country: 'us', prefs };
  const { execute } = buildAskTools(context, 'What of our screenshots?')[tool] ?? {};
  return execute?.({ platform: 'apple', ...input }, { toolCallId: '1', messages: [], context: {} });
}

test('pictures come from the store that was asked for, each once', async () => {
  expect(await call('get_app_screenshots', {})).toMatchObject({ title: name, screenshotCount: 6 });
  const play = { platform: 'google', appId: packageName };
  expect(await call('get_app_screenshots', play)).toMatchObject({ screenshotCount: 4 });
  expect(await call('get_app_screenshots', { appId: packageName })).toEqual({
    error: 'No screenshots found for that app.',
  });
  expect(await call('compare_competitor_screenshots', { ...play, limit: 2 })).toMatchObject({
    appId: packageName,
    apps: [{ title: name, screenshots: { length: 4 } }, {}, {}],
  });
});

test('a model that sees gets our pictures first, then those of the competitors', async () => {
  const critique = await call('critique_screenshots', { competitorLimit: 2, focus: 'the icon' });
  expect(critique).toMatchObject({
    appId: appleId,
    imagesAnalyzed: 9,
    competitorsCompared: 2,
    visionModel: 'claude-sonnet-5-5',
    hypotheses: [{ asset: 'icon' }],
  });
  const [asked] = models.conversations;
  // The made-up competitors' icons are no addresses of the web.
  expect(asked?.pictures).toHaveLength(9);
  expect(asked?.pictures?.[0]).toContain(`/icons/${appleId}/`);
  expect(asked?.pictures?.[1]).toContain(`/${appleId}/phone-1/`);
  expect(asked?.question).toContain('  [6] COMPETITOR 1 screenshot 1\n');
  expect(asked?.question).toContain('OUR creative (focus: the icon) that');

  await call('critique_screenshots', { competitorLimit: 0 }, 'openai');
  expect(models.conversations[1]).toMatchObject({ model: 'gpt-4.1', pictures: { length: 5 } });
});

test('an owner whose models see nothing reads why there is no critique', async () => {
  expect(await call('critique_screenshots', {}, 'deepseek')).toEqual({
    error: 'No vision model configured on this server (needs an Anthropic, Google, or OpenAI key).',
  });
});
