import { beforeEach, expect, test } from 'vitest';
import { spanInWords } from '#common/day-span.ts';
import { isoDaysAgo } from '#common/days.ts';
import { testDatabase } from '#server/database/test-database.ts';
import type { RevenueCatSummary } from './collected-records.ts';
import { computeRetention, detectChurnCrisis, formatRetentionForContext } from './retention.ts';
import { collectSubscriptionMetrics } from './subscription-metrics.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const target = {
  ownerEmail: 'maya@lanternrow.example',
  appId: '1600204000',
  userId: '00000000-0000-4000-8000-000000000001',
};
const revenueCat: RevenueCatSummary = {
  metrics: [{ id: 'active_subscriptions', name: 'Active', value: 130.4 }],
  revenue7d: null,
  activeSubscriptions: null,
  churnRatePct: 6,
  avgChurnPct30d: null,
  monthlyChurnPct: null,
  trialConversionPct: 40,
  netSubscribers30d: null,
};

test('a month of subscriptions in one record, and what it says of retention', async () => {
  expect(await collectSubscriptionMetrics(target)).toBeNull();
  const day = (daysAgo: number, figures: object) => ({
    user_id: target.userId,
    app_apple_id: target.appId,
    metric_date: isoDaysAgo(daysAgo),
    mrr_usd: 400,
    arpu_usd: 4,
    paying_subscribers: 100,
    new_subscriptions: 0,
    canceled_subscriptions: 0,
    reactivated_subscriptions: 0,
    trial_starts: 0,
    trial_conversions: 0,
    churn_rate: 0,
    ...figures,
  });
  await client
    .from('asc_subscription_metrics_daily')
    .insert([
      day(31, { mrr_usd: 360, paying_subscribers: 90 }),
      day(3, { new_subscriptions: 6, trial_starts: 3, trial_conversions: 1 }),
      day(2, { canceled_subscriptions: 4, reactivated_subscriptions: 1 }),
      day(1, { mrr_usd: 450, churn_rate: 0.04 }),
    ]);
  await client.from('asc_subscription_events').insert({
    owner_email: target.ownerEmail,
    apple_app_id: target.appId,
    occurred_at: `${isoDaysAgo(2)}T10:00:00Z`,
    notification_type: 'DID_RENEW',
    price_cents: 999,
  });

  const metrics = await collectSubscriptionMetrics(target);
  expect(metrics).toMatchObject({
    latestDate: isoDaysAgo(1),
    mrrUsd: 450,
    mrrDeltaPct: 0.25,
    arrUsd: 5400,
    churnRateLatest: 0.04,
    avgChurnPct30d: 0.013333,
    totals30d: { netSubscribers: 10, trialConversionPct: 0.3333 },
    series7d: [{}, {}, { mrrUsd: 450 }],
    recentEvents: [{ notificationType: 'DID_RENEW', priceUsd: 9.99 }],
  });

  // RevenueCat has no average to hold its churn against, so the App Store's pair stands.
  const retention = computeRetention(metrics, revenueCat);
  expect(retention).toMatchObject({
    source: 'blend',
    churnRatePct: 4,
    avgChurnPct30d: 1.33,
    monthlyChurnPct: 33.1,
    trialConversionPct: 33.33,
    payingSubscribers: 130,
    resubscribeRatePct: 25,
    churnCrisisSeverity: 'elevated',
  });
  expect(formatRetentionForContext(retention, true)).toContain('propose a winback `lifecycle_');
  expect(formatRetentionForContext(retention, false)).not.toContain('lifecycle_campaign');
  expect(formatRetentionForContext(retention, true)).toContain(
    `### 🚨 CHURN SPIKE (ELEVATED)\n4.0% of the subscribers left on ${spanInWords({ from: isoDaysAgo(1), to: isoDaysAgo(1) })}, 3.0 times as many as on a usual day (1.3%). 130 are paying.\nTreat`,
  );
  expect(retention).toMatchObject({ voluntaryChurn30d: 4, involuntaryChurn30d: 0 });
  await client.from('missing_days').insert({
    ...{ user_id: target.userId, app_id: '', metric_date: isoDaysAgo(9) },
    source_table: 'asc_subscription_metrics_daily',
  });
  const withGap = computeRetention(await collectSubscriptionMetrics(target), revenueCat);
  expect(withGap).toMatchObject({
    ...{ resubscribeRatePct: 25, netSubscribers30d: 10 },
    ...{ voluntaryChurn30d: null, involuntaryChurn30d: null, refunds30d: null },
  });
  const stopped = metrics && { ...metrics, latestDate: isoDaysAgo(9) };
  expect(computeRetention(stopped, revenueCat)).toMatchObject({ churnCrisisSeverity: null });
});

test('RevenueCat alone knows nothing of why subscribers left', () => {
  const retention = computeRetention(null, revenueCat);
  expect(retention).toMatchObject({ source: 'revenuecat', churnRatePct: 6, refunds30d: null });
  expect(formatRetentionForContext(retention, true).split('\n').slice(2, 5)).toEqual([
    '- Churn: N/A a month | latest day 6.0% | average day N/A (source: revenuecat; RevenueCat is primary when connected)',
    '- Paying subscribers: 130 | net 30d: N/A',
    '- Trial→paid conversion: 40.0%',
  ]);
  const silent = { ...revenueCat, metrics: [], churnRatePct: null, trialConversionPct: null };
  expect(computeRetention(null, silent)).toBeNull();
});

test.each([
  [4, 1, 100, 'critical'],
  [3, 1, 100, 'elevated'],
  [2, 1, 100, 'watch'],
  [1.9, 1, 100, undefined],
  [9, 0, 100, undefined],
  [9, 1, 49, undefined],
  [0.9, 0.1, 100, undefined],
])(
  'churn of %d%% against %d%% among %d: %s',
  (churnRatePct, avgChurnPct30d, payingSubscribers, severity) => {
    const churnDay = isoDaysAgo(1);
    const crisis = detectChurnCrisis({ churnRatePct, churnDay, avgChurnPct30d, payingSubscribers });
    expect(crisis?.severity).toBe(severity);
  },
);

test('a second week of churn is still told against a usual day, not against the first', () => {
  const churnDay = isoDaysAgo(1);
  const churn = { churnRatePct: 2.9, churnDay, avgChurnPct30d: 1.5, usualChurnPct: 0.35 };
  const crisis = detectChurnCrisis({ ...churn, payingSubscribers: 7101 });
  expect(crisis?.severity).toBe('critical');
  expect(crisis?.summary).toContain('8.3 times as many as on a usual day (0.35%)');
});
