/** The syncs that run in a process of their own, by provider and capability. */

import type { LocalSyncRequest, SyncSummary } from '#bridge/sync.ts';
import { errorMessage } from '#common/error-message.ts';
import { APPLE_ADS_MAX_HISTORY_DAYS } from '#integrations/apple-ads/report-rows.ts';
import { syncAscAnalytics } from '#main/connector/app-store-analytics-sync.ts';
import { syncAscMetrics } from '#main/connector/app-store-sales-sync.ts';
import { syncAscSubscriptionMetrics } from '#main/connector/app-store-subscription-sync.ts';
import { syncProfitability } from '#main/connector/apple-ads-sync.ts';
import { syncGooglePlayVitalsLocal } from '#main/connector/google-play-vitals-sync.ts';
import { failed } from '#main/sync-runner.ts';
import { summarizeLocalConnectorCache } from './cache-summary.ts';
import { syncGooglePlayReportsLocal } from './google-play-reports.ts';
import { failureSentence, summarizeSync } from './result-summary.ts';

const APP_STORE_DAYS = 90;
const VITALS_DAYS = 180;

/** The rows of the summary are those that the store holds afterwards, not those that were written. */
export async function runRealLocalSync(input: LocalSyncRequest): Promise<SyncSummary> {
  try {
    const result = await runSyncFunction(input);
    const cache = summarizeLocalConnectorCache(input);
    return result ? summarizeSync(input, result, cache.rowsImported) : cache;
  } catch (error) {
    return failed(failureSentence(input, error));
  }
}

/** Null for a pair that has no sync here. */
async function runSyncFunction({ provider, capability }: LocalSyncRequest): Promise<object | null> {
  switch (`${provider}:${capability}`) {
    case 'app_store_connect:analytics':
      return syncAppStoreConnect();
    case 'apple_search_ads:ads':
    case 'apple_search_ads:profitability':
      return syncProfitability({ days: APPLE_ADS_MAX_HISTORY_DAYS });
    case 'google_play:reports':
      return syncGooglePlayReportsLocal();
    case 'google_play:vitals':
      return syncGooglePlayVitalsLocal({ days: VITALS_DAYS });
    default:
      return null;
  }
}

/** Without sales there is nothing to show; the other two may fail alone. */
async function syncAppStoreConnect(): Promise<object> {
  const window = { days: APP_STORE_DAYS };
  const metrics = await syncAscMetrics(window);
  const subscriptions = await syncAscSubscriptionMetrics(window).catch(failedStep);
  const analytics = await syncAscAnalytics(window).catch(failedStep);
  const daysWithout = metrics.subscriptions.error;
  const errorsSample =
    daysWithout > 0 ? [`The active subscriptions of ${daysWithout} day(s) could not be read`] : [];
  return { metrics, subscriptions, analytics, errorsSample };
}

const failedStep = (error: unknown) => ({ ok: false, error: errorMessage(error) });
