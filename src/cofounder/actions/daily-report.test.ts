import { asSchema } from 'ai';
import { expect, test } from 'vitest';
import { enforceActionBridge, getDailyReportSchema } from './daily-report.ts';

const schema = getDailyReportSchema();
const required = { appId: '1', country: 'us', headline: 'Up' };
const action = { priority: 'high', category: 'aso', action: 'Shorten it', rationale: 'It is cut' };
const reportWith = (...prioritizedActions: object[]) =>
  schema.parse({ ...required, prioritizedActions });

test('an answer is read however the model packs it', () => {
  const report = schema.parse({
    report: { ...required, pricing: null, retention: {}, metrics: { costUsd: 0 }, forecasts: [] },
  });
  expect(report).toEqual({
    ...required,
    schemaVersion: 1,
    health: {},
    highlights: [],
    competitorMoves: [],
    reviewSignals: [],
    keywordMovers: [],
    localization: [],
    abTestNotes: [],
    prioritizedActions: [],
    proposedExternalActions: [],
  });
  expect(schema.safeParse({ appId: '1', report: required }).success).toBe(false);
});

test('a headline that is too long ends between two words, if that keeps enough of it', () => {
  const headlineOf = (headline: string) => schema.parse({ ...required, headline }).headline;
  const late = `${'x'.repeat(150)} ${'y'.repeat(99)}`;
  expect(headlineOf(late)).toBe(`${'x'.repeat(150)}…`);
  const early = `${'x'.repeat(100)} ${'y'.repeat(149)}`;
  expect(headlineOf(early)).toBe(`${early.slice(0, 199)}…`);
  expect(headlineOf('x'.repeat(200))).toBe('x'.repeat(200));
});

test('wrong words give way to what is likely, and malformed changes are dropped', () => {
  const odd = {
    ...action,
    priority: 'urgent',
    category: undefined,
    effort: 'XL',
    dependsOn: ['a'],
  };
  const issue = { type: 'github_issue', title: 'Crash', body: 'On start' };
  const report = schema.parse({
    ...required,
    prioritizedActions: [odd],
    proposedExternalActions: [issue, { type: 'github_issue' }, { type: 'launch_rocket' }, null],
  });
  expect(report.prioritizedActions).toEqual([
    { ...odd, priority: 'medium', category: 'product', effort: 'M' },
  ]);
  expect(report.proposedExternalActions).toEqual([issue]);
});

test.each([
  ['a horizon of no days', { prioritizedActions: [{ ...action, impactHorizonDays: 0 }] }],
  ['six actions', { prioritizedActions: Array(6).fill(action) }],
  ['an action without a reason', { prioritizedActions: [{ action: 'Shorten it' }] }],
  ['another version', { schemaVersion: 2 }],
  ['no country', { country: null }],
])('%s fails the report', (_, members) => {
  expect(schema.safeParse({ ...required, ...members }).success).toBe(false);
});

test('models are given the schema in words', async () => {
  const { properties, required: names } = (await asSchema(schema).jsonSchema) as {
    properties: Record<string, object>;
    required: string[];
  };
  expect(names).toEqual(['appId', 'country', 'headline', 'health', 'highlights']);
  expect(properties.headline).toMatchObject({ type: 'string', maxLength: 200 });
});

test('urgent advice becomes one Slack summary where nothing else is proposed', () => {
  const slack = { hasEnabledIntegrations: true, hasSlack: true };
  const agent = { sourceAgentId: 'aso', sourceAgentTitle: 'ASO Agent' };
  const urgent = { ...action, ...agent };
  const two = reportWith(
    urgent,
    { ...action, priority: 'low' },
    { ...urgent, priority: 'critical' },
  );
  expect(enforceActionBridge(two, slack).proposedExternalActions).toEqual([
    {
      type: 'slack_summary',
      headline: '2 high-priority actions need your attention',
      bodyMarkdown:
        '1. *HIGH* — Shorten it\n   _It is cut_\n\n2. *CRITICAL* — Shorten it\n   _It is cut_',
      ...agent,
    },
  ]);
  const [mixed] = enforceActionBridge(reportWith(urgent, action), slack).proposedExternalActions;
  expect(mixed).not.toHaveProperty('sourceAgentId');
  const [single] = enforceActionBridge(reportWith(action), slack).proposedExternalActions;
  expect(single).toMatchObject({ headline: '1 high-priority action need your attention' });
  const calm = reportWith({ ...action, priority: 'medium' });
  expect(enforceActionBridge(calm, slack)).toBe(calm);
  expect(enforceActionBridge(two, { ...slack, hasSlack: false })).toBe(two);
});
