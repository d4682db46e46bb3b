/** Keeps the impressions and page views of each App Store app. */

import type { SyncFailure } from '#bridge/sync.ts';
import { isoDaysAgo } from '#common/days.ts';
import { pMap } from '#common/p-map.ts';
import { AppStoreConnectError } from '#integrations/app-store-connect/client/error.ts';
import { isHourNearlySpent } from '#integrations/app-store-connect/client/hourly-limit.ts';
import { listAllAscApps } from '#integrations/app-store-connect/client/resources.ts';
import { readVisits, sumVisits } from '#integrations/app-store-connect/visits.ts';
import { namesOrCount, SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { syncDays } from '#main/datasets/sync-days.ts';
import { APP_CONCURRENCY, requireAscCreds } from '../sync-engine.ts';
import { inAppleWords } from './failure-words.ts';
import { lostVisits, newestVisitsFile, noteVisitsFile } from './read-reports.ts';
import { noteMissingAscDays, replaceAscAnalyticsForDates } from './rows.ts';

export type AscAnalyticsSummary = {
  ok: boolean;
  days: number;
  since: string;
  until: string;
  apps: number;
  dailyRows: number;
  sourceRows: number;
  rows: number;
  errorsSample: string[];
  failures: SyncFailure[];
};

const laterHour = () =>
  new AppStoreConnectError(
    429,
    'ASC_HOUR_NEARLY_SPENT',
    'Apple answers only so many requests an hour. The next sync goes on from here.',
  );

export async function syncAscAnalytics(
  options: { days?: number } = {},
): Promise<AscAnalyticsSummary> {
  const credentials = await requireAscCreds();
  const { days, from, to, dates } = syncDays(options.days, 90);
  const apps = await listAllAscApps(credentials);
  const appIds = apps.map((app) => app.id);
  const nameOf = (appId: string) =>
    String(apps.find(({ id }) => id === appId)?.attributes?.name || appId);
  const errors = new SyncErrors();
  // Apple makes a file a day.
  const due = appIds.flatMap((appId) => {
    const known = newestVisitsFile(appId);
    return known && known >= isoDaysAgo(0) ? [] : [{ appId, known }];
  });
  const appRead = countProgress('Impressions and page views', due.length, 'app');
  const read = await pMap(due, APP_CONCURRENCY, async ({ appId, known }) => {
    try {
      if (isHourNearlySpent(credentials)) throw laterHour();
      return { appId, ...(await readVisits(credentials, appId, from, known)) };
    } catch (error) {
      errors.add(appId, error);
      return { appId, rows: [], processedOn: null, lostDays: [] };
    } finally {
      appRead();
    }
  });
  const { daily, sources } = sumVisits(read.flatMap(({ rows }) => rows));
  // Only the days that the files tell of: a request that was made anew knows nothing of those before.
  for (const [appId, told] of Map.groupBy(daily, (row) => row.app_apple_id)) {
    const known = told.map((row) => row.metric_date);
    const ofApp = sources.filter((row) => row.app_apple_id === appId);
    replaceAscAnalyticsForDates(known, told, ofApp, [appId]);
  }
  for (const { appId, processedOn, lostDays } of read) {
    if (processedOn) noteVisitsFile(appId, processedOn, lostDays);
  }
  const missing = appIds.flatMap((appId) =>
    (errors.failed.has(appId) ? dates : lostVisits(appId)).map((day) => ({ appId, day })),
  );
  noteMissingAscDays('asc_analytics_daily_metrics', from, missing);
  return {
    ok: errors.failed.size < appIds.length,
    days,
    since: from,
    until: to,
    apps: appIds.length,
    dailyRows: daily.length,
    sourceRows: sources.length,
    rows: daily.length + sources.length,
    errorsSample: errors.sample,
    failures: errors.failures(
      (ids) => `Impressions and page views of ${namesOrCount(ids.map(nameOf), 'app')}`,
      inAppleWords,
    ),
  };
}
