/** How often the user's Google Play apps crash or hang: kept for every day, or asked for just now. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import { spanInWords } from '#common/day-span.ts';
import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import type { GooglePlayServiceAccount } from '#integrations/google-play/access-token.ts';
import {
  listAccessibleApps,
  normalizeVitalsMetricSet,
  queryVitalsMetricSet,
  resolveVitalsDailyEndDate,
} from '#integrations/google-play/client.ts';
import { readDailyVitals, VITALS_PAGE } from '#integrations/google-play/daily-vitals.ts';
import {
  type GooglePlayVitalsDailyRow,
  vitalsDateParts,
} from '#integrations/google-play/report-parsers.ts';
import { namesOrCount, SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { clampDays } from '#main/datasets/sync-days.ts';
import { requireGooglePlayCreds } from '../sync-engine.ts';
import { inGoogleWords } from './failure-words.ts';
import { type GooglePlayVitalsRow, noteMissingPlayDays, replaceGooglePlayVitals } from './rows.ts';

type GooglePlayVitalsSummary = {
  ok: boolean;
  days: number;
  from: string;
  to: string;
  packages: number;
  rows: number;
  errorsSample: string[];
  failures: SyncFailure[];
  message: string;
};

export async function syncGooglePlayVitalsLocal(
  options: { days?: number } = {},
): Promise<GooglePlayVitalsSummary> {
  const credentials = await requireGooglePlayCreds();
  const days = clampDays(options.days, 180);
  const from = isoDaysAgo(days);
  const today = isoDaysAgo(0);
  const packages = await listPackageNames(credentials);
  const errors = new SyncErrors();
  const rows: GooglePlayVitalsRow[] = [];
  let to = packages.length === 0 ? today : from;

  const appRead = countProgress('Vitals', packages.length, 'app');
  for (const packageName of packages) {
    try {
      const vitals = await readDailyVitals(credentials, '', packageName, { from, to: today });
      to = vitals.to > to ? vitals.to : to;
      rows.push(...vitals.rows.map(storedVitals));
    } catch (error) {
      errors.add(packageName, error);
    }
    appRead();
  }
  replaceGooglePlayVitals(rows);
  const asked = daysBetween(from, isoDaysAgo(1));
  const missing = [...errors.failed.keys()].flatMap((appId) =>
    asked.map((day) => ({ appId, day })),
  );
  noteMissingPlayDays({ table: 'google_play_vitals_daily' }, from, missing);
  return {
    ok: errors.failed.size === 0,
    days,
    from,
    to,
    packages: packages.length,
    rows: rows.length,
    errorsSample: errors.sample,
    failures: errors.failures((names) => `Vitals of ${namesOrCount(names, 'app')}`, inGoogleWords),
    message: messageOf(packages.length, rows.length, from, to),
  };
}

function messageOf(packages: number, rows: number, from: string, to: string): string {
  if (packages === 0) return 'No Play Console apps are accessible to this service account.';
  const apps = counted(packages, 'app');
  if (rows > 0) return `Synced the vitals of ${apps}.`;
  return `Google has no vitals of ${apps} for ${spanInWords({ from, to })}: it publishes them only for days with enough users.`;
}

export async function listPackageNames(credentials: GooglePlayServiceAccount): Promise<string[]> {
  const apps = await listAccessibleApps(credentials);
  return apps.map((app) => (app.name ?? '').replace(/^apps\//, '')).filter((name) => name !== '');
}

const storedVitals = (row: GooglePlayVitalsDailyRow): GooglePlayVitalsRow => ({
  package_name: row.package_name,
  metric_date: row.metric_date,
  crash_rate: row.crash_rate ?? null,
  user_perceived_crash_rate: row.user_perceived_crash_rate ?? null,
  anr_rate: row.anr_rate ?? null,
  user_perceived_anr_rate: row.user_perceived_anr_rate ?? null,
  distinct_users: row.distinct_users ?? null,
});

type VitalsQuery = {
  days?: number;
  endOffsetDays?: number;
  filter?: string;
  dimensions?: readonly string[];
  metrics?: readonly string[];
  /** A query in Google's own form, which then counts alone. */
  body?: Record<string, unknown>;
};

/** Passes one query on and its reply back. */
export async function localQueryVitals(
  packageName: string,
  metricSet: string,
  query: VitalsQuery = {},
): Promise<Record<string, unknown>> {
  const credentials = await requireGooglePlayCreds();
  const set = normalizeVitalsMetricSet(metricSet);
  const metrics = [set, 'distinctUsers'];
  const { endOffsetDays = 0, body = {} } = query;
  if (Object.keys(body).length > 0) {
    const hasMetrics = Array.isArray(body.metrics) && body.metrics.length > 0;
    const own = hasMetrics ? body : { ...body, metrics };
    return queryVitalsMetricSet(credentials, packageName, set, own);
  }
  const asked = addDays(isoDaysAgo(0), -Math.max(endOffsetDays, 0));
  const end = await resolveVitalsDailyEndDate(credentials, packageName, set, asked);
  return queryVitalsMetricSet(credentials, packageName, set, timelineQuery(query, metrics, end));
}

function timelineQuery(
  { days = 28, filter, dimensions = [], metrics = [] }: VitalsQuery,
  defaultMetrics: string[],
  end: string,
): Record<string, unknown> {
  const start = addDays(end, -Math.min(Math.max(days, 1), 90));
  const dateOf = (day: string) => {
    const { timeZone: _, ...date } = vitalsDateParts(day);
    return date;
  };
  return {
    timelineSpec: {
      aggregationPeriod: 'DAILY',
      startTime: dateOf(start),
      endTime: dateOf(end),
    },
    metrics: metrics.length > 0 ? metrics : defaultMetrics,
    ...(dimensions.length > 0 && { dimensions }),
    ...(filter && { filter }),
    pageSize: VITALS_PAGE,
  };
}
