/** Everything that App Store Connect tells of the user's apps, in three steps. */

import type { SyncFailure } from '#bridge/sync.ts';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { downloadDailyReport } from '#integrations/app-store-connect/client/reports.ts';
import { failureOf } from '#main/datasets/failures.ts';
import type { RunSync } from '#main/datasets/syncs.ts';
import { syncAscAnalytics } from './analytics-sync.ts';
import { inAppleWords } from './failure-words.ts';
import { newestSalesDay } from './rows.ts';
import { syncAscMetrics } from './sales-sync.ts';
import { syncAscSubscriptionMetrics } from './subscription-sync.ts';

const USUAL_DAYS = 90;

/** After a longer absence all days since, as far back as Apple keeps them. */
function daysToSync(): number {
  const yesterday = isoDaysAgo(1);
  return Math.max(USUAL_DAYS, daysBetween(newestSalesDay() ?? yesterday, yesterday).length);
}

/** Without sales there is nothing to show; the other two may fail alone. */
export const syncAppStoreConnect: RunSync = async () => {
  const window = { days: daysToSync() };
  const download = askingOnce();
  const sales = await syncAscMetrics({ ...window, download }).catch((error) => {
    throw new Error(inAppleWords(error), { cause: error });
  });
  const subscriptions = await syncAscSubscriptionMetrics({ ...window, download }).catch(
    failedStep('Subscriptions'),
  );
  const visits = await syncAscAnalytics(window).catch(failedStep('Impressions and page views'));
  const steps = [sales, subscriptions, visits];
  return {
    rows: steps.reduce((sum, { rows }) => sum + rows, 0),
    failures: steps.flatMap(({ failures }) => failures),
    message: `Synced the App Store figures of ${sales.days} days.`,
    // As with a mistyped vendor number: visits come all the same, but must not pass for "no sales".
    hasFailed: sales.sales.error > 0 && sales.sales.ok + sales.sales.empty === 0,
  };
};

/** Two steps read the subscriptions of each day. */
function askingOnce(): typeof downloadDailyReport {
  const reports = new Map<string, Promise<Buffer>>();
  return (credentials, vendorNumber, date, type) => {
    const ask = () => downloadDailyReport(credentials, vendorNumber, date, type);
    return type === 'SUBSCRIPTION' ? reports.getOrInsertComputed(date, ask) : ask();
  };
}

const failedStep = (name: string) => (error: unknown) => {
  const { message, kind } = failureOf(error, inAppleWords);
  const failures: SyncFailure[] = [{ message: `${name}: ${message}`, kind }];
  return { rows: 0, failures };
};
