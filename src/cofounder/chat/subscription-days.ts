/** An app's subscription business over some days. */

import { monthlyChurnPct } from '#common/churn.ts';
import type { MissingDays } from '#common/missing-days.ts';
import { rounded } from '#common/rounded.ts';
import {
  averageChurn,
  type SubscriptionDay,
  subscriptionTotals,
} from '#integrations/app-store-connect/subscription-totals.ts';

/** The rows come newest first, and end with the day before the first. */
export function summarizeSubscriptionDays(
  all: readonly SubscriptionDay[],
  first: string,
  missing: readonly MissingDays[] = [],
) {
  const rows = all.filter(({ metric_date: day }) => day >= first);
  const [newest] = rows;
  if (!newest) {
    return {
      note: "No subscription metrics in this window — app may not have any IAP/subscriptions, or sync hasn't run yet.",
      series: [],
    };
  }
  const { netSubscribers, ...totals } = subscriptionTotals(all, first, missing);
  // A day whose exchange rates could not be had has counts only.
  const priced = rows.find(({ mrr_usd }) => mrr_usd !== null);
  return {
    latest: {
      date: newest.metric_date,
      mrrUsd: priced?.mrr_usd ?? null,
      arpuUsd: priced?.arpu_usd ?? null,
      payingSubscribers: newest.paying_subscribers ?? 0,
    },
    totals: {
      ...totals,
      netSubs: netSubscribers,
      churnPctPerMonth: monthlyChurnPct(averageChurn(rows)),
      trialConversionPct:
        totals.trialStarts > 0
          ? rounded((totals.trialConversions / totals.trialStarts) * 100, 2)
          : null,
    },
    series: rows.map((row) => ({
      date: row.metric_date,
      mrrUsd: row.mrr_usd ?? null,
      payingSubs: row.paying_subscribers ?? 0,
      new: row.new_subscriptions ?? 0,
      canceled: row.canceled_subscriptions ?? 0,
      trialStarts: row.trial_starts ?? 0,
      trialConversions: row.trial_conversions ?? 0,
      churnPctOfDay: row.churn_rate == null ? null : rounded(row.churn_rate * 100, 2),
    })),
  };
}
