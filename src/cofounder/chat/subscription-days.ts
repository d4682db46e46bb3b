/** An app's subscription business over some days. */

import { rounded } from '#common/rounded.ts';

type Count =
  | 'paying_subscribers'
  | 'new_subscriptions'
  | 'canceled_subscriptions'
  | 'refunded_subscriptions'
  | 'reactivated_subscriptions'
  | 'trial_starts'
  | 'trial_conversions'
  | 'expired_subscriptions'
  | 'billing_retries';

export type SubscriptionDay = { metric_date: string } & Partial<
  Record<Count | 'mrr_usd' | 'arpu_usd' | 'churn_rate', number | null>
>;

/** The rows come newest first. */
export function summarizeSubscriptionDays(rows: readonly SubscriptionDay[]) {
  const [newest] = rows;
  if (!newest) {
    return {
      note: "No subscription metrics in this window — app may not have any IAP/subscriptions, or sync hasn't run yet.",
      series: [],
    };
  }
  const sum = (column: Count) => rows.reduce((total, row) => total + Number(row[column] ?? 0), 0);
  const totals = {
    newSubscriptions: sum('new_subscriptions'),
    canceledSubscriptions: sum('canceled_subscriptions'),
    refundedSubscriptions: sum('refunded_subscriptions'),
    reactivatedSubscriptions: sum('reactivated_subscriptions'),
    trialStarts: sum('trial_starts'),
    trialConversions: sum('trial_conversions'),
    expiredSubscriptions: sum('expired_subscriptions'),
    billingRetries: sum('billing_retries'),
  };
  return {
    latest: {
      date: newest.metric_date,
      mrrUsd: Number(newest.mrr_usd ?? 0),
      arpuUsd: Number(newest.arpu_usd ?? 0),
      payingSubscribers: newest.paying_subscribers ?? 0,
      churnRate: newest.churn_rate ?? null,
    },
    totals: {
      ...totals,
      netSubs:
        totals.newSubscriptions +
        totals.reactivatedSubscriptions -
        totals.canceledSubscriptions -
        totals.expiredSubscriptions,
      trialConversionPct:
        totals.trialStarts > 0
          ? rounded((totals.trialConversions / totals.trialStarts) * 100, 2)
          : null,
    },
    series: rows.map((row) => ({
      date: row.metric_date,
      mrrUsd: Number(row.mrr_usd ?? 0),
      payingSubs: row.paying_subscribers ?? 0,
      new: row.new_subscriptions ?? 0,
      canceled: row.canceled_subscriptions ?? 0,
      trialStarts: row.trial_starts ?? 0,
      trialConversions: row.trial_conversions ?? 0,
      churn: row.churn_rate ?? null,
    })),
  };
}
