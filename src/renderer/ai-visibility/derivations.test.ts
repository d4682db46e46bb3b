import { expect, test } from 'vitest';
import type {
  AiVisibilityCompetitor,
  AiVisibilityIntent,
  AiVisibilityMention,
  AiVisibilityOverview,
  AiVisibilityRun,
  AiVisibilitySettings,
} from '#common/ai-visibility.ts';
import { DAY_MS, HOUR_MS } from '#common/times.ts';
import { highlightMentions, summarizeOwnerPosition } from './answer-text.ts';
import { buildDashboardData } from './dashboard-data.ts';
import {
  pickAiVisibilityCountry,
  pickPreferredAiVisibilityAppId,
  resolveAiVisibilityGate,
  resolveManualScanGate,
} from './gate.ts';
import { buildIntentMatrix, buildIntentMatrixCsv, sortIntentMatrix } from './intent-matrix.ts';
import { defaultLanguageFor } from './reference/language.ts';
import { buildStatusWarnings } from './view/status-strip.tsx';

const SET_UP = { lastBootstrapAt: '2026-12-01T00:00:00Z' } as AiVisibilitySettings;

test.each([
  // intents, settings, queued, settings loaded, intents loaded, what shows
  [true, null, false, false, false, ['showDashboard']],
  [false, null, false, false, true, ['isGateLoading']],
  [false, null, false, true, false, ['isGateLoading']],
  [false, null, false, true, true, ['showBootstrapEmpty']],
  [false, null, true, false, true, ['isGateLoading']],
  [false, null, true, true, false, ['showScanEmpty']],
  [false, SET_UP, false, true, false, ['showScanEmpty', 'showContentLoading']],
  [false, SET_UP, false, true, true, ['showScanEmpty']],
] as const)(
  'with intents %s, settings %s and a set-up asked for %s (loaded: %s, %s) the area shows %j',
  (hasIntents, settings, bootstrapQueued, settingsLoaded, intentsLoaded, shown) => {
    const gate = resolveAiVisibilityGate({
      hasIntents,
      settings,
      bootstrapQueued,
      settingsLoaded,
      intentsLoaded,
    });
    const flags = [
      'isGateLoading',
      'showBootstrapEmpty',
      'showScanEmpty',
      'showContentLoading',
      'showDashboard',
    ] as const;
    expect(flags.filter((flag) => gate[flag])).toEqual(shown);
  },
);

test.each([
  [6 * DAY_MS + HOUR_MS, 1, /every 7 days\. Next scan \w/],
  [2 * DAY_MS, 5, /Next scan in 5 days \(/],
  [7 * DAY_MS, 0, null],
  [-DAY_MS, 8, /in 8 days/],
])('%d ms after a scan the next one by hand waits %d days', (ago, days, tooltip) => {
  const now = Date.parse('2026-12-30T12:00:00Z');
  const lastScanAt = new Date(now - ago).toISOString();
  const gate = resolveManualScanGate({ lastScanAt, scanCadenceDays: 7, now });
  expect(gate).toMatchObject({ canScan: days === 0, daysRemaining: days });
  if (tooltip) expect(gate.tooltip).toMatch(tooltip);
  else expect(gate.tooltip).toBeNull();
});

test('the area opens on the app and country that were scanned last', () => {
  const entry = (appId: string, country: string, lastScanAt: string | null, isReady = true) => ({
    appId,
    country,
    lastScanAt,
    isReady,
  });
  const catalog = [
    entry('1', 'us', '2026-12-01'),
    entry('2', 'de', '2026-12-20'),
    entry('2', 'us', '2026-12-10'),
    entry('3', 'us', null, false),
  ];
  const pick = (rememberedAppId: string | null, liveAppIds = ['1', '2', '3']) =>
    pickPreferredAiVisibilityAppId({ liveAppIds, catalog, rememberedAppId });
  expect([pick(null), pick('1'), pick('3'), pick(null, ['3']), pick(null, [])]).toEqual([
    '2',
    '1',
    '2',
    '3',
    null,
  ]);
  expect(pickAiVisibilityCountry({ appId: '2', catalog })).toBe('de');
  expect(pickAiVisibilityCountry({ appId: '3', catalog })).toBe('us');
});

const competitor = (name: string, appearancesTotal: number, visibilityPct: number, more = {}) =>
  ({
    name,
    trackId: name.toLowerCase(),
    iconUrl: null,
    appearancesTotal,
    visibilityPct,
    intentsCovered: 1,
    positionAvg: null,
    ...more,
  }) as AiVisibilityCompetitor;

const overview = (score: number, before: number | null) =>
  ({
    scoredAt: '2026-12-30',
    visibilityScore: { score, label: 'good' },
    trend: { visibilityScorePrev: before, sentimentPctPrev: null },
  }) as AiVisibilityOverview;

test('all assistants make one ranking, in which the owner’s app is one', () => {
  const data = buildDashboardData(
    {
      claude: [competitor('Harbor', 3, 40), competitor('Own', 1, 9)],
      gemini: [competitor('Harbor', 5, 25), competitor('Swell', 9, 30)],
    },
    { claude: overview(9, 2), gemini: overview(0, null) },
    undefined,
    'own',
  );
  expect(data.competitors.map(({ name, rank, isOwner }) => [name, rank, isOwner])).toEqual([
    ['Harbor', 1, false],
    ['Swell', 2, false],
    ['Own', 3, true],
  ]);
  expect(data.competitors[0]).toMatchObject({
    appearancesByModel: { chatgpt: 0, claude: 3, gemini: 5, perplexity: 0 },
    totalAppearances: 8,
    visibilityPct: 32.5,
  });
  // The owner's place in the ranking has the owner's score.
  expect(data.competitors[2]?.visibilityPct).toBe(data.kpis.yourVisibilityScore);
  expect(data.leaderboard[0]?.name).toBe('Swell');
  expect(data.kpis).toMatchObject({
    totalCompetitors: 2,
    yourRank: 3,
    rankTotal: 3,
    yourVisibilityScore: 5,
    visibilityScoreDelta: 3,
  });
});

const intent = (intentId: string, visibilityPct: number | null, more = {}) =>
  ({
    intentId,
    label: `Intent, ${intentId}`,
    description: null,
    status: 'active',
    visibilityPct,
    ...more,
  }) as AiVisibilityIntent;

test('intents that nobody was asked about stay last, and paused ones are left out', () => {
  const models = ['chatgpt', 'claude'] as const;
  const rows = buildIntentMatrix(
    {
      chatgpt: [intent('a', 20), intent('b', 60), intent('new', null)],
      claude: [intent('a', 30), intent('off', 90, { status: 'paused' })],
    },
    models,
  );
  const ids = (sorting: Parameters<typeof sortIntentMatrix>[1]) =>
    sortIntentMatrix(rows, sorting).map(({ intentId }) => intentId);
  expect(rows.map(({ intentId, avg }) => [intentId, avg])).toEqual([
    ['b', 60],
    ['a', 25],
    ['new', null],
  ]);
  expect(ids({ key: 'avg', isDescending: false })).toEqual(['a', 'b', 'new']);
  expect(ids({ key: 'claude', isDescending: true })).toEqual(['a', 'b', 'new']);
  expect(buildIntentMatrixCsv(rows.slice(0, 1), models)).toBe(
    'Intent,ChatGPT visibility %,Claude visibility %,Average visibility %\r\n"Intent, b",60,,60\r\n',
  );
});

test('names are marked whole, longer ones first', () => {
  const names = [
    { name: 'Zorblet', isOwner: false },
    { name: ' Zorblet Pro ', isOwner: true },
    { name: '', isOwner: true },
    { name: 'C++', isOwner: false },
  ];
  const marked = (text: string) =>
    highlightMentions(text, names).map((part) =>
      part.kind === 'text' ? part.text : [part.name, part.isOwner],
    );
  expect(marked('Try Zorblet Pro or zorblet.')).toEqual([
    'Try ',
    ['Zorblet Pro', true],
    ' or ',
    ['Zorblet', false],
    '.',
  ]);
  expect(marked('Zorbletish, C++')).toEqual(['Zorbletish, ', ['C++', false]]);
  expect(marked('')).toEqual([]);
});

test.each([
  [[], null, 'No apps were recommended in this answer'],
  [[{}], null, "You weren't recommended in this answer"],
  [[{}, {}, { isOwnerApp: true }], 3, "You're #3 of 3 recommended apps"],
  [[{ isOwnerApp: true, position: 7 }, {}], 7, "You're #7 of 7 recommended apps"],
  [[{ isOwnerApp: true }], 1, "You're #1 of 1 recommended app"],
])('%j puts the owner’s app at %s', (mentions, position, label) => {
  const found = mentions.map((one) => ({ isOwnerApp: false, position: null, ...one }));
  expect(summarizeOwnerPosition(found as AiVisibilityMention[])).toMatchObject({ position, label });
});

test('warnings tell of a scan that failed, and who is down, in the words for one or several', () => {
  const status = (health: string) => ({ status: health }) as { status: 'down' };
  const modelHealth = {
    chatgpt: status('down'),
    claude: status('degraded'),
    gemini: status('degraded'),
  };
  const models = ['chatgpt', 'claude', 'gemini', 'perplexity'] as const;
  const latestRun = { status: 'failed', degradedReason: 'No credit.' } as AiVisibilityRun;
  const warnings = buildStatusWarnings({ modelHealth, latestRun }, models, false);
  expect(warnings.map(({ text }) => text)).toEqual([
    'The latest scan has failed. No credit.',
    'ChatGPT is currently unavailable — its results are missing from this scan.',
    'Claude and Gemini are responding unreliably right now — some of their results may be missing.',
  ]);
  expect(buildStatusWarnings({ modelHealth, latestRun: null }, ['perplexity'], true)).toEqual([]);
});

test.each([
  ['ch', ['de', 'en'], 'en', 'de'],
  ['DE', ['en'], 'fr', 'fr'],
  ['de', [], null, 'en'],
  ['xx', ['de'], null, 'en'],
])(
  'in %s an app in %j is asked about in %s’s place: %s',
  (country, languages, primary, expected) => {
    expect(defaultLanguageFor(country, languages, primary)).toBe(expected);
  },
);
