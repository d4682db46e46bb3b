/** An app's subscription business, summed over some days. */

import { addDays } from '#common/days.ts';
import type { MissingDays } from '#common/missing-days.ts';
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

/**
 * Of the days from the first one on. Who pays at its beginning is told by the day before. `missing` are those that
 * could not be read.
 */
export function subscriptionTotals(
  rows: readonly SubscriptionDay[],
  first: string,
  missing: readonly MissingDays[],
) {
  const days = rows.filter(({ metric_date: day }) => day >= first);
  const sum = (column: Count) => days.reduce((total, day) => total + Number(day[column] ?? 0), 0);
  const dayBefore = addDays(first, -1);
  const before = rows.find(({ metric_date: day }) => day === dayBefore)?.paying_subscribers;
  const newest = days.reduce<SubscriptionDay | null>(
    (last, day) => (last && last.metric_date > day.metric_date ? last : day),
    null,
  );
  const now = newest?.paying_subscribers;
  const netSubscribers = now == null || before == null ? null : now - before;
  const gained =
    sum('new_subscriptions') + sum('trial_conversions') + sum('reactivated_subscriptions');
  return {
    newSubscriptions: sum('new_subscriptions'),
    canceledSubscriptions: sum('canceled_subscriptions'),
    refundedSubscriptions: sum('refunded_subscriptions'),
    reactivatedSubscriptions: sum('reactivated_subscriptions'),
    trialStarts: sum('trial_starts'),
    trialConversions: sum('trial_conversions'),
    expiredSubscriptions: sum('expired_subscriptions'),
    billingRetries: sum('billing_retries'),
    /** Null while either end is unknown. */
    netSubscribers,
    /** Who left, whether they cancelled or their payment failed. */
    lostSubscribers:
      netSubscribers === null || missing.length > 0 ? null : Math.max(gained - netSubscribers, 0),
  };
}

/** A day's share, where rows with more subscribers count more. Null while no row knows its own. */
export function averageChurn(
  rows: readonly Pick<SubscriptionDay, 'churn_rate' | 'paying_subscribers'>[],
): number | null {
  const known = rows.filter((row) => row.churn_rate != null);
  if (known.length === 0) return null;
  let [churned, subscribers] = [0, 0];
  for (const { churn_rate: rate, paying_subscribers: paying } of known) {
    churned += Number(rate) * Number(paying ?? 0);
    subscribers += Number(paying ?? 0);
  }
  return subscribers > 0 ? rounded(churned / subscribers, 6) : 0;
}
