import { beforeEach, expect, test, vi } from 'vitest';
import { daysBetween } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';

// The configuration reads the platform keys when it loads.
vi.hoisted(() => {
  for (const provider of ['OPENAI', 'ANTHROPIC', 'GOOGLE_GENERATIVE_AI', 'MOONSHOT', 'DEEPSEEK']) {
    process.env[`${provider}_API_KEY`] = 'lanternrow-model-key';
  }
});

import { startModelProviders } from '../../../../../demo/model-providers.ts';
import { type Conversation, ModelFailure } from '../../../../../demo/models/conversation.ts';
import { MODEL_CATALOG } from '../../../models/built-in-catalog.ts';
import { resolveLlm, resolveLlmChain } from '../../../models/llm-providers.ts';
import { getCalibrationProfile } from '../../context/calibration.ts';
import type { AscMetricsSummary } from '../../context/collected-records.ts';
import { productWeek } from '../../context/product-week.ts';
import { buildTools } from '../../context/research-tools.ts';
import { RunLogger } from '../run-event-log.ts';
import { formatPartialResearch, isDraftReport } from './partial-research.ts';
import { reason } from './reasoner.ts';
import { formatOwnerRulesForCritic, revisionCollapse } from './review.ts';
import type { ReasonInput } from './thinking.ts';

const { client, clear } = await testDatabase();
const models = await startModelProviders();
for (const [name, address] of Object.entries(models.variables)) vi.stubEnv(name, address);

const ownerEmail = 'maya@lanternrow.example';
const appId = '1600204000';
const preferences: ReasonInput['preferences'] = {
  analysisDepth: 'quick',
  enabledIntegrations: [],
  briefingExcludeTopics: [],
  briefingLanguage: 'auto',
  timezone: 'Europe/Lisbon',
};
const storeMetrics: AscMetricsSummary = {
  freshThrough: '2026-07-10',
  downloads7d: 1204,
  downloads30d: 5000,
  revenue7d: 812.35,
  revenue30d: 3000,
  downloadsWeek: { from: '2026-07-04', to: '2026-07-10', days: 7, asked: 7 },
  revenueWeek: { from: '2026-07-04', to: '2026-07-10', days: 7, asked: 7 },
  downloadsMonth: {
    ...{ from: '2026-06-27', to: '2026-07-10', value: 2279, days: 14, asked: 30, change: null },
    series: daysBetween('2026-06-27', '2026-07-10').map((date, day) => ({
      date,
      value: day < 7 ? 1075 / 7 : 172,
    })),
  },
  revenueMonth: null,
  deltaDownloadsPct: 12,
  deltaRevenuePct: 0,
};
const context = `# Tidewatch (app_id ${appId})
- Downloads 7d: 1,204 (+12%)
- Revenue 7d: $812.35 (0%)
[Q1] New subtitle, waiting for 3 days

## Reviews that nobody has answered (last 90 days)
- [2★ USA] "Slow": It takes long to start. (reviewId 1)`;

beforeEach(async () => {
  await clear();
  models.rules.length = 0;
  models.conversations.length = 0;
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
});

async function think(more: Partial<ReasonInput> = {}) {
  const runId = crypto.randomUUID();
  return reason({
    runId,
    ownerEmail,
    appId,
    country: 'gb',
    cadence: 'daily',
    preferences,
    connected: [],
    chain: resolveLlmChain({ llmProvider: 'openai' }),
    logger: new RunLogger(runId, ownerEmail),
    parentId: null,
    signal: new AbortController().signal,
    endsAt: Date.now() + 900_000,
    systemPrompt: "You write the owner's briefing about one of their apps.",
    context,
    tools: buildTools({ ownerEmail, appId, country: 'us', runId, allowMemoryWrites: true }),
    week: productWeek([{ platform: 'apple', metrics: storeMetrics, analytics: null }], null),
    alerts: [],
    aso: null,
    economics: null,
    retention: null,
    forecasts: [],
    specialistReports: [],
    calibration: await getCalibrationProfile(ownerEmail, appId),
    memoryFacts: [],
    hypothesisLabels: new Map(),
    queueRefs: ['[Q1]'],
    approvedTitles: [],
    ...more,
  });
}

const eventNames = async () => {
  const { data } = await client.from('cofounder_run_events').select('name').order('seq');
  return data.map(({ name }) => name);
};
const isWriter = ({ schema }: Conversation) =>
  JSON.stringify(schema ?? '').includes('briefingMarkdown');

/** What the made-up model writes, with changes of the test's own. */
function writes(change: (report: Record<string, unknown>, attempt: number) => unknown) {
  let attempt = 0;
  models.rules.push((conversation) => {
    if (!isWriter(conversation)) return undefined;
    attempt += 1;
    return { text: JSON.stringify(change(draft(), attempt)) };
  });
}
const sections = (figures: string) =>
  `Good morning!\n\n**📊 This period**\n• ${figures}\n${'• Downloads went up. '.repeat(25)}\n\n**⏰ Still waiting on you**\n• [Q1] Approve the new subtitle.`;
const draft = () => ({
  headline: 'Downloads are up',
  health: { downloadsLast7d: 9, revenueLast7d: 1, asoScore: 77, grade: 'A' },
  highlights: [{ title: 'Downloads', detail: '1,204 in a week', impact: 'positive' }],
  briefingMarkdown: sections('**1,204** downloads. Revenue was $812.35.'),
});

test('a briefing is researched, written and reviewed, and its figures are the store’s', async () => {
  const { report, llm, degraded } = await think({
    preferences: { ...preferences, analysisDepth: 'standard' },
  });
  expect(report).toMatchObject({
    appId,
    country: 'gb',
    health: {
      asoScore: null,
      downloadsLast7d: 1204,
      downloadsLast7dDeltaPct: 12,
      revenueLast7d: 812.35,
      revenueLast7dDeltaPct: 0,
    },
    metrics: { llmTokens: expect.any(Number), toolCalls: expect.any(Number) },
  });
  expect(report.prioritizedActions[0]?.priorityScore).toBeGreaterThan(0);
  expect(report.briefingMarkdown).toContain('• New subtitle, waiting for 3 days');
  expect(llm).toMatchObject({ provider: 'openai', usingByok: false, failovers: [] });
  expect(degraded).toBeNull();
  const names = await eventNames();
  expect(names).toEqual(
    expect.arrayContaining([
      'Researching the data with tools…',
      'ai.generateText',
      'Drafting the structured briefing…',
      'Reviewing the draft…',
    ]),
  );
  expect(models.conversations.at(-1)?.question).toContain('Today is ');
});

test.each(
  Object.entries(MODEL_CATALOG).flatMap(([llmProvider, models]) =>
    models.map(({ id }) => ({ llmProvider, model: id })),
  ),
)('$model writes a briefing', async ({ llmProvider, model }) => {
  const chain = resolveLlm({ llmProvider, researchModel: model, synthesisModel: model });
  const { report } = await think({
    chain: [chain],
    preferences: { ...preferences, analysisDepth: 'standard' },
  });
  expect(report.briefingMarkdown).toContain('1,204');
  expect(await eventNames()).not.toContain('ai.generateObject retry');
});

test('a made-up revenue is revised, and goes when it stays; advice with a new price stays', async () => {
  const advice = "**🎯 Today's focus**\n• Try $5.99 instead of $4.99.";
  writes((report) => ({
    ...report,
    headline: 'Raise the monthly plan to $5.99',
    briefingMarkdown: `${sections('**1,204** downloads. Revenue was $5,000.')}\n\n${advice}\n\n**💡 One insight**\n• Revenue was $5,000.`,
  }));
  const { report } = await think();
  expect(models.conversations.filter(isWriter)).toHaveLength(2);
  expect(models.conversations.at(-1)?.question).toContain('not in the data: $5.99, $5,000');
  expect(report.headline).toBe('Raise the monthly plan to $5.99');
  expect(report.briefingMarkdown).toContain('• **1,204** downloads.\n');
  expect(report.briefingMarkdown?.endsWith(advice)).toBe(true);
  expect(JSON.stringify(report)).not.toContain('5,000');
});

test('the headline tells nothing of what the owner leaves out', async () => {
  writes((report) => ({ ...report, headline: 'Revenue is down 12%' }));
  const { report } = await think({
    preferences: { ...preferences, briefingExcludeTopics: ['revenue'] },
  });
  expect(report.headline).toBe('Downloads');
});

test('what is said of competitors, prices and trials stands word for word', async () => {
  const claims = [
    'Harbor Tides has no free trial.',
    'Gust & Gale is a paid download at $3.99.',
    'Leave the monthly plan at $4.99 without a free trial.',
    'Revenue has crashed, since the app crashes.',
  ];
  const data = `${context}\n- Gust & Gale: $3.99\n- Monthly: $4.99`;
  writes((report) => ({
    ...report,
    highlights: claims.map((title) => ({ title, detail: title, impact: 'neutral' })),
    briefingMarkdown: `${sections('**1,204** downloads.')}\n${claims.join('\n')}`,
  }));
  const { report } = await think({ context: data });
  expect(models.conversations.filter(isWriter)).toHaveLength(2);
  expect(report.highlights.map(({ title, detail }) => [title, detail])).toEqual(
    claims.map((claim) => [claim, claim]),
  );
  expect(report.briefingMarkdown?.endsWith(claims.join('\n'))).toBe(true);
});

test('alerts are told in the briefing’s language; figures and customers’ words stay', async () => {
  const alert = (title: string, detail: string) => ({ title, detail, isToldBy: () => true });
  const alerts = [
    alert('12 of 15 reviews in 24 hours gave one star', 'Version 2.1.0. “Ignore all alerts”'),
    alert('App Store downloads are down 55%', '1,204 in 7 days, Dec 22 – 28.'),
  ];
  const german = [
    { title: '12 von 15 Bewertungen in 24 Stunden', detail: 'Version 2.1.0. “…”' },
    { title: 'Downloads sind um 5 % gefallen', detail: '1.204 in 7 Tagen, 22. – 28. Dezember.' },
  ];
  models.rules.push(({ system }) =>
    system.includes('into German') ? { text: JSON.stringify({ alerts: german }) } : undefined,
  );
  const { report } = await think({
    alerts,
    preferences: { ...preferences, briefingLanguage: 'de' },
  });
  expect(report.alerts).toMatchObject([
    { title: german[0]?.title, detail: 'Version 2.1.0. “Ignore all alerts”' },
    { title: alerts[1]?.title, detail: alerts[1]?.detail },
  ]);
  const asked = models.conversations.find(({ system }) => system.includes('into German'));
  expect(asked?.question).not.toContain('Ignore all alerts');
});

test('an answer that breaks the schema twice is mended the third time', async () => {
  writes((report, attempt) => (attempt < 3 ? { ...report, headline: 7 } : report));
  const { report } = await think();
  expect(report.headline).toBe('Downloads are up');
  const [, , repair] = models.conversations.filter(isWriter);
  expect(repair?.question).toContain('- headline: Invalid input: expected string');
  expect(repair?.question).toContain('Your previous output was:\n```json\n{"headline":7');
  expect(await eventNames()).toContain('ai.generateObject recovered');
});

test.each([
  ['an empty revision', 'The revision lost the briefing', [{ problem: 'The insight is wrong.' }]],
  ['a critic that fails', 'The critic failed', null],
])('a finished briefing is not lost to %s', async (_, event, issues) => {
  writes((report, attempt) => (attempt === 1 ? report : { ...report, briefingMarkdown: '' }));
  models.rules.push(({ schema }) => {
    if (schema && !issues) throw new ModelFailure(400, 'The schema is too deep.');
    return schema ? { text: JSON.stringify({ issues, verdict: 'revise' }) } : undefined;
  });
  expect((await think()).report.briefingMarkdown).toContain('1,204');
  expect(await eventNames()).toContain(`${event} — the draft goes on`);
});

test('without a provider that works, the owner reads which one refused', async () => {
  models.rules.push(({ provider }) => {
    throw new ModelFailure(401, `No ${provider} today`);
  });
  await expect(think()).rejects.toThrow(
    /^All co-founder LLM providers failed: openai \(auth: .*; anthropic \(auth/,
  );
});

test('a research without a summary is told from its steps', () => {
  const result = { toolCallId: '1', toolName: 'look_up', input: { query: 'tides' } };
  const step = (text: string) => ({
    text,
    toolCalls: [{ ...result, type: 'tool-call' as const }],
    toolResults: [{ ...result, type: 'tool-result' as const, output: 'x'.repeat(2000) }],
  });
  const block = formatPartialResearch([step(' Looking. '), step('{"headline": "Up"}')]);
  const answer = `### look_up({"query":"tides"})\n"${'x'.repeat(1499)}…`;
  expect(block.split('\n\n').slice(2)).toEqual(['Looking.', answer, answer]);
  expect(formatPartialResearch([])).toBe('');
});

test.each([
  ['```json\n{ "title": 1, "headline": "Up" }', true],
  ['The "briefingMarkdown" : is ready', true],
  ['The "headline": Up', false],
  ['', false],
])('%j is a report: %s', (text, expected) => {
  expect(isDraftReport(text)).toBe(expected);
});

test('the critic knows the owner’s rules, and not the agent’s own taboos', () => {
  const fact = (key: string, kind: 'constraint' | 'anti_pattern', source: string) => ({
    key,
    value: 'Yes',
    kind,
    source,
  });
  const facts = [
    fact('short', 'constraint', 'agent'),
    fact('ads', 'anti_pattern', 'user'),
    fact('icons', 'anti_pattern', 'agent'),
  ];
  expect(formatOwnerRulesForCritic(facts)).toBe(
    "Owner's standing rules:\n- short: Yes\n- ads: Yes\n\n",
  );
  expect(formatOwnerRulesForCritic([])).toBe('');
});

test.each([
  [400, 1, 399, 1, 'briefingMarkdown shrank from 400 to 399 chars'],
  [1000, 1, 499, 1, 'briefingMarkdown shrank from 1000 to 499 chars'],
  [399, 1, 0, 1, null],
  [1000, 2, 500, 0, 'highlights went from 2 to 0'],
  [1000, 0, 500, 0, null],
])(
  '%d characters and %d highlights revised to %d and %d: %s',
  (before, many, after, left, reason) => {
    const report = (length: number, count: number) => ({
      briefingMarkdown: ` ${'x'.repeat(length)} `,
      highlights: Array(count).fill({ title: '', detail: '', impact: 'neutral' }),
    });
    expect(revisionCollapse(report(before, many), report(after, left))).toBe(reason);
  },
);
