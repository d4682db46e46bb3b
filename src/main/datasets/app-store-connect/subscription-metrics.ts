/** App Store subscriptions over a window of days: recurring revenue, subscribers, churn. */

import type { SubscriptionMetricsPayload } from '#bridge/local-data.ts';
import { addDays } from '#common/days.ts';
import { isTold } from '#common/missing-days.ts';
import { knownPartOf, overlapOf, type PeriodQuery, periodOf } from '#common/periods.ts';
import {
  type AscSubscriptionDailyRow,
  buildSubscriptionMetrics,
} from '#integrations/app-store-connect/metrics-views.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import { readStore } from '#main/databases/store-reader.ts';
import { readMissingDays } from '#main/datasets/missing-days.ts';

const TABLE = 'asc_subscription_metrics_daily';

const NOTHING = { days: null, asked: null, rows: [], missing: [] };

export function getSubscriptionMetricsPayload({
  appId = '',
  ...query
}: PeriodQuery & { appId?: string }): SubscriptionMetricsPayload {
  const found = readStore('app_store_connect', (store) => {
    if (!store.has(TABLE)) return null;
    const known = knownDaysIn(store, TABLE);
    const asked = known && knownPartOf(known, periodOf(query));
    const days = asked && overlapOf(known, asked);
    const rows = days
      ? store.all<AscSubscriptionDailyRow>(
          `SELECT * FROM ${TABLE}
           WHERE metric_date BETWEEN :from AND :to AND (:appId = '' OR app_apple_id = :appId)
           ORDER BY metric_date`,
          { from: addDays(days.from, -1), to: days.to, appId },
        )
      : [];
    return { days, asked, rows, missing: readMissingDays(store, [TABLE], { appId, days }) };
  });
  const { days, asked, rows, missing } = found ?? NOTHING;
  const { from, to } = asked ?? { from: '', to: '' };
  return {
    ...buildSubscriptionMetrics({
      from,
      to,
      appId: appId || null,
      rows,
      isKnown: isTold(TABLE, days, missing),
    }),
    missing,
    source: 'connector-cache',
    // The table is there, even when the window holds no day of it.
    cacheAvailable: found !== null,
  };
}
