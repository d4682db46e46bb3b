import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { AI_VISIBILITY_MODEL_SLUGS } from '#common/ai-visibility.ts';
import {
  getAnswer,
  getIntentDetail,
  getOpportunities,
} from '#integrations/growth/ai-visibility/answers.ts';
import { getAppSettings } from '#integrations/growth/ai-visibility/data-model.ts';
import {
  getAiVisibilityRunDetail,
  getOverview,
  listAiVisibilityRuns,
  listCompetitorBenchmark,
  listIntentsWithMetrics,
  listVisibilityTrend,
} from '#integrations/growth/ai-visibility/reports.ts';
import { getStatus, shipFix } from '#integrations/growth/ai-visibility/tracked.ts';
import { cache } from '#server/cache.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../demo/company.ts';
import { type DataForSeoService, startDataForSeo } from '../../../demo/dataforseo.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { generateFixes, measureShippedFixes } from './fixes.ts';
import { runScan } from './scan.ts';
import { resumeScans, startDueScans, startScan } from './scan-task.ts';

const { db, client, clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const [{ appleId = '' } = {}] = company.apps;
const userId = '00000000-0000-4000-8000-000000000001';
const app = { ownerEmail: company.ownerEmail, appId: appleId, country: 'us' };

let store: AppStoreLookupService;
let assistants: DataForSeoService;
let models: Awaited<ReturnType<typeof startModelProviders>>;

beforeAll(async () => {
  [store, assistants, models] = await Promise.all([
    startAppStoreLookup(company),
    startDataForSeo(company),
    startModelProviders(),
  ]);
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'visibility-')));
  const variables = { ...store.variables, ...assistants.variables, ...models.variables };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'a secret of this test');
  setStoreAccountSource({
    storeAccounts: async () => [{ login: assistants.login, password: assistants.password }],
    storeConnections: async () => [],
  } as unknown as Parameters<typeof setStoreAccountSource>[0]);
  setCofounderJobRunner({
    kind: 'local',
    supports: () => true,
    trigger: async (_, payload) => {
      started.push(payload);
      return { id: 'job' };
    },
  });
});

const started: Record<string, unknown>[] = [];
const { signal } = new AbortController();

beforeEach(async () => {
  started.length = 0;
  cache.clear();
  assistants.recover();
  assistants.tasks.length = 0;
  await clear();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, app.ownerEmail]);
  await client.from('user_apps').insert({
    user_id: userId,
    app_id: Number(appleId),
    store_app_id: appleId,
    app_name: 'Tidewatch: Tide Tables',
    platform: 'ios',
  });
  await client.from('cofounder_preferences').insert({
    owner_email: app.ownerEmail,
    llm_provider: 'anthropic',
    llm_api_key_encrypted: encryptApiKey(models.apiKey),
  });
  await client.from('ai_visibility_app_settings').insert({
    owner_email: app.ownerEmail,
    app_id: app.appId,
    language: 'en',
    scan_cadence_days: 7,
  });
});
afterAll(async () => {
  setStoreAccountSource(null);
  setCofounderJobRunner(null);
  await Promise.all([store.close(), assistants.close(), models.close()]);
});

async function scanned(trigger: Parameters<typeof startScan>[1]): Promise<string> {
  const { runId } = await startScan(app, trigger);
  const job = started.at(-1);
  if (job) await runScan(job, 'job', signal).catch(() => undefined);
  return runId;
}

/** A small set-up: scans of the whole one take their time. */
async function trackOneIntent(prompts = 2): Promise<string> {
  const owned = { owner_email: app.ownerEmail, app_id: app.appId, country: app.country };
  await client
    .from('ai_visibility_app_settings')
    .update({ last_bootstrap_at: '2026-01-01T00:00:00Z' })
    .match(owned);
  const { data: intent } = await client
    .from('ai_visibility_intents')
    .insert({ ...owned, label: 'Know the tide' })
    .select('id')
    .single();
  const texts = Array.from(
    { length: prompts },
    (_, place) => `Which tide chart is best? (${place})`,
  );
  await client
    .from('ai_visibility_prompts')
    .insert(texts.map((text) => ({ ...owned, text, intent_id: intent.id })));
  // The store answers only so many searches a minute.
  await client
    .from('ai_visibility_app_resolutions')
    .insert(COMPETITORS.map((name) => ({ app_name: name, country: app.country })));
  return intent.id;
}

const COMPETITORS = ['harbor tides', 'gust & gale', 'swell almanac', 'moonwater'];

test('the first scan writes the prompts, asks all four assistants and scores their answers', async () => {
  const runId = await scanned('bootstrap');
  const [run] = await listAiVisibilityRuns(app);
  expect(run).toMatchObject({ id: runId, status: 'completed', promptsTotal: 96, answersOk: 96 });
  expect(await getAppSettings(app)).toMatchObject({ lastScanAt: run?.completedAt });

  const overview = await getOverview(app, 'chatgpt');
  expect(overview).toMatchObject({ intentsTotal: 6, trend: { visibilityScorePrev: null } });
  expect(overview.visibilityScore.score).toBeGreaterThan(0);
  const [point] = await listVisibilityTrend(app, 'chatgpt');
  expect(point).toMatchObject({
    promptsTotal: 24,
    visibilityScore: overview.visibilityScore.score,
  });
  const benchmark = await listCompetitorBenchmark(app, 'chatgpt');
  expect(benchmark.find(({ isOwnerApp }) => isOwnerApp)).toMatchObject({ trackId: appleId });
  expect(benchmark).toContainEqual(
    expect.objectContaining({ name: 'Harbor Tides', trackId: '1450100000' }),
  );

  const intents = await listIntentsWithMetrics(app, 'perplexity');
  const detail = await getIntentDetail(app, intents[0]?.intentId ?? '', 'perplexity');
  const answerId = detail?.prompts[0]?.latestAnswers[0]?.answerId ?? '';
  const answer = await getAnswer(app, answerId);
  expect(answer?.answer).toMatchObject({ modelId: 'sonar', status: 'ok' });
  expect(answer?.mentions[0]).toMatchObject({ position: 1, citationIndex: 0 });
  expect(await getAnswer({ ...app, ownerEmail: 'max@example.com' }, answerId)).toBeNull();
  const { answers = [] } = (await getAiVisibilityRunDetail(app, runId)) ?? {};
  expect(answers).toHaveLength(96);
  // What a model has only thought of isn't its answer.
  expect(answers.filter(({ excerpt }) => !/^(These apps|I can’t)/.test(excerpt))).toEqual([]);
  expect(await getAiVisibilityRunDetail({ ...app, country: 'de' }, runId)).toBeNull();

  const { summary, sources } = await getOpportunities(app, 'tidewatch.example');
  expect(summary.missing + summary.weak + summary.winning).toBe(6);
  expect(sources).toMatchObject({ answersTotal: 96, answersWithCitations: 24 });
});

test('a fix that was done is measured again by the first scan after its week', async () => {
  const intentId = await trackOneIntent();
  await scanned('schedule');
  const [fix, other] = (await generateFixes(app, intentId)) ?? [];
  const shipped = await shipFix(app, fix?.id ?? '', 'https://tidewatch.example/best');
  expect(shipped).toMatchObject({ status: 'shipped', targetUrl: 'https://tidewatch.example/best' });
  expect(await shipFix(app, fix?.id ?? '', null)).toBeNull();
  await measureShippedFixes(app);
  const statusOf = async (id = '') =>
    (await client.from('ai_visibility_fixes').select('status').eq('id', id).single()).data.status;
  expect(await statusOf(fix?.id)).toBe('shipped');
  await client
    .from('ai_visibility_fixes')
    .update({ shipped_at: '2026-01-01T00:00:00Z', baseline: { visibilityPct: -50 } })
    .eq('id', fix?.id ?? '');
  await measureShippedFixes(app);
  expect([await statusOf(fix?.id), await statusOf(other?.id)]).toEqual(['verified', 'open']);
});

test('an assistant that answers nothing counts as down, and the next scan by hand leaves it out', async () => {
  assistants.failTasks({ on: 'gemini', code: 50_000, message: 'Internal Error.', times: 500 });
  await trackOneIntent();
  await scanned('schedule');
  expect((await getStatus(app)).modelHealth).toMatchObject({
    chatgpt: { status: 'ok' },
    gemini: { status: 'down' },
  });
  expect((await listAiVisibilityRuns(app))[0]).toMatchObject({
    status: 'partial',
    failuresByModel: { gemini: 2 },
  });
  await scanned('manual');
  expect((await listAiVisibilityRuns(app))[0]?.models).toEqual(['chatgpt', 'claude', 'perplexity']);
});

test('a refusal of one assistant ends the scan of no other', async () => {
  await trackOneIntent(4);
  assistants.fail({ on: 'gemini', status: 403, times: 500 });
  await scanned('schedule');
  expect((await listAiVisibilityRuns(app))[0]).toMatchObject({
    status: 'partial',
    answersOk: 12,
    failuresByModel: { gemini: 4 },
  });
});

test('a scan in which nobody answers fails with the reason, and leaves the day of the last one', async () => {
  assistants.failTasks({ on: 'llm', code: 40_200, message: 'Payment Required.', times: 500 });
  await trackOneIntent();
  await scanned('manual');
  const [run] = await listAiVisibilityRuns(app);
  expect(run).toMatchObject({
    status: 'failed',
    degradedReason: expect.stringContaining('no credit left'),
  });
  expect(await getAppSettings(app)).toMatchObject({ lastScanAt: null });
  expect((await getStatus(app)).modelHealth).toEqual({});
});

test('an account that refuses everything is asked no more than a few times', async () => {
  await trackOneIntent(24);
  models.anthropic.fail({ status: 401, times: 500 });
  await scanned('schedule');
  models.anthropic.recover();
  const [run] = await listAiVisibilityRuns(app);
  expect(run).toMatchObject({ status: 'failed', promptsTotal: 96, answersOk: 0 });
  expect(assistants.tasks.length).toBeLessThan(20);
});

test('a scan whose account runs dry scores what it has, and the next one asks only the rest', async () => {
  await trackOneIntent(10);
  assistants.setBalance(20 * 0.0018);
  const first = await scanned('schedule');
  const [run] = await listAiVisibilityRuns(app);
  expect(run).toMatchObject({
    status: 'partial',
    answersOk: 20,
    degradedReason: expect.stringContaining('no credit left'),
  });
  expect((await getOverview(app, 'chatgpt')).scoredAt).not.toBeNull();

  assistants.setBalance(20);
  expect(await scanned('manual')).toBe(first);
  expect(await listAiVisibilityRuns(app)).toMatchObject([
    { status: 'completed', answersOk: 40, degradedReason: null },
  ]);
  expect(assistants.tasks).toHaveLength(40);
  expect(await scanned('manual')).not.toBe(first);
});

test('a page has one measure: score, competitors, intents and gaps tell the same', async () => {
  const intentId = await trackOneIntent(12);
  await scanned('schedule');
  // Where one assistant is down, its earlier answers stay.
  assistants.failTasks({ on: 'claude', code: 50_000, message: 'Internal Error.', times: 500 });
  await scanned('schedule');
  const { intents } = await getOpportunities(app, null);
  for (const model of AI_VISIBILITY_MODEL_SLUGS) {
    const [overview, [intent], apps] = await Promise.all([
      getOverview(app, model),
      listIntentsWithMetrics(app, model),
      listCompetitorBenchmark(app, model),
    ]);
    const own = apps.find(({ isOwnerApp }) => isOwnerApp)?.visibilityPct ?? 0;
    expect(own).toBe(intent?.visibilityPct);
    expect(Math.round(own)).toBe(overview.visibilityScore.score);
    const gap = intents.find((one) => one.intentId === intentId)?.byModel[model];
    expect(gap?.visibilityPct).toBeCloseTo(own, 1);
    expect(apps.length).toBeGreaterThan(1);
  }
  const asked = assistants.tasks.find(({ path }) => String(path).includes('perplexity'));
  expect(asked).toMatchObject({ web_search_country_iso_code: 'US' });
});

test('a scan that ended with its process goes on, and asks nothing twice', async () => {
  await trackOneIntent(10);
  const { runId } = await startScan(app, 'manual');
  expect(await startScan(app, 'schedule')).toEqual({ runId, isNew: false });
  const closing = new AbortController();
  const asked = () => assistants.tasks.length;
  const running = runScan(started[0] ?? {}, 'job', closing.signal);
  await vi.waitUntil(() => asked() > 12, { timeout: 20_000, interval: 5 });
  closing.abort(new Error('Orvanta is closing.'));
  await running;
  expect((await listAiVisibilityRuns(app))[0]).toMatchObject({ status: 'running' });

  await resumeScans(app.ownerEmail);
  await runScan(started[1] ?? {}, 'job', signal);
  expect((await listAiVisibilityRuns(app))[0]).toMatchObject({
    status: 'completed',
    answersOk: 40,
  });
  expect(asked()).toBe(40);
  expect(await getOverview(app, 'chatgpt')).toMatchObject({ intentsCovered: 1 });
});

test('scans begin when their day has come, once; one that lay for days has failed', async () => {
  const settings = client.from('ai_visibility_app_settings');
  await settings.update({ last_bootstrap_at: '2026-01-01T00:00:00Z' }).eq('app_id', app.appId);
  await startDueScans(app.ownerEmail);
  expect(started).toEqual([]);
  await settings.update({ next_scan_at: '2026-01-08T00:00:00Z' }).eq('app_id', app.appId);
  await startDueScans(app.ownerEmail);
  await startDueScans(app.ownerEmail);
  expect(started).toHaveLength(1);
  await client
    .from('ai_visibility_runs')
    .update({ started_at: '2026-01-08T00:00:00Z' })
    .eq('app_id', app.appId);
  await resumeScans(app.ownerEmail);
  expect(started).toHaveLength(1);
  expect((await listAiVisibilityRuns(app))[0]).toMatchObject({ status: 'failed' });
});
