import { beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setPreRunDataRefresher } from '#server/jobs.ts';
import { setOwnerStudio } from '#server/owner-studio.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { personaFromRow } from '#ugc/persona.ts';
import { startAppStoreLookup } from '../../../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../../../demo/company.ts';
import { startModelProviders } from '../../../../../demo/model-providers.ts';
import { ModelFailure } from '../../../../../demo/models/conversation.ts';
import { createGoal } from '../../../ledger/goals.ts';
import { runBriefingJob } from '../job.ts';
import { executeCofounderRun } from './task.ts';

/**
 * Vitest moves vi.mock above the imports, so the mock function must be created by vi.hoisted to
 * exist when the factory refers to it.
 */
const { planMission } = vi.hoisted(() => ({ planMission: vi.fn() }));
// Only the planner itself is replaced; the other exports of the module stay real. It returns
// undefined until a test gives it a plan.
vi.mock('#integrations/growth/localization/mission-planner.ts', async (original) => ({
  ...(await original<object>()),
  planLocalizationMission: planMission,
}));

vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
const { client, clear } = await testDatabase();
const models = await startModelProviders();
const store = await startAppStoreLookup(createCompany({ days: 2 }));
const addresses = { ...models.variables, ...store.variables };
// The code under test finds the local servers through environment variables, so these must be set
// before the first run.
for (const [name, address] of Object.entries(addresses)) vi.stubEnv(name, address);

const ownerEmail = 'maya@lanternrow.example';
const userId = '00000000-0000-4000-8000-000000000001';
/**
 * A string as in the order of a run; the row in user_apps holds the same id as a number.
 */
const appId = '1600204000';
const userAppId = '00000000-0000-4000-8000-000000000002';
/**
 * Takes the place of the refresh before a run. It claims success but writes no figures, so a
 * briefing sees exactly what sell() has inserted.
 */
const refresh = vi.fn(async (platform: string) => ({
  platform,
  lastSyncedAt: null,
  lastAttemptAt: null,
  outcome: 'synced' as const,
  detail: `synced ${platform}`,
  durationMs: 1,
}));

beforeEach(async () => {
  await clear();
  // The source is process-wide, so a failed sync set up by one test would otherwise show up in the
  // next.
  setStoreAccountSource(null);
  // Emptied in place rather than replaced, so that whoever holds the same array sees it empty too.
  models.rules.length = 0;
  models.conversations.length = 0;
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  setPreRunDataRefresher(refresh);
  // Forgets the calls but keeps the implementation, so that a test can check the calls of its own
  // run.
  refresh.mockClear();
  // Evaluated once and spread into both rows, so the iOS and the Android app share one product
  // group. That makes them siblings, and a briefing for the first also tells of Google Play.
  const product = { user_id: userId, product_group_id: crypto.randomUUID(), is_live: true };
  const names = { app_name: 'Tidewatch' };
  await client.from('user_apps').insert([
    { ...product, ...names, id: userAppId, app_id: Number(appId), platform: 'ios' },
    {
      ...product,
      ...names,
      id: crypto.randomUUID(),
      app_id: 2,
      platform: 'android',
      store_app_id: 'com.tidewatch',
    },
  ]);
  // A paid download, from which the first test expects an entry price of USD 2.99.
  await client.from('app_store_listings').insert({
    user_app_id: userAppId,
    listing: { isFree: false, formattedPrice: '$2.99' },
  });
  await client.from('asc_app_index').insert({ owner_email: ownerEmail, apple_app_id: appId });
  // Both linear and asc_write are wanted here, but the connection of asc_write below is switched
  // off. What remains to propose is linear alone.
  await client.from('cofounder_preferences').insert({
    owner_email: ownerEmail,
    llm_provider: 'openai',
    llm_api_key_encrypted: encryptApiKey('lanternrow-model-key'),
    analysis_depth: 'quick',
    enabled_integrations: ['linear', 'asc_write'],
  });
  await client.from('cofounder_integrations').insert([
    { owner_email: ownerEmail, provider: 'linear', enabled: true },
    { owner_email: ownerEmail, provider: 'asc_write', enabled: false },
    // Connected, though not in use for briefings.
    { owner_email: ownerEmail, provider: 'slack', enabled: true },
  ]);
});

/**
 * Inserts one row a day, the newest of them "until" days ago. Downloads are 10 on the newest day
 * and one more for each day further back, so they fall over time: the last seven days sum to 91
 * (10 to 16), the seven before to 140 (17 to 23).
 */
const sell = (days = 40, until = 1) =>
  client.from('asc_daily_metrics').insert(
    Array.from({ length: days }, (_, age) => ({
      user_id: userId,
      app_apple_id: appId,
      metric_date: isoDaysAgo(age + until),
      downloads: 10 + age,
      revenue: 1.37,
    })),
  );

/**
 * Sets up one App Store Connect account whose last analytics sync ended in the given error. Other
 * providers get no account. The cast is needed because only a few members of an account are filled
 * in.
 */
function failAppStoreSync(message: string) {
  const sync = { capability: 'analytics', status: 'error', startedAt: isoDaysAgo(0), message };
  const account = { issuerId: 'a', keyId: 'b', privateKey: 'c', syncs: [sync] };
  setStoreAccountSource({
    storeAccounts: async ({ provider }) =>
      provider === 'app_store_connect' ? [account as unknown as StoreAccount] : [],
    storeConnections: async () => [],
  });
}

/**
 * The spread comes last, so a test can also override the owner or the app. Unless a test passes
 * its own signal, the run gets one that nobody aborts.
 */
const run = (more: object = {}, closing = new AbortController().signal) =>
  executeCofounderRun({ ownerEmail, appId, ...more }, 'local_1', closing);

/**
 * Wants exactly one run in the table, so a test with several runs must delete the earlier ones or
 * read the rows in another way.
 */
async function runRow() {
  const { data } = await client.from('cofounder_runs').select('*').single();
  return data;
}
const reports = async () => (await client.from('cofounder_reports').select('*')).data;

test('a briefing has the store’s own figures, and proposes what can be carried out', async () => {
  await sell();
  failAppStoreSync('A required agreement is missing or has expired.');
  // Answers only requests whose schema asks for the briefing. Returning undefined leaves the
  // others to the demo model's usual answer.
  models.rules.push(({ schema }) => {
    if (!JSON.stringify(schema ?? '').includes('briefingMarkdown')) return undefined;
    // Wrong on purpose in several places: the headline and both sums contradict the figures, Slack
    // is already connected, and the second action needs a connection that is switched off.
    const report = {
      headline: 'Downloads are up',
      health: { downloadsLast7d: 1, revenueLast7d: 5000 },
      highlights: [],
      briefingMarkdown: 'Good morning, Maya! Connect Slack to read this there.',
      proposedExternalActions: [
        { type: 'linear_issue', title: 'Fix the alarm', description: 'It rings twice.' },
        {
          type: 'asc_metadata_update',
          field: 'subtitle',
          locale: 'en-US',
          proposedValue: 'Tides',
          rationale: 'Search',
        },
      ],
    };
    return { text: JSON.stringify(report) };
  });
  await run({ catchUpAttempt: 1 });

  // The app's own store is refreshed first, then that of its sibling.
  expect(refresh.mock.calls.map(([platform]) => platform)).toEqual(['apple', 'google']);
  expect(await runRow()).toMatchObject({
    status: 'completed',
    country: 'us',
    task_run_id: 'local_1',
    metrics: { catchUpAttempt: 1, llm: { provider: 'openai', usingByok: true } },
    result: { actionsProposed: 1 },
  });
  const [briefing] = await reports();
  // The stored sums come from the database and not from the model's 1 and 5000: downloads 10 + 11
  // + … + 16 = 91, revenue 7 × 1.37 = 9.59.
  expect(briefing).toMatchObject({
    // Whatever the model says, since they have been falling for weeks.
    headline: expect.stringMatching(/^App Store downloads are still down \d+%$/),
    cadence: 'daily',
    report: {
      health: { downloadsLast7d: 91, revenueLast7d: 9.59 },
      proposedExternalActions: [{ type: 'linear_issue' }],
      briefingMarkdown: expect.stringContaining('Awaiting your approval — Fix the alarm'),
    },
  });
  // The sentence about Slack must come back to the model as a mistake to correct, quoted in one of
  // the questions.
  expect(models.conversations.map(({ question }) => question).join()).toContain(
    'to connect what is connected: "Connect Slack to read this there."',
  );
  const { question, system } = models.conversations[0] ?? {};
  expect(question).toMatch(
    /# Tidewatch \(app_id 1600204000\)\nApp Store, storefront US\nLive: [\d.]+, released \d{4}-\d\d-\d\d\n/,
  );
  // The newest row of sell() is from yesterday, so that is how far the figures reach.
  expect(question).toContain(`AUTHORITATIVE, through ${isoDaysAgo(1)}`);
  expect(question).toContain('App Store proceeds 7d: $9.59');
  expect(question).toContain(
    '## Connection health\n- Owner fix — agreement missing (blocks sales)',
  );
  expect(question).toContain('## Reviews on Google Play since');
  expect(question).toContain('Your effective entry price: USD 2.99 (paid download price)');
  expect(system).toContain('First name: Maya.');
  expect(system).toContain('Only propose external actions for these: linear.');

  // Makes index 0 below the first question of the second run.
  models.conversations.length = 0;
  await client.from('cofounder_runs').delete().eq('status', 'completed');
  await run();
  expect(models.conversations[0]?.question).toContain('- [Q1] Fix the alarm, waiting since ');
  // The rule still answers with the same proposal, yet there is one action: one that already waits
  // isn't proposed again.
  expect((await client.from('cofounder_actions').select('id')).data).toHaveLength(1);

  // Nobody tries again unless the owner does.
  const failed = { status: 'approved', last_error: 'Linear: token expired' };
  // Puts the action in the state of one that the owner approved and that then failed, which the
  // next briefing has to report.
  await client
    .from('cofounder_actions')
    .update({ ...failed, report_id: null, reviewed_at: new Date().toISOString() })
    .eq('owner_email', ownerEmail);
  await client.from('cofounder_runs').delete().eq('status', 'completed');
  await run();
  // Timestamps in ISO form sort as text, so this puts the newest report first.
  const [latest] = (await reports()).sort((one, other) =>
    other.created_at.localeCompare(one.created_at),
  );
  expect(latest?.report).toMatchObject({
    briefingMarkdown: expect.stringContaining(
      '- ❌ Failed — Fix the alarm — Linear: token expired. You approved it: try it again under Actions.',
    ),
  });
});

test('a goal that falls behind is told, unless it is about what the owner leaves out', async () => {
  await sell(30);
  await client
    .from('cofounder_preferences')
    .update({ briefing_exclude_topics: ['revenue'] })
    .eq('owner_email', ownerEmail);
  // With 20 days gone and 5 left, an even pace towards a million would stand at 800,000. The 30
  // days of downloads sum to 735, so the goal is clearly behind.
  const aim = { ownerEmail, appId, scope: 'app', targetValue: 1e6, baselineValue: 0 } as const;
  for (const metric of ['downloads', 'revenue'] as const) {
    // The labels become "My d" and "My r", short names to look for in the report. A negative age
    // gives a deadline five days ahead.
    await createGoal({ ...aim, metric, label: `My ${metric[0]}`, deadline: isoDaysAgo(-5) });
  }
  const created_at = `${isoDaysAgo(20)}T00:00:00Z`;
  // Moves the start of both goals back, since one created just now would have had no time to fall
  // behind.
  await client.from('cofounder_goals').update({ created_at }).eq('owner_email', ownerEmail);
  await run();
  const [briefing] = await reports();
  // The report is searched as JSON, which is why the quotes around the label are escaped in the
  // expected text.
  const told = JSON.stringify(briefing?.report);
  expect(told).toContain('The goal \\"My d\\" is falling behind');
  expect(told).not.toContain('My r');
  // Both goals are marked as off track. Leaving out a topic silences what the briefing says, not
  // the tracking.
  const { data } = await client.from('cofounder_goals').select('off_track');
  expect(data).toEqual([{ off_track: true }, { off_track: true }]);
});

test('the first briefing with a creator already proposes an episode', async () => {
  await sell(3);
  // An active creator with a reference picture, and no clips so far.
  const nora = { id: 'nora', name: 'Nora', status: 'active', reference_asset_ids: ['look'] };
  setOwnerStudio({
    ugcPersonas: async () => [personaFromRow(nora)],
    ugcClips: async () => [],
    // Inserting a clip is for after the approval, so a run that tried it would meet this
    // rejection.
    ugcInsertClip: () => Promise.reject(new Error('Nobody has approved it.')),
    ugcRenderClip: async () => undefined,
  });
  // beforeEach doesn't reset the studio, so it is removed here even when the run fails.
  await run().finally(() => setOwnerStudio(null));
  const { data } = await client.from('cofounder_actions').select('action_type, status');
  expect(data).toEqual([{ action_type: 'ugc_clip', status: 'proposed' }]);
});

test('each installed specialist reports on its own field, and one that fails says why', async () => {
  await sell();
  const config = { instructions: 'Never localize to Japan.' };
  await client
    .from('cofounder_company_profile')
    .insert({ owner_email: ownerEmail, constraints: ['Never show ads'] });
  // Of these four, two may run: ads is limited to another app, and release_intelligence is
  // switched off.
  await client
    .from('cofounder_preferences')
    .update({
      specialist_agents: [
        { id: 'product_intelligence', config },
        { id: 'aso' },
        { id: 'ads', appIds: ['2'] },
        { id: 'release_intelligence', enabled: false },
      ],
    })
    .eq('owner_email', ownerEmail);
  // Plain text where a report is expected, which makes this one specialist fail while the briefing
  // goes on.
  models.rules.push(({ system }) =>
    system.includes('You are the ASO Agent') ? { text: 'No report today' } : undefined,
  );
  await run();

  // Picks out the questions put to specialists by how their system prompt introduces them, such as
  // "You are the ASO Agent".
  const asked = models.conversations.filter(({ system }) => /You are the \w+ .*Agent/.test(system));
  const product = asked.find(({ system }) => system.includes('Product Intelligence Agent'));
  expect(product?.question).toContain('## What the owner told you\nNever localize to Japan.');
  expect(product?.question).toContain('### Rules never to break\n- Never show ads');
  expect(product?.question).toContain('App Store downloads 7d: 91');
  const [briefing] = await reports();
  // toMatchObject compares the length of arrays too, so this also proves that the two other
  // specialists left no report.
  expect(briefing?.report).toMatchObject({
    specialistReports: [
      { agentId: 'product_intelligence', title: 'Product Intelligence Agent', status: 'completed' },
      {
        agentId: 'aso',
        status: 'failed',
        summary: expect.stringContaining('Specialist run failed'),
      },
    ],
  });
  // Only the writer's prompt is looked up by the owner's first name. Its question must hold what
  // the specialist found, so specialists run before it.
  const writer = models.conversations.find(({ system }) => system.includes('First name: Maya.'));
  expect(writer?.question).toContain('### Product Intelligence Agent (product_intelligence)');
});

test('the specialist of search proposes one mission, in languages that the figures speak for', async () => {
  await sell();
  await client
    .from('cofounder_preferences')
    .update({ specialist_agents: [{ id: 'aso' }] })
    .eq('owner_email', ownerEmail);
  // The plan allows German and Japanese while the model asks for Japanese and "xx". Only "ja" is
  // in both, and so it alone reaches the mission.
  const targetLocales = ['de-DE', 'ja'];
  const plan = { sourceLocale: 'en-US', targetLocales, opportunities: [], rationale: 'Downloads' };
  planMission.mockResolvedValue(plan);
  models.rules.push(({ system }) => {
    if (!system.includes('You are the ASO Agent')) return undefined;
    const texts = { title: 'Go to Japan', objective: 'Grow', rationale: 'Downloads' };
    const report = {
      ...{ status: 'completed', summary: 'Japan', confidence: 'high' },
      ...{ findings: [], recommendedActions: [] },
      missionProposal: { ...texts, kind: 'x', targetLocales: ['ja', 'xx'], estimatedImpact: null },
    };
    return { text: JSON.stringify(report) };
  });
  // An internal run leaves no mission behind, and the second ordinary run must not add another, so
  // three runs end in one row.
  await run({ internal: true });
  await run();
  await run();
  expect(models.conversations.some(({ pictures }) => pictures?.length === 9)).toBe(true);
  const { data } = await client.from('cofounder_missions').select('kind, status, title, params');
  // The kind is set by the code, whatever the model wrote: its "x" is gone. The title is kept as
  // the model gave it.
  expect(data).toEqual([
    {
      kind: 'asc_localization',
      status: 'proposed',
      title: 'Go to Japan',
      params: {
        sourceLocale: 'en-US',
        targetLocales: ['ja'],
        publish: true,
        rationale: 'Downloads',
      },
    },
  ]);
});

test('without figures no model is asked, and the owner reads what to do', async () => {
  // One day of figures from 99 days ago is too old to count, so the run stops as if there were
  // none.
  await sell(1, 99);
  await expect(run()).rejects.toThrow(
    'no figures yet of Tidewatch. Connect its store under Settings',
  );
  expect(models.conversations).toEqual([]);
  expect(await runRow()).toMatchObject({ status: 'failed', metrics: {} });
});

test('a refused key is told, and the signals wait for the next run', async () => {
  await sell(3);
  const signal = { owner_email: ownerEmail, app_id: appId, kind: 'x', severity: 'high' as const };
  const { data } = await client
    .from('cofounder_signals')
    .insert({ ...signal, fingerprint: 'x', summary: 'Churn' })
    .select('id')
    .single();
  // Has no condition, so whichever model is asked, the key is refused.
  models.rules.push(() => {
    throw new ModelFailure(401, 'Incorrect API key provided');
  });
  await expect(run({ signalIds: [data.id] })).rejects.toThrow('Your OpenAI API key was rejected');
  expect(await runRow()).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('Update it in Co-founder settings.'),
    metrics: { failure: { provider: 'openai', isOwnKeyRefused: true } },
  });
  // A signal is used up only by a briefing that gets written; after a failed run it must still be
  // open for the next one.
  const signals = await client.from('cofounder_signals').select('status').single();
  expect(signals.data.status).toBe('open');
});

test('a model that writes no report is asked once a day; the next try asks another one', async () => {
  await sell(3);
  // Only the smaller model answers with unusable text, so the second run succeeds just because it
  // asks another one.
  models.rules.push(({ model }) => (model === 'gpt-5-mini' ? { text: 'Well…' } : undefined));
  await expect(run()).rejects.toThrow('Another try today asks another model.');
  expect(await runRow()).toMatchObject({ metrics: { unusableModel: 'gpt-5-mini' } });
  // Each call of run() uses the id local_1. Renaming the failed row lets it stand as an earlier
  // run, apart from the one that follows.
  await client.from('cofounder_runs').update({ task_run_id: 'before' }).eq('status', 'failed');
  await run();
  expect(models.conversations.at(-1)?.model).toBe('gpt-5');
});

test('a run that its process ends stays open for the next start', async () => {
  await sell(3);
  const closing = new AbortController();
  // Aborts while the model is being asked, then lets it answer as usual, so it is the closing and
  // not the answer that ends the run.
  models.rules.push(() => {
    closing.abort(new Error('Closing'));
    return undefined;
  });
  await expect(run({}, closing.signal)).rejects.toThrow();
  // Neither failed nor completed: the open row is what lets the next start take the run up again.
  expect(await runRow()).toMatchObject({ status: 'running', completed_at: null });
  expect(await reports()).toEqual([]);
});

test('an operator’s trial leaves nothing with the owner', async () => {
  await sell(3);
  const modelOverride = { provider: 'anthropic', model: 'claude-x' };
  // The owner has a key for OpenAI only, so a trial with another provider is refused.
  await expect(run({ internal: true, modelOverride })).rejects.toThrow('a key for Anthropic');
  // The refused trial left a row of its own, and runRow() needs there to be one.
  await client.from('cofounder_runs').delete().eq('internal', true);
  await run({ internal: true });
  // The report of a trial is kept on the run itself, while the tables that the owner reads from
  // stay empty.
  expect(await runRow()).toMatchObject({ internal: true, report: { appId }, result: null });
  expect(await reports()).toEqual([]);
  expect((await client.from('cofounder_actions').select('id')).data).toEqual([]);
});

// Each payload breaks one rule of the order: an attempt must be a whole number from 1, a signal id
// can't be just "1", and the owner can't be empty. They are refused before a row is written.
test.each([
  [{ catchUpAttempt: 0 }],
  [{ catchUpAttempt: 1.5 }],
  [{ signalIds: ['1'] }],
  [{ ownerEmail: '' }],
])('%j starts no run', async (payload) => {
  await expect(run(payload)).rejects.toThrow();
  expect((await client.from('cofounder_runs').select('id')).data).toEqual([]);
});

test('a job that never became a run tells the owner why, and one that did tells it once', async () => {
  await sell(1, 99);
  const { signal } = new AbortController();
  const order = { ownerEmail, appId, triggerSource: 'manual' };
  // The unknown cadence is refused before a run exists, so the job itself has to leave the failed
  // row that tells the owner.
  await expect(runBriefingJob({ ...order, cadence: 'hourly' }, 'a', signal)).rejects.toThrow();
  await expect(runBriefingJob(order, 'b', signal)).rejects.toThrow('no figures yet');
  const { data } = await client
    .from('cofounder_runs')
    .select('app_id, status, task_run_id, error')
    .order('started_at');
  // Exactly two rows in order of their start: the second job failed inside its run, which had
  // already recorded the reason, and the job must not add it again.
  expect(data).toEqual([
    {
      app_id: appId,
      status: 'failed',
      task_run_id: 'a',
      error: expect.stringMatching(/^The analysis could not begin: /),
    },
    {
      app_id: appId,
      status: 'failed',
      task_run_id: 'b',
      error: expect.stringMatching(/^There are no figures yet/),
    },
  ]);
});

test('a planned briefing is left out when the owner has had one since it was planned', async () => {
  await sell(3);
  const { signal } = new AbortController();
  const order = { ownerEmail, appId, cadence: 'daily' };
  await runBriefingJob({ ...order, triggerSource: 'manual' }, 'a', signal);
  // Ends without an error and without a second report, because the manual briefing before it
  // already serves the day. The trigger alone differs between the two orders.
  await runBriefingJob({ ...order, triggerSource: 'schedule' }, 'b', signal);
  expect(await reports()).toHaveLength(1);
});
