/** App Store subscriptions over a window of days: recurring revenue, subscribers, churn. */

import type { SubscriptionMetricsPayload } from '#bridge/local-data.ts';
import {
  type AscSubscriptionDailyRow,
  buildSubscriptionMetrics,
} from '#integrations/app-store-connect/metrics-views.ts';
import { readStore, windowOf } from '#main/databases/store-reader.ts';
import { readMissingDays } from '#main/datasets/missing-days.ts';

const TABLE = 'asc_subscription_metrics_daily';

export function getSubscriptionMetricsPayload(query: {
  appId?: string;
  from?: string;
  to?: string;
}): SubscriptionMetricsPayload {
  const { from, to } = windowOf(query);
  const { appId = '' } = query;
  const found = readStore('app_store_connect', (store) => {
    if (!store.has(TABLE)) return null;
    const rows = store.all<AscSubscriptionDailyRow>(
      `SELECT * FROM ${TABLE}
       WHERE metric_date BETWEEN :from AND :to AND (:appId = '' OR app_apple_id = :appId)
       ORDER BY metric_date`,
      { from, to, appId },
    );
    return { rows, missing: readMissingDays(store, [TABLE], { appId, from, to }) };
  });
  const { rows, missing } = found ?? { rows: [], missing: [] };
  return {
    ...buildSubscriptionMetrics({ from, to, appId: query.appId, rows }),
    missing,
    source: 'connector-cache',
    // The table is there, even when the window holds no day of it.
    cacheAvailable: found !== null,
  };
}
