import { expect, test } from 'vitest';
import type {
  AscMetricsSummary,
  PricingSignal,
  RevenueCatHealth,
  SubscriptionMetricsSummary,
} from './collected-records.ts';
import { buildMonetizationFacts, type MonetizationInput } from './monetization-facts.ts';
import {
  describeRevenueScopeForGoals,
  formatMonetizationSection,
  formatMrrScopeLines,
} from './monetization-section.ts';
import { addedUp, formatSuperwallSummary, summarizeStatistics } from './superwall-summary.ts';

const subscriptionMetrics = {
  latestDate: '2026-07-10',
  windowDays: 30,
  missing: [] as SubscriptionMetricsSummary['missing'],
  mrrUsd: 1240.5,
  mrrDeltaPct: -0.125,
  payingSubscribers: 1300,
  arpuUsd: 0.954,
  churnRateLatest: 0.0123,
  avgChurnPct30d: 0.01,
  totals30d: { trialStarts: 8, trialConversions: 2, trialConversionPct: 0.25 },
} as SubscriptionMetricsSummary;
const ascMetrics = {
  downloads7d: 40,
  revenue7d: 20,
  deltaRevenuePct: 12,
  subscriptionsActive: 0,
} as AscMetricsSummary;
const pricing = {
  myPrice: 0,
  myCurrency: 'EUR',
  myIaps: [],
  hasActiveSubscriptions: true,
  competitorMedian: null,
  catalog: null,
} as Partial<PricingSignal> as PricingSignal;
const health: RevenueCatHealth = {
  connected: true,
  syncStatus: 'success',
  authType: 'api_key',
  projectName: 'Tides',
  lastError: null,
  rcLastSyncedAt: '2026-07-09T06:00:00Z',
};
const revenueCat = (mrr: number) => ({
  metrics: [
    { id: 'active_subscriptions', name: 'Active Subscriptions', value: 3 },
    { id: 'mrr', name: 'MRR', value: mrr },
  ],
  revenue7d: 300,
});
const superwall = { mrr: 90, proceeds: 800 } as MonetizationInput['superwall'];

function sectionOf(input: MonetizationInput) {
  const facts = buildMonetizationFacts(input);
  const { subscriptionMetrics: subscriptions, pricing: prices, ascMetrics: sales } = input;
  return formatMonetizationSection(subscriptions, prices, sales, facts)?.split('\n') ?? [];
}

test('without any source, nothing is known, not even zero', () => {
  expect(buildMonetizationFacts({})).toMatchObject({
    revenueKnown: false,
    mrrSource: 'none',
    revenueSource: 'asc',
    revenue7d: 0,
    model: 'unknown',
    hasFreeTrial: null,
    lowSampleRevenue: false,
    lowSampleDownloads: false,
  });
  const [heading, ...lines] = sectionOf({});
  expect(heading).toBe('## 💰 Monetization (authoritative — do not contradict)');
  expect(lines).toEqual([expect.stringContaining('Revenue: NO SOURCE CONNECTED')]);
});

test('App Store figures alone are called what they are', () => {
  expect(sectionOf({ subscriptionMetrics, ascMetrics, pricing })).toEqual([
    expect.stringContaining('Monetization'),
    'ASC subscription metrics (paying subscribers — use these for "subs" / MRR):',
    'Latest (2026-07-10): MRR $1,240.50 (-12.5% vs 30d ago) | Paying subs 1,300 | ARPU $0.95',
    'Churn: 26.0% a month | latest day 1.23% | average day 1.00%',
    '30d trials: 8 starts, 2 conversions (25.0%)',
    expect.stringContaining('trial_starts=0 does NOT mean'),
    expect.stringContaining('MRR SCOPE (HARD): $1240.50 is App Store NET PROCEEDS MRR'),
    'ASC sales revenue 7d: $20.00 (+12% vs the 7 days before)',
    expect.stringContaining('LOW SAMPLE (revenue 7d $20.00 < $100, downloads 7d 40 < 100)'),
    expect.stringContaining('free / no visible IAPs — but ASC proves monetization is active.'),
  ]);
});

test("the largest MRR counts, and a tie is RevenueCat's", () => {
  const input = { subscriptionMetrics, revenueCat: revenueCat(1240.5), superwall, ascMetrics };
  const facts = buildMonetizationFacts(input);
  expect(facts).toMatchObject({
    mrrSource: 'revenuecat',
    revenueSource: 'revenuecat',
    revenue7d: 300,
    payingSubscribers: 1300,
    storefrontDataIncomplete: true,
  });
  expect(formatMrrScopeLines(facts)).toEqual([]);
  expect(describeRevenueScopeForGoals(facts)).toBeNull();
  const lines = sectionOf(input);
  expect(lines[1]).toContain('(AUTHORITATIVE — RevenueCat, all stores): MRR $1240.50 · paying');
  expect(lines).toContainEqual(expect.stringContaining('a subset of the authoritative RevenueCat'));
});

test('a connection that works but has nothing of the app is no problem to solve', () => {
  const facts = buildMonetizationFacts({ subscriptionMetrics, revenueCatHealth: health });
  expect(facts.rcHealthNote).toBeNull();
  expect(formatMrrScopeLines(facts).at(-1)).toContain('REVENUECAT SCOPE (HARD)');
  expect(describeRevenueScopeForGoals(facts)).toContain('~15–30% higher');
});

test('a connection that brings nothing is the fault of the sync', () => {
  const revenueCatHealth = { ...health, rcLastSyncedAt: null, lastError: 'x'.repeat(200) };
  const facts = buildMonetizationFacts({ superwall, revenueCatHealth });
  expect(facts).toMatchObject({ mrrSource: 'superwall', revenue7d: 800, rcConnectedNoData: true });
  expect(formatMrrScopeLines(facts)).toEqual([
    expect.stringContaining(
      `RevenueCat is CONNECTED via api_key (project "Tides") but returned no data for this brief — never synced; last error: "${'x'.repeat(120)}". Tell`,
    ),
  ]);
});

test('paywalls tell of themselves, not of the whole app', () => {
  const money = (key: string, value: number | null) => ({
    ...{ key, chart: key, name: key, description: '' },
    value:
      value === null
        ? { type: 'error' as const, value: 'Missing Value' }
        : { type: 'currency' as const, value },
  });
  const statistics = [money('mrr', null), money('activeMrr', 120), money('netProceeds', 900)];
  const paywalls = { applicationId: '5', datePreset: 'last_30_days' as const, statistics };
  const summary = summarizeStatistics(paywalls);
  expect(formatSuperwallSummary(summary).split('\n').slice(1)).toEqual([
    'Application 5 · last 30 days',
    '- Net/gross proceeds: $900.00',
    '- MRR: $120.00',
  ]);
  expect(buildMonetizationFacts({ superwall: summary }).revenueSource).toBe('superwall');
  const sales = { ...ascMetrics, revenue30d: 1000 } as MonetizationInput['ascMetrics'];
  expect(buildMonetizationFacts({ superwall: summary, ascMetrics: sales })).toMatchObject({
    revenueSource: 'asc',
    mrrSource: 'superwall',
  });
  const android = { ...paywalls, applicationId: '6', statistics: [money('netProceeds', 50)] };
  expect(summarizeStatistics(addedUp([paywalls, android]))).toMatchObject({
    ...{ applicationId: '5, 6', proceeds: 950, mrr: 120 },
  });
  const nothing = summarizeStatistics({ ...paywalls, statistics: [money('mrr', null)] });
  expect(formatSuperwallSummary(nothing)).toBe('');
});

test('what the other store earns is missing until it is read', () => {
  const sibling = { appId: '1', storeAppId: 'com.tides', appName: 'Tides' };
  const play = { ...sibling, platform: 'google', metrics: null } as const;
  const facts = buildMonetizationFacts({ subscriptionMetrics, siblingPlatform: play });
  expect(facts).toMatchObject({ siblingRevenueMissing: true, siblingPlatformLabel: 'Google Play' });
  expect(formatMrrScopeLines(facts).join('\n')).toContain('Google Play revenue is NOT connected');
  expect(describeRevenueScopeForGoals(facts)).toContain('real progress is HIGHER');
  const apple = { ...sibling, platform: 'apple', metrics: null } as const;
  expect(buildMonetizationFacts({ siblingPlatform: apple }).siblingRevenueMissing).toBe(false);
});

test('an app with subscribers sells subscriptions, whatever its store page shows', () => {
  const catalog = { model: 'free_no_iap', hasFreeTrial: false } as PricingSignal['catalog'];
  const input = { pricing: { ...pricing, catalog } };
  expect(buildMonetizationFacts(input).model).toBe('free_no_iap');
  expect(buildMonetizationFacts({ ...input, subscriptionMetrics }).model).toBe('free_subscription');
});
