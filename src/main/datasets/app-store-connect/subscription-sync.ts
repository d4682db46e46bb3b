/** Recurring revenue, subscribers and what happened to them, per App Store app and day. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { pMap } from '#common/p-map.ts';
import { outcomeOfFailure } from '#integrations/app-store-connect/client/day-outcome.ts';
import { downloadDailyReport } from '#integrations/app-store-connect/client/reports.ts';
import { readSubscriptionDay } from '#integrations/app-store-connect/subscription-reports.ts';
import { SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { syncDays } from '#main/datasets/sync-days.ts';
import { DATE_CONCURRENCY, requireAscCreds, requireVendorNumber } from '../sync-engine.ts';
import { inAppleWords } from './failure-words.ts';
import { daysToAsk, noteReadDays } from './read-reports.ts';
import {
  noteMissingAscDays,
  readAscSubscriptionMetrics,
  replaceAscSubscriptionMetricsForDates,
} from './rows.ts';

type AscSubscriptionSummary = {
  ok: boolean;
  days: number;
  from: string;
  to: string;
  rows: number;
  apps: number;
  errorsSample: string[];
  failures: SyncFailure[];
};

export async function syncAscSubscriptionMetrics({
  days: asked,
  download = downloadDailyReport,
}: {
  days?: number;
  download?: typeof downloadDailyReport;
} = {}): Promise<AscSubscriptionSummary> {
  const credentials = await requireAscCreds();
  const vendorNumber = await requireVendorNumber();
  const { dates: wanted, ...window } = syncDays(asked, 90);
  const report = { name: 'subscriptions', vendorNumber } as const;
  const dates = daysToAsk(report, wanted);
  const errors = new SyncErrors();
  const unpriced = new SyncErrors();
  const dayRead = countProgress('Recurring revenue', dates.length, 'day');
  const days = await pMap(dates, DATE_CONCURRENCY, async (date) => {
    try {
      const rows = await readSubscriptionDay(date, {
        read: (day, type) => download(credentials, vendorNumber, day, type),
        isKnown: (day) => readAscSubscriptionMetrics(day, day).length > 0,
        onUnpriced: (day, error) => unpriced.add(day, error),
      });
      return { date, rows };
    } catch (error) {
      const outcome = outcomeOfFailure(date, error);
      if (outcome.status === 'error') errors.add(date, error);
      return { date, rows: null };
    } finally {
      dayRead();
    }
  });
  const rows = days.flatMap((day) => day.rows ?? []);
  const fetched = days.flatMap((day) => (day.rows ? [day.date] : []));
  replaceAscSubscriptionMetricsForDates(fetched, rows);
  noteReadDays(
    report,
    fetched.filter((date) => !unpriced.failed.has(date)),
  );
  const missing = [...errors.failed.keys()].map((day) => ({ appId: '', day }));
  noteMissingAscDays('asc_subscription_metrics_daily', window.from, missing);
  return {
    ok: errors.failed.size === 0,
    ...window,
    rows: rows.length,
    apps: new Set(rows.map((row) => row.app_apple_id)).size,
    errorsSample: errors.sample,
    failures: [
      ...errors.failures((days) => `Subscriptions of ${counted(days.length, 'day')}`, inAppleWords),
      ...unpriced.failures(
        (days) => `Recurring revenue of ${counted(days.length, 'day')}`,
        inAppleWords,
      ),
    ],
  };
}
