import { expect, test } from 'vitest';
import { applyBriefingGuards, sanitizeBriefingMarkdown } from './briefing-guards.ts';
import type { CatalogProduct } from './collected-records.ts';
import { scrubInternalIds } from './internal-ids.ts';
import { buildMonetizationFacts, type MonetizationFacts } from './monetization-facts.ts';

const nothingKnown = buildMonetizationFacts({});
const earning = { hasPayingSubscribers: true, payingSubscribers: 7, mrrUsd: 12.34 };
const appStoreMrr = { mrrSource: 'asc', mrrUsd: 12.34 } as const;
const plan = (more: Partial<CatalogProduct>): CatalogProduct => ({
  name: 'Pro',
  productId: null,
  kind: 'auto_renewable',
  period: 'monthly',
  price: 5,
  currency: 'USD',
  introOffer: null,
  state: null,
  ...more,
});
const withTrial: Partial<MonetizationFacts> = {
  hasFreeTrial: true,
  catalog: {
    model: 'free_subscription',
    appPrice: 0,
    hasFreeTrial: true,
    products: [plan({}), plan({ name: 'Plus', period: 'yearly', introOffer: undefined })],
    source: 'asc',
    ascAccess: 'ok',
  },
};

test.each<[Partial<MonetizationFacts>, string, string]>([
  [{}, 'Up:\n• icon GAP 12\n2. GAP\nMind the GAP', 'Up:\nMind the GAP'],
  [{}, 'Ad spend is flat vs last week', 'Ad spend is flat vs last week'],
  [{}, 'The app has no in-app purchases.', 'The app has no in-app purchases.'],
  [earning, 'The app has no in-app purchases.', 'monetization is active (ASC).'],
  [earning, 'It has no IAPs or trials.', 'It has no IAPs or trials.'],
  [
    earning,
    'Zero trial starts, a red flag! Fix it. Go',
    '0 trial starts in 30d — 7 paying subs, MRR ~$12.34 (monetization active, trials may be off). Go',
  ],
  [{ model: 'free_subscription' }, 'It is an upfront purchase', 'It is a subscription'],
  [{ model: 'free_subscription' }, 'A pay-once app', 'A subscription app'],
  [{ model: 'mixed' }, 'People who pay once for Lifetime', 'People who pay once for Lifetime'],
  [{ model: 'free_iap' }, 'An upfront purchase', 'An upfront purchase'],
  [
    withTrial,
    'It has no free trial. Pro has one.',
    'It has free trial already configured. Pro has one.',
  ],
  [withTrial, 'The monthly plan has no free trial.', 'The monthly plan has no free trial.'],
  [
    withTrial,
    'The yearly plan lacks a free trial.',
    'The yearly plan free trial already configured.',
  ],
  [withTrial, 'There were no trials started.', 'There were no trials started.'],
  [{ lowSampleRevenue: true }, 'Revenue is collapsing', 'revenue down (low sample)'],
  [
    { lowSampleDownloads: true },
    "A huge spike.\n- the page isn't converting",
    'A small uptick.\n- Too early to read conversion',
  ],
  [
    { lowSampleDownloads: true, newCustomers28d: 500 },
    "The page isn't converting",
    "The page isn't converting",
  ],
  [
    { payingSubscribers: 7, ascSalesSubscriptionsSnapshot: 9 },
    '9 subs, 19 subs, 9 subscribers',
    '7 paying subs (ASC subscription metrics), 19 subs, 9 subscribers',
  ],
  [{ payingSubscribers: 9, ascSalesSubscriptionsSnapshot: 9 }, '9 subs', '9 subs'],
  [
    { rcConnected: true, rcConnectedNoData: true },
    'Connect RevenueCat',
    'let the existing RevenueCat connection finish syncing',
  ],
])('facts %# turn a phrase into what they prove', (facts, text, expected) => {
  expect(sanitizeBriefingMarkdown(text, { ...nothingKnown, ...facts })).toBe(expected);
});

test.each([
  ['MRR is ~$12.34', true],
  ['MRR $12', true],
  ['MRR: $12.9', true],
  ['MRR **$12.34**', true],
  ['net MRR $12.34', false],
  ['**net** MRR $12.34', false],
  ['MRR $123', false],
  ['MRR $12,500', false],
  ['MRR $12.34 (iOS)', false],
])("%j is the App Store's part alone: %s", (text, isPart) => {
  const facts = { ...nothingKnown, ...appStoreMrr };
  const guarded = sanitizeBriefingMarkdown(text, facts);
  expect(guarded).toBe(isPart ? 'App Store net MRR $12.34' : text);
});

test('ids become words', () => {
  const labels = new Map([['ab12cd', 'Ratings drive rank']]);
  const scrub = (text: string) => scrubInternalIds(text, labels);
  expect(scrub('It holds (HYP-00ff00).')).toBe('It holds.');
  expect(scrub('HYP-AB12CD stands.')).toBe('the "Ratings drive rank" hypothesis stands.');
  expect(scrub('HYP-00ff00 and EXP-11aa11 run')).toBe('two open hypotheses run');
  expect(scrub('See the EXP-11aa11 experiment')).toBe('See the experiment');
  expect(scrub('HYP-00ff0, HYP-00ff00a')).toBe('HYP-00ff0, HYP-00ff00a');
  expect(scrub('Angry [reviewId=9a-1], sure (HIGH)\n(LOW) next')).toBe('Angry, sure\n next');
});

test('every text that the owner reads is guarded, and nothing else changes', () => {
  const before = 'Revenue crashed';
  const after = 'revenue down (low sample)';
  const report = (text: string) => ({
    headline: before,
    briefingMarkdown: text,
    highlights: [{ title: text, detail: text, impact: 'positive' }],
    prioritizedActions: [{ action: 'a', rationale: text, estimatedImpact: text }],
  });
  const facts = { ...nothingKnown, lowSampleRevenue: true };
  const counters = {};
  expect(applyBriefingGuards(report(before), facts, counters)).toEqual(report(after));
  expect(counters).toEqual({ dramatic_low_sample: 5 });
  const empty = { headline: before, highlights: [] };
  expect(applyBriefingGuards(empty, facts)).toEqual(empty);
});
