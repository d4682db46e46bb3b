/** App Store subscriptions over a window of days: recurring revenue, subscribers, churn. */

import type { SubscriptionMetricsPayload } from '#bridge/local-data.ts';
import {
  type AscSubscriptionDailyRow,
  buildSubscriptionMetrics,
} from '#integrations/app-store-connect/metrics-views.ts';
import { readStore, windowOf } from './store-reader.ts';

export function getSubscriptionMetricsPayload(query: {
  appId?: string;
  from?: string;
  to?: string;
}): SubscriptionMetricsPayload {
  const { appId } = query;
  const { from, to } = windowOf(query);
  const rows = readStore('app_store_connect', (store) =>
    store.has('asc_subscription_metrics_daily')
      ? store.all<AscSubscriptionDailyRow>(
          `SELECT * FROM asc_subscription_metrics_daily
           WHERE metric_date BETWEEN ? AND ? AND (? = '' OR app_apple_id = ?)
           ORDER BY metric_date`,
          from,
          to,
          appId ?? '',
          appId ?? '',
        )
      : null,
  );
  return {
    ...buildSubscriptionMetrics({ from, to, appId, rows: rows ?? [] }),
    source: 'connector-cache',
    // The table is there, even when the window holds no day of it.
    cacheAvailable: rows !== null,
  };
}
