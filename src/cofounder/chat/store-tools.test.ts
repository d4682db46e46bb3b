import { asSchema, type ToolSet } from 'ai';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { setOrvantaApiTransport } from '#server/web-api.ts';
import { startAppStoreConnect } from '../../../demo/app-store-connect.ts';
import { createCompany, reviewsOf } from '../../../demo/company.ts';
import { startGooglePlay } from '../../../demo/google-play.ts';
import { startRevenueCat } from '../../../demo/revenuecat.ts';
import { startSuperwall } from '../../../demo/superwall.ts';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { buildAskToolGroups } from './tool-routing/tool-groups.ts';

const { db, client, clear } = await testDatabase();
const company = createCompany({ days: 60 });
const [made] = company.apps;
const [appleId, packageName] = [made?.appleId ?? '', made?.packageName ?? ''];
const ownerEmail = company.ownerEmail;
const userId = '00000000-0000-4000-8000-000000000001';
/** Apps of Google Play have digits of their own too. */
const playId = '4711';

const store = await startAppStoreConnect(company);
const play = await startGooglePlay(company);
const revenueCat = await startRevenueCat(company, 5);
const superwall = await startSuperwall(company);
const services = [store, play, revenueCat, superwall];
for (const { variables } of services) {
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
}
const serviceAccount = JSON.parse(play.serviceAccountJson);
const accounts: Record<string, object[]> = {
  app_store_connect: [store.credentials],
  google_play: [
    { clientEmail: serviceAccount.client_email, privateKey: serviceAccount.private_key },
  ],
  revenuecat: revenueCat.projects.map(({ id, secretKey, app }) => ({
    projectId: id,
    projectName: app.name,
    secretKey,
  })),
  superwall: [{ secretKey: superwall.apiKey }],
};
setStoreAccountSource({
  storeAccounts: async ({ provider }) =>
    (accounts[provider] ?? []).map((account) => ({
      syncs: [],
      savedAt: null,
      ...account,
    })) as never,
  storeConnections: async () =>
    Object.keys(accounts).map((provider) => ({ provider, savedAt: null })) as never,
});

afterAll(async () => {
  vi.unstubAllEnvs();
  setStoreAccountSource(null);
  await Promise.all(services.map((service) => service.close()));
});

beforeEach(async () => {
  await clear();
  for (const service of services) service.recover();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const product = { user_id: userId, product_group_id: 'tides', app_name: made?.name };
  await client.from('user_apps').insert([
    { ...product, app_id: Number(appleId), store_app_id: appleId, platform: 'ios' },
    { ...product, app_id: Number(playId), store_app_id: packageName, platform: 'android' },
  ]);
});

const prefs = mapPreferences({ agent_mode: 'write' });

/** As a model calls it from a conversation about the app's Android build. */
async function call(name: string, given: object = {}) {
  const context = { ownerEmail, appId: playId, country: 'us', prefs };
  const tools: ToolSet = Object.assign(
    {},
    ...buildAskToolGroups(context).map(({ tools }) => tools),
  );
  const input = await asSchema(tools[name]?.inputSchema).validate?.(given);
  if (!input?.success) throw new Error(`${name} refuses ${JSON.stringify(given)}`);
  return tools[name]?.execute?.(input.value, { toolCallId: '1', messages: [], context: undefined });
}

test('whichever build is open, each store tells its own figures', async () => {
  const day = (age: number) => ({ metric_date: isoDaysAgo(age) });
  await client
    .from('asc_daily_metrics')
    .insert({ ...day(1), user_id: userId, app_apple_id: appleId, downloads: 40 });
  const ofPackage = { owner_email: ownerEmail, package_name: packageName };
  await client
    .from('google_play_daily_metrics')
    .insert([{ ...ofPackage, ...day(3), installs: 7, daily_device_uninstalls: 2 }]);
  await client.from('google_play_store_performance_daily').insert([
    { ...ofPackage, ...day(3), store_listing_visitors: 30, store_listing_acquisitions: 6 },
    // Its installs come later.
    { ...ofPackage, ...day(2), store_listing_visitors: 20, store_listing_acquisitions: 4 },
  ]);
  expect(await call('get_daily_downloads')).toMatchObject({
    appId: appleId,
    totals: { downloads: { value: 40, to: isoDaysAgo(1) } },
    alsoOnGooglePlay: expect.stringContaining(packageName),
  });
  const figures = {
    packageName,
    installs: { value: 7, to: isoDaysAgo(3) },
    listingVisitors: { value: 50, to: isoDaysAgo(2) },
    revenueUsd: null,
    listingConversionPct: 20,
  };
  expect(await call('google_play_app_analytics')).toMatchObject(figures);
  expect(await call('google_play_analytics_overview')).toMatchObject({ apps: [figures] });

  await client.from('user_apps').delete().eq('platform', 'ios');
  expect(await call('get_daily_downloads')).toEqual({
    error: expect.stringMatching(/only on Google Play/),
  });
});

test('reviews name their store, and one that can’t be read is no store without reviews', async () => {
  const newest = (platform: 'apple' | 'google') =>
    made && reviewsOf(company, made, platform).toSorted((a, b) => (a.day < b.day ? 1 : -1))[0];
  const found = await call('get_recent_reviews', { limit: 20 });
  expect(found).not.toHaveProperty('note');
  const { reviews } = found as { reviews: { store: string; createdAt: string }[] };
  const day = (wanted: string) =>
    reviews.find(({ store }) => store === wanted)?.createdAt.slice(0, 10);
  expect([day('App Store'), day('Google Play')]).toEqual([
    newest('apple')?.day,
    newest('google')?.day,
  ]);

  play.fail({ status: 403, times: 3 });
  expect(await call('get_unanswered_reviews', { ratingMax: 5 })).toMatchObject({
    count: 45,
    reviews: { length: 5 },
    note: expect.stringMatching(/^The newest reviews on Google Play could not be read/),
  });
  expect(await call('get_review_summary')).toMatchObject({
    stores: [
      { store: 'App Store', total: made && reviewsOf(company, made, 'apple').length },
      { store: 'Google Play', total: 0, avgRating: null },
    ],
  });
});

test('drafted texts go to the store of the build that is open, and stay drafts until it shows them', async () => {
  const stored = async () =>
    (await client.from('app_localizations').select().eq('locale', 'ja').single()).data;
  const draft = (changes: object) =>
    client
      .from('app_localizations')
      .update({ status: 'draft', ...changes })
      .eq('locale', 'ja');
  expect(await call('pull_localizations')).toMatchObject({ ok: true });
  expect(await stored()).toMatchObject({ status: 'published', title: made?.name, keywords: null });

  const subtitle = 'Knows every tide of the coast, and tells you before it turns';
  await draft({ subtitle, keywords: 'no field of this store' });
  expect(await call('publish_localization', { locale: 'ja' })).toMatchObject({
    result: { detail: expect.stringMatching(/^It shows on Google Play once/) },
  });
  await draft({ keywords: null });
  await call('pull_localizations');
  expect(await stored()).toMatchObject({ status: 'published', subtitle });
  const again = call('publish_localization', { locale: 'ja' });
  await expect(again).rejects.toThrow('There is no draft for "ja".');

  await draft({ subtitle: 'Mine' });
  await call('pull_localizations');
  expect(await stored()).toMatchObject({ subtitle: 'Mine' });
  await call('pull_localizations', { locales: ['ja'] });
  expect(await stored()).toMatchObject({ status: 'published', subtitle });
});

test('every RevenueCat project answers for itself', async () => {
  const [first, second] = revenueCat.projects;
  await client.from('revenuecat_overview_snapshots').insert({
    owner_email: ownerEmail,
    project_id: first?.id,
    metric_id: 'mrr',
    value: 12.5,
  });
  const projects = [
    { project: first?.app.name, source: 'synced', metrics: [{ id: 'mrr', value: 12.5 }] },
    { project: second?.app.name, source: 'live' },
  ];
  expect(await call('revenuecat_overview')).toMatchObject({ projects: [...projects, {}] });
  revenueCat.fail({ on: second?.id, status: 403, times: 9 });
  expect(await call('revenuecat_overview')).toMatchObject({
    projects: [projects[0], { error: expect.any(String) }, { source: 'live' }],
  });
});

test('Superwall answers for the applications of the product alone', async () => {
  const overview = await call('superwall_overview');
  expect(overview).toMatchObject({ datePreset: 'last_30_days', environment: 'PRODUCTION' });
  expect(await call('superwall_campaigns', { application_id: '999' })).toEqual({
    error: expect.stringContaining("999 doesn't belong to this product"),
  });
});

test('the owner’s accounts are told as they are, and a locked keychain isn’t "not connected"', async () => {
  const { storeAccounts, storeConnections } = {
    storeAccounts: async () => Promise.reject(new Error('The keychain is locked.')),
    storeConnections: async () => [],
  };
  expect(await call('list_integrations')).toMatchObject({
    dataConnections: {
      appStoreConnect: { connected: true },
      revenueCat: { connected: true, projects: company.apps.map(({ name }) => name) },
      appleSearchAds: { connected: false },
    },
  });
  setStoreAccountSource({ storeAccounts, storeConnections });
  expect(await call('list_integrations')).toMatchObject({
    dataConnections: { appStoreConnect: { unknown: 'The keychain is locked.' } },
  });
});

test('a cause that the owner gives settles the alerts of one event', async () => {
  const signal = (fingerprint: string, metric_path: string | null, kind = 'anomaly') => ({
    owner_email: ownerEmail,
    app_id: appleId,
    kind,
    severity: 'high' as const,
    fingerprint,
    metric_path,
    summary: fingerprint,
  });
  await client
    .from('cofounder_signals')
    .insert([
      signal('a', 'asc.downloads'),
      signal('b', 'asc.downloads'),
      signal('c', 'asc.revenue'),
    ]);
  await client.from('cofounder_signals').insert(signal('d', 'asc.churn', 'churn_spike'));
  const { data } = await client
    .from('cofounder_signals')
    .select('id')
    .eq('fingerprint', 'a')
    .single();
  const explanation = 'A newsletter named us. '.repeat(30);
  const today = isoDaysAgo(0);
  expect(await call('explain_signal', { explanation, signalId: data.id })).toMatchObject({
    resolvedSignalIds: [expect.any(String), expect.any(String)],
    resolvedSummary: 'a',
    rememberedAs: `explained_anomaly_asc_downloads_${today.replaceAll('-', '_')}`,
  });
  const { data: settled } = await client
    .from('cofounder_signals')
    .select('fingerprint, resolution_note')
    .eq('status', 'resolved')
    .order('fingerprint');
  expect(settled.map(({ fingerprint }) => fingerprint)).toEqual(['a', 'b']);
  expect(settled[0]?.resolution_note).toHaveLength(500);
  expect(await call('list_open_signals')).toMatchObject({ signals: [{}, {}] });
  // Without an id the figure is meant that the owner speaks of.
  const left = { explanation: 'The subscribers left because of the new price.' };
  expect(await call('explain_signal', left)).toMatchObject({ resolvedSummary: 'd' });

  await call('remember_fact', { key: 'Our Price!', value: 'Yearly only' });
  expect(await call('remember_fact', { key: 'our_price', value: 'Monthly too' })).toEqual({
    saved: true,
    key: 'our_price',
  });
  const facts = await client.from('cofounder_memory_facts').select('value').eq('key', 'our_price');
  expect(facts.data).toEqual([{ value: 'Monthly too' }]);
});

test('a keyword is tracked once, and a service that doesn’t answer has no empty lists', async () => {
  const keyword = { keyword: 'tide charts', country: 'us' };
  expect(await call('track_keyword', { keyword: ' Tide Charts ' })).toMatchObject(keyword);
  expect(await call('track_keyword', keyword)).toMatchObject({ alreadyTracked: true });
  expect(await call('list_tracked_keywords')).toMatchObject({ count: 1, keywords: [keyword] });
  expect(await call('list_tracked_keywords', { appId: 'all' })).toMatchObject({
    totalApps: 2,
    totalKeywords: 1,
    apps: [{ appId: playId, count: 1 }, { count: 0 }],
  });
  for (const name of ['my_apps_keywords_list', 'keyword_gap', 'keyword_ranks_matrix']) {
    expect(await call(name, keyword)).toEqual({ error: expect.stringMatching(/just now/) });
  }
  expect(await call('untrack_keyword', { keyword: 'TIDE CHARTS' })).toEqual({
    ok: true,
    removed: 1,
  });
});

test('a competitor is named by its id', async () => {
  expect(await call('add_competitor', { competitorAppId: 'Harbour Glass' })).toMatchObject({
    ok: false,
  });
  const { data } = await client.from('user_app_competitors').select();
  expect(data).toEqual([]);
});

test('what a hosted service counts is unknown without its answer', async () => {
  setOrvantaApiTransport({ baseUrl: 'http://hosted.test', headers: () => null });
  onTestFinished(() => setOrvantaApiTransport(null));
  const others = { competitorIds: ['555000111'] };
  for (const name of ['keyword_demand_trend', 'keyword_gap', 'keyword_clusters']) {
    const answer = call(name, { ...others, keyword: 'tides', days: 30, limit: 5 });
    await expect(answer).rejects.toThrow("can't be read just now");
  }
});
