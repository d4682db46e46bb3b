import { asSchema, tool } from 'ai';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { leanSchema } from '../../models/failover-model.ts';
import { mapPreferences } from '../../preferences/preference-fields.ts';
import type { AskToolContext } from '../ask/types.ts';
import { buildAskTools } from './ask-tools.ts';
import { type AskToolGroup, selectAskTools } from './select-tools.ts';

const toolsOf = (...names: string[]) =>
  Object.fromEntries(
    names.map((name) => [name, tool({ description: name, inputSchema: z.object({}) })]),
  );

const GROUPS: AskToolGroup[] = [
  { id: 'core', tools: toolsOf('a', 'b', 'shared') },
  { id: 'meta', integration: 'meta_ads', topic: /\bmeta\b/, tools: toolsOf('m1', 'm2') },
  { id: 'notes', tools: toolsOf('shared', 'c', 'd') },
  { id: 'rivals', trimmable: /rival/i, tools: toolsOf('r1', 'r2') },
  { id: 'growth', trimmable: /growth/i, tools: toolsOf('g1', 'g2') },
];

const select = (options: Partial<Parameters<typeof selectAskTools>[1]>) => {
  const { tools, ...rest } = selectAskTools(GROUPS, { enabledIntegrations: [], ...options });
  return { names: Object.keys(tools).join(' '), ...rest };
};

test('topics and integrations decide which groups a message gets', () => {
  const enabledIntegrations = ['meta_ads'];
  const all = 'a b shared m1 m2 c d r1 r2 g1 g2';
  const rest = 'a b shared c d r1 r2 g1 g2';
  expect(select({ question: 'our meta campaigns' })).toMatchObject({ names: rest, unrouted: [] });
  expect(select({ enabledIntegrations, question: 'our meta campaigns' }).names).toBe(all);
  expect(select({ enabledIntegrations, routingText: null }).names).toBe(all);
  expect(select({ enabledIntegrations, question: 'update the metadata' })).toMatchObject({
    names: rest,
    unrouted: ['meta'],
  });
});

test.each([
  ['', 9, 'a b shared c d r1 r2 g1 g2', []],
  ['', 8, 'a b shared c d r1 r2', ['growth']],
  ['Growth ideas', 8, 'a b shared c d g1 g2', ['rivals']],
  ['Growth of rivals', 8, 'a b shared c d r1 r2', ['growth']],
  ['Growth ideas', 3, 'a b shared', ['rivals', 'growth', 'truncated:2']],
])('"%s" with room for %i', (question, limit, names, trimmed) => {
  expect(select({ question, routingText: null, limit })).toEqual({ names, trimmed, unrouted: [] });
});

const WRITES = ['write_document', 'delete_document', 'restore_document'];
const WEB = ['web_search', 'read_url'];

test.each<[string, object, string[]]>([
  ['How did my apps do?', {}, []],
  ['What does https://a.test say?', {}, WEB],
  ['Was steht in der Presse über uns?', {}, WEB],
  ['Wie laufen meine Apps?', {}, []],
  ['Что о нас пишут?', {}, WEB],
  ['Hello', { agent_mode: 'write' }, WRITES],
])('"%s" with %j', (question, row, expected) => {
  const prefs = mapPreferences({ ...row });
  const ctx: AskToolContext = { ownerEmail: 'a@b.c', appId: '1', country: 'us', prefs };
  const names = Object.keys(buildAskTools(ctx, question));
  expect(names).toEqual(expect.arrayContaining(['list_apps', 'propose_action', ...expected]));
  expect(names.filter((name) => [...WRITES, ...WEB].includes(name)).sort()).toEqual(
    expected.toSorted(),
  );
});

const INTEGRATIONS = [
  ...['apple_search_ads', 'meta_ads', 'tiktok_ads'],
  ...['revenuecat', 'superwall', 'linear'],
];

test.each([
  'how much did we make yesterday?',
  'am I making a profit?',
  'what is our best selling product',
  'what is my reveneu',
  'did our marketing pay off',
  'what do installs cost me',
  'how many people use the app right now',
  'Was kam letzten Monat rein?',
  'Bu ay kaç para geldi?',
])('for "%s" every connected source has its overview at hand', (question) => {
  const prefs = mapPreferences({ enabled_integrations: INTEGRATIONS });
  const ctx = { ownerEmail: 'a@b.c', appId: '1', country: 'us', hasAnalytics: true, prefs };
  expect(Object.keys(buildAskTools(ctx, question))).toEqual(
    expect.arrayContaining([
      ...['revenuecat_overview', 'revenuecat_chart', 'revenuecat_transactions'],
      ...['apple_ads_campaigns', 'apple_ads_profitability', 'meta_ads_performance'],
      ...['tiktok_ads_performance', 'superwall_overview', 'analytics_summary'],
    ]),
  );
});

const everything =
  'our ads on Android, revenue, competitors, screenshots, bugs in Linear and the web';

test('a change can be queued however much a question is about', () => {
  const prefs = mapPreferences({ agent_mode: 'write', enabled_integrations: INTEGRATIONS });
  const sources = { isOnGooglePlay: true, hasAnalytics: true, hasAiVisibility: true };
  const ctx = { ownerEmail: 'a@b.c', appId: '1', country: 'us', prefs, ...sources };
  expect(buildAskTools(ctx, `${everything}, and AI visibility`)).toHaveProperty('propose_action');
});

test.each<[string, string[]]>([
  ['How did ad spend do against revenue?', ['meta_ads_set_budget', 'revenuecat_chart']],
  [`Tell me about ${everything}`, ['linear_get_issue', 'compare_competitor_screenshots']],
  ['Did ads earn more than the German translation?', ['generate_localization']],
  ['Do our ads and our prices fit the strategy that I wrote down?', ['search_documents']],
  ['Wie viel Umsatz bringen unsere Anzeigen?', ['meta_ads_set_budget', 'revenuecat_chart']],
  ['¿Qué anuncios tiene la competencia?', ['meta_ad_library_search']],
  ['Combien avons-nous gagné, et que dit la presse ?', ['revenuecat_chart', 'web_search']],
  ['Pause as campanhas e traduza a descrição', ['meta_ads_set_budget', 'generate_localization']],
  ['広告の費用と売上を比べて', ['meta_ads_set_budget', 'revenuecat_chart']],
])('what is offered for "%s" stays below 48 kB', async (question, needed) => {
  const prefs = mapPreferences({ agent_mode: 'write', enabled_integrations: INTEGRATIONS });
  const ctx = { ownerEmail: 'a@b.c', appId: '1', country: 'us', isOnGooglePlay: true, prefs };
  const tools = Object.entries(buildAskTools(ctx, question));
  const sent = await Promise.all(
    tools.map(async ([name, { description, inputSchema }]) => ({
      name,
      description,
      input_schema: leanSchema(await asSchema(inputSchema).jsonSchema),
    })),
  );
  expect(sent.map(({ name }) => name)).toEqual(
    expect.arrayContaining(['propose_action', 'propose_context_patch', ...needed]),
  );
  expect(JSON.stringify(sent).length).toBeLessThan(48_000);
});
