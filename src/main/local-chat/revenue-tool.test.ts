import { expect, test } from 'vitest';
import type { SubscriptionMetricsPayload } from '#bridge/local-data.ts';
import type { RevenueCatRevenuePayload, RevenueCatTransaction } from '#bridge/revenue.ts';
import { aggregateRevenueCatSubsByCountry, formatRevenueToolAnswer } from './revenue-tool.ts';

const days = { from: '2026-01-01', to: '2026-01-31' };

const subscribers = (paying_subscribers: number) =>
  ({
    ...days,
    totals: {
      paying_subscribers,
      mrr_usd: 1234,
      arr_usd: null,
      avg_churn_rate: 0.05,
      monthly_churn_rate: 0.7854,
      trial_conversion_rate: 0.4,
    },
  }) as SubscriptionMetricsPayload;

const payment = (country: string | null, customerId: string, more = {}) =>
  ({
    kind: 'subscription',
    type: 'renewal',
    status: 'active',
    expiresAt: null,
    country,
    customerId,
    ...more,
  }) as RevenueCatTransaction;

const revenueCat = (more: Partial<RevenueCatRevenuePayload> = {}) =>
  ({
    ...days,
    currency: 'USD',
    totals: { revenue: 0, rows: 0, segments: 0 },
    projects: [{ projectId: 'p', projectName: 'Tide' }],
    projectId: 'p',
    overviewMetrics: [{ metricId: 'active_subscriptions', value: 7 }],
    transactions: [],
    customers: [],
    ...more,
  }) as unknown as RevenueCatRevenuePayload;

const both = { subscriptions: subscribers(90), revenueCat: revenueCat() };

test.each([
  ['How many subscribers?', both, ['**90 paying subscribers**', 'rows are still empty'], ['churn']],
  [
    'How many subscribers?',
    { subscriptions: subscribers(0), revenueCat: null },
    ['**no paying subscribers**', '| MRR, App Store proceeds | $1.23K |'],
    ['meaningful', 'churn'],
  ],
  [
    'How many subscribers?',
    { subscriptions: null, revenueCat: revenueCat() },
    ['**7 paying subscribers**'],
    ['| MRR'],
  ],
  [
    'MRR please',
    both,
    [
      '### Subscriptions & revenue',
      '| Churn a month | 78.5% |',
      '#### RevenueCat',
      '| Project | Tide |',
    ],
    [],
  ],
  ['MRR please', { subscriptions: subscribers(0), revenueCat: null }, ['meaningful'], ['churn |']],
  [
    'Aboneler ülkeye göre',
    { ...both, revenueCat: revenueCat({ transactions: [payment('de', 'a')] }) },
    ['**90 abone**', '| DE | 1 |', '| **Toplam** | **1** |', 'ülkesi biliniyor'],
    ['#### RevenueCat'],
  ],
  [
    'Subscribers by country',
    { subscriptions: subscribers(90), revenueCat: null },
    ['**90 paying subscribers**', 'No local RevenueCat cache for country breakdown'],
    ['breakdown by country below'],
  ],
  [
    'Revenue?',
    { subscriptions: null, revenueCat: null },
    ['No local RevenueCat/subscription cache'],
    [],
  ],
])('"%s" with %o', (prompt, found, said, unsaid) => {
  const answer = formatRevenueToolAnswer(prompt, 'Tidewatch', found);
  for (const text of said) expect(answer).toContain(text);
  for (const text of unsaid) expect(answer).not.toContain(text);
});

test('whoever asks what they made reads first what came in, and what the stores leave', () => {
  const chartSeries = { proceeds: [{ metricDate: '2026-01-02', value: 850 }] };
  const totals = { revenue: 1000, rows: 1, segments: 0 };
  const found = { ...both, revenueCat: revenueCat({ totals, chartSeries }) };
  const answer = formatRevenueToolAnswer('How much did I make last month?', 'Tidewatch', found);
  expect(
    answer
      .split('\n')
      .filter((line) => line.startsWith('| '))
      .slice(2, 4),
  ).toEqual(['| Revenue | USD 1K |', '| What the stores leave of it | USD 850 |']);
});

test('paying subscribers count by country, or every customer where nobody pays', () => {
  const trials = [payment('de', 'x', { type: 'trial' }), payment('fr', 'y', { expiresAt: 1 })];
  const customers = [
    { country: 'us', customerId: '1' },
    { country: null, customerId: '2' },
    { country: 'US ', customerId: '3' },
  ] as RevenueCatRevenuePayload['customers'];
  const countriesOf = (transactions: RevenueCatTransaction[]) =>
    aggregateRevenueCatSubsByCountry({ transactions, customers }).map((row) => Object.values(row));
  const paid = [payment('se', 'a'), payment('SE', 'a'), payment('at', 'b'), ...trials];
  expect(countriesOf(paid)).toEqual([
    ['AT', 1],
    ['SE', 1],
  ]);
  expect(countriesOf(trials)).toEqual([
    ['US', 2],
    ['—', 1],
  ]);
});
