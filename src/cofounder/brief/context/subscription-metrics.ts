/** An App Store app's subscription business over the last 30 days. */

import type { TableRow } from '#common/database.ts';
import { addDays } from '#common/days.ts';
import { medianOf } from '#common/figures.ts';
import type { MissingDays } from '#common/missing-days.ts';
import { newestDays } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { timeDaysAgo } from '#common/times.ts';
import {
  averageChurn,
  subscriptionTotals,
} from '#integrations/app-store-connect/subscription-totals.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { readMissingDays } from '#server/missing-days.ts';
import { optional } from '#server/optional.ts';
import type { SubscriptionMetricsSummary } from './collected-records.ts';

const TABLE = 'asc_subscription_metrics_daily';
const WINDOW_DAYS = 30;
const SERIES_DAYS = 7;
const RECENT_EVENTS_DAYS = 14;
const RECENT_EVENTS_LIMIT = 20;

type Day = Omit<TableRow<typeof TABLE>, 'user_id' | 'app_apple_id'>;

/** Of its newest month. Null for an app without subscription figures. */
export async function collectSubscriptionMetrics(target: {
  ownerEmail: string;
  appId: string;
  /** Under which the account's day figures are kept. */
  userId: string;
}): Promise<SubscriptionMetricsSummary | null> {
  const { ownerEmail, appId, userId } = target;
  const owner = { user_id: userId, app_apple_id: appId };
  const known = await knownDaysIn(TABLE, owner);
  if (!known) return null;
  const { from } = newestDays(known, WINDOW_DAYS);
  const [{ data: days }, missing] = await Promise.all([
    supabase
      .from(TABLE)
      .select(
        'metric_date, mrr_usd, arpu_usd, paying_subscribers, new_subscriptions, canceled_subscriptions, refunded_subscriptions, reactivated_subscriptions, trial_starts, trial_conversions, expired_subscriptions, billing_retries, churn_rate',
      )
      .match(owner)
      .gte('metric_date', addDays(from, -1))
      .order('metric_date'),
    readMissingDays({ userId, appId, tables: [TABLE], from, to: known.to }),
  ]);
  const summary = summaryOf(days, from, missing);
  if (!summary) return null;
  const events = loadRecentSubscriptionEvents(ownerEmail, appId);
  return { ...summary, recentEvents: await optional('subscription events', [], events) };
}

/** Newest first. */
async function loadRecentSubscriptionEvents(
  ownerEmail: string,
  appId: string,
): Promise<SubscriptionMetricsSummary['recentEvents']> {
  const { data } = await supabase
    .from('asc_subscription_events')
    .select('occurred_at, notification_type, subtype, product_id, price_cents, storefront')
    .eq('owner_email', ownerEmail)
    .eq('apple_app_id', appId)
    .gte('occurred_at', timeDaysAgo(RECENT_EVENTS_DAYS))
    .order('occurred_at', { ascending: false })
    .limit(RECENT_EVENTS_LIMIT);
  return data.map((event) => ({
    occurredAt: event.occurred_at,
    notificationType: event.notification_type,
    subtype: event.subtype,
    productId: event.product_id,
    priceUsd: event.price_cents === null ? null : rounded(event.price_cents / 100, 2),
    storefront: event.storefront,
  }));
}

/** The rows come oldest first, and begin with the day before the first. */
function summaryOf(
  rows: readonly Day[],
  first: string,
  missing: MissingDays[],
): Omit<SubscriptionMetricsSummary, 'recentEvents'> | null {
  const days = rows.filter((day) => day.metric_date >= first);
  const [oldest, newest] = [days[0], days.at(-1)];
  if (!oldest || !newest) return null;
  // A day whose exchange rates could not be had has counts only.
  const priced = rows.filter((day) => day.mrr_usd !== null);
  const mrrUsd = priced.at(-1)?.mrr_usd ?? 0;
  const oldestMrr = priced[0]?.mrr_usd ?? 0;
  const totals = subscriptionTotals(rows, first, missing);
  const { trialStarts, trialConversions } = totals;
  return {
    latestDate: newest.metric_date,
    windowDays: WINDOW_DAYS,
    missing,
    mrrUsd: rounded(mrrUsd, 2),
    mrrDeltaPct: oldestMrr > 0 ? rounded((mrrUsd - oldestMrr) / oldestMrr, 4) : 0,
    arrUsd: rounded(mrrUsd * 12, 2),
    payingSubscribers: newest.paying_subscribers ?? 0,
    arpuUsd: rounded(priced.at(-1)?.arpu_usd ?? 0, 4),
    churnRateLatest: newest.churn_rate,
    avgChurnPct30d: averageChurn(days),
    usualChurn: medianOf(days.flatMap(({ churn_rate: rate }) => rate ?? [])) || null,
    totals30d: {
      ...totals,
      trialConversionPct: trialStarts > 0 ? rounded(trialConversions / trialStarts, 4) : null,
    },
    series7d: days.slice(-SERIES_DAYS).map((day) => ({
      date: day.metric_date,
      mrrUsd: rounded(day.mrr_usd ?? 0, 2),
      payingSubscribers: day.paying_subscribers ?? 0,
      churnRate: day.churn_rate,
      newSubscriptions: day.new_subscriptions ?? 0,
      canceledSubscriptions: day.canceled_subscriptions ?? 0,
    })),
  };
}
