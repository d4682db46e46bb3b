/** Keeps the Google Play figures of one of the hosted service's owners: report files, sales and vitals. */

import { allRows } from '#common/all-rows.ts';
import { isoDaysAgo } from '#common/days.ts';
import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { clipText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { refuseOnOwnersMachine } from '#server/store-accounts.ts';
import { type AccessibleApp, listAccessibleApps } from '../../google-play/client.ts';
import {
  type GooglePlayCredentials,
  getGooglePlayCredentialsFull,
} from '../../google-play/credentials.ts';
import { readDailyVitals } from '../../google-play/daily-vitals.ts';
import { isPermanentGooglePlayConnectError } from '../../google-play/errors.ts';
import {
  type CloudSyncMode,
  decideSync,
  isParked,
  listSyncHealthRows,
  needsFullSync,
} from '../../sync-health/cloud-syncs.ts';
import {
  recordSyncDegraded,
  recordSyncFailure,
  recordSyncSuccess,
} from '../../sync-health/sync-health.ts';
import { importPlayReports, type PlayReportsImport, upsertRows } from './cloud-reports-import.ts';
import {
  noteNewestReportDay,
  readGooglePlaySyncState,
  restoreGooglePlaySyncState,
  setGooglePlaySyncState,
} from './sync-status.ts';

const VITALS_DAYS = { full: 90, incremental: 35 };
const MAX_ERROR = 500;

const log = createLogger('google-play-analytics');

/** Answers what went wrong with a part, or null. What broke it off is thrown. */
export async function syncOneGooglePlayUserAnalytics(
  email: string,
  mode: CloudSyncMode,
): Promise<string | null> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(email);
  const credentials = await getGooglePlayCredentialsFull(owner);
  if (!credentials) throw new Error('Google Play credentials not found');
  const { reportsBucket: bucket, clientEmail } = credentials;
  if (!bucket) throw new Error('Google Play reportsBucket is not configured');
  const notifyContext = { serviceAccountEmail: clientEmail, reportsBucket: bucket };
  const streams = ['analytics', 'sales'] as const;
  const before = await Promise.all(streams.map((stream) => readGooglePlaySyncState(owner, stream)));
  for (const stream of streams) await setGooglePlaySyncState(owner, stream, 'running');
  try {
    const isFull = mode === 'full' || (await needsFullSync(owner, 'google_play', 'analytics'));
    const packages = await readPackages(credentials);
    const imported = await importPlayReports({ credentials, bucket, packages, isFull });
    const vitalsFailures = await syncVitals(credentials, packages, isFull);
    const trouble = (await noteStates(owner, imported)) ?? vitalsFailures[0];
    const isResynced = isFull && imported.waiting === 0;
    if (trouble) {
      await recordSyncDegraded(owner, 'google_play', 'analytics', trouble, { notifyContext });
    } else await recordSyncSuccess(owner, 'google_play', 'analytics', { isResynced });
    return trouble ? errorMessage(trouble) : null;
  } catch (error) {
    const message = errorMessage(error);
    if (isPermanentGooglePlayConnectError(error)) {
      for (const stream of streams) {
        await setGooglePlaySyncState(owner, stream, 'failed', message);
      }
      const options = { errorClass: 'permanent', notifyContext } as const;
      await recordSyncFailure(owner, 'google_play', 'analytics', error, options);
    } else {
      for (const [place, stream] of streams.entries()) {
        const state = before[place] ?? { status: null, error: null };
        await restoreGooglePlaySyncState(owner, stream, state);
      }
    }
    throw error;
  }
}

/** The apps that the service account reaches, which are kept for the owner's screens too. */
async function readPackages(credentials: GooglePlayCredentials): Promise<string[]> {
  const apps = await listAccessibleApps(credentials);
  const now = new Date().toISOString();
  const rows = apps.filter(hasName).map((app) => ({
    owner_email: credentials.ownerEmail,
    package_name: app.name.replace(/^apps\//, ''),
    display_name: app.displayName ?? null,
    raw_json: app,
    last_seen_at: now,
    updated_at: now,
  }));
  if (rows.length > 0) {
    const key = { onConflict: 'owner_email,package_name' } as const;
    await supabase.from('google_play_app_index').upsert(rows, key);
  }
  return rows.map((row) => row.package_name);
}

const hasName = (app: AccessibleApp): app is AccessibleApp & { name: string } => Boolean(app.name);

/** Answers what went wrong with single apps; the others go on. */
async function syncVitals(
  credentials: GooglePlayCredentials,
  packages: readonly string[],
  isFull: boolean,
): Promise<unknown[]> {
  const { ownerEmail: owner } = credentials;
  const window = {
    from: isoDaysAgo(VITALS_DAYS[isFull ? 'full' : 'incremental']),
    to: isoDaysAgo(0),
  };
  const failures: { packageName: string; error: unknown }[] = [];
  for (const packageName of packages) {
    try {
      const { rows } = await readDailyVitals(credentials, owner, packageName, window);
      await upsertRows('bulk_upsert_google_play_vitals_daily', rows);
    } catch (error) {
      log.warn(`vitals sync failed for ${packageName}`, error);
      failures.push({ packageName, error });
    }
  }
  const [first] = failures;
  if (first) {
    const count = `${failures.length} of ${packages.length} package(s) failed`;
    const error = `${count}; ${first.packageName}: ${errorMessage(first.error)}`;
    await setGooglePlaySyncState(owner, 'vitals', 'failed', clipText(error, MAX_ERROR));
  } else if (packages.length > 0) await setGooglePlaySyncState(owner, 'vitals', 'synced');
  return failures.map(({ error }) => error);
}

/** Answers what to tell of the reports, if anything failed. */
async function noteStates(
  owner: string,
  { files, financialDenied }: PlayReportsImport,
): Promise<string | null> {
  const failed = files.filter((file) => file.error !== null);
  const error = failed.length > 0 ? `${failed.length} report object(s) failed` : null;
  const days = files.flatMap((file) => (file.error === null && file.lastDay) || []).sort();
  await setGooglePlaySyncState(owner, 'analytics', error ? 'failed' : 'synced', error);
  const newest = days.at(-1);
  if (newest) await noteNewestReportDay(owner, newest);
  const ofMoney = failed.filter(({ reportType }) => ['sales', 'earnings'].includes(reportType));
  const salesError = financialDenied ?? ofMoney.map((file) => file.error).join('; ');
  const shown = salesError ? clipText(salesError, MAX_ERROR) : null;
  await setGooglePlaySyncState(owner, 'sales', shown ? 'failed' : 'synced', shown);
  return error;
}

/** Owners whose reports have an address, and whose figures are old or not yet whole. */
export async function planGooglePlayAnalyticsSyncFanout(now = Date.now()): Promise<string[]> {
  const health = await listSyncHealthRows('google_play', 'analytics');
  const owners = await allRows((from, to) =>
    supabase
      .from('google_play_credentials')
      .select('owner_email, last_synced_analytics_at, last_analytics_sync_attempt_at')
      .not('private_key_secret_id', 'is', null)
      .not('reports_bucket', 'is', null)
      .order('owner_email')
      .range(from, to),
  );
  return owners
    .filter((row) => {
      const state = health.get(normalizeEmail(row.owner_email));
      const lastSyncedAt = state?.needs_full_resync ? null : row.last_synced_analytics_at;
      const times = { lastSyncedAt, lastAttemptAt: row.last_analytics_sync_attempt_at };
      return !isParked(state, now) && decideSync(times, now) === 'sync';
    })
    .map((row) => row.owner_email);
}
