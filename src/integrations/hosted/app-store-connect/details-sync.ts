/**
 * Keeps what Apple tells of an owner's apps beside their sales: visits of their pages, and subscriptions.
 * Each may fail alone, and is then read again with the next sales.
 */

import { allRows } from '#common/all-rows.ts';
import { inChunks } from '#common/chunks.ts';
import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import { normalizeEmail } from '#common/email.ts';
import { pMap } from '#common/p-map.ts';
import { supabase } from '#server/database/client.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import type { AscDayOutcome } from '../../app-store-connect/client/day-outcome.ts';
import { downloadDailyReport } from '../../app-store-connect/client/reports.ts';
import { listAllAscApps } from '../../app-store-connect/client/resources.ts';
import { getAscCredentialsFull } from '../../app-store-connect/credentials.ts';
import {
  type AscSubscriptionRow,
  readSubscriptionDay,
  SUBSCRIPTION_COUNTS,
} from '../../app-store-connect/subscription-reports.ts';
import { readVisits, sumVisits } from '../../app-store-connect/visits.ts';
import { isParked, readSyncHealth } from '../../sync-health/cloud-syncs.ts';
import {
  recordSyncDegraded,
  recordSyncFailure,
  recordSyncSuccess,
} from '../../sync-health/sync-health.ts';
import type { AscAccount } from './account-probes.ts';
import { outcomeOfSubscriptionFailure, settledThrough, troubleOf } from './day-outcomes.ts';

const DAYS = 90;
/** Apple still corrects the newest days. */
const OVERLAP_DAYS = 2;
const AT_A_TIME = 5;
const ROWS_AT_A_TIME = 1500;

type SyncEnd = {
  /** The newest day up to which everything is there. */
  through: string | null;
  /** Of a part that didn't come. */
  trouble: unknown;
};

const STREAMS: Readonly<Record<string, (account: AscAccount, from: string) => Promise<SyncEnd>>> = {
  analytics: syncVisits,
  subscription_metrics: syncSubscriptions,
};

/** Never raises for what Apple refuses: the record of each sync tells it. */
export async function syncAscDetails(email: string): Promise<void> {
  const ownerEmail = normalizeEmail(email);
  const sales = await readSyncHealth(ownerEmail, 'asc', 'metrics');
  const credentials = await getAscCredentialsFull(ownerEmail);
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  // A key that is refused is told once.
  if (!credentials || !userId || sales?.status === 'blocked') return;
  for (const [stream, sync] of Object.entries(STREAMS)) {
    const health = await readSyncHealth(ownerEmail, 'asc', stream);
    if (isParked(health, Date.now())) continue;
    const isFull = health?.needs_full_resync ?? true;
    const start = isoDaysAgo(DAYS);
    const known = (!isFull && health?.caught_up_through) || start;
    const from = [addDays(known, -OVERLAP_DAYS), start].sort().at(-1) ?? start;
    try {
      const { through, trouble } = await sync({ ...credentials, ownerEmail, userId }, from);
      if (trouble) await recordSyncDegraded(ownerEmail, 'asc', stream, trouble);
      else {
        const end = { caughtUpThrough: through, isResynced: true };
        await recordSyncSuccess(ownerEmail, 'asc', stream, end);
      }
    } catch (error) {
      await recordSyncFailure(ownerEmail, 'asc', stream, error);
    }
  }
}

/** The first time Apple is only asked to make the reports, which takes it a day or two. */
async function syncVisits(account: AscAccount, from: string): Promise<SyncEnd> {
  const failures: unknown[] = [];
  const apps = await listAllAscApps(account);
  const visits = await pMap(apps, AT_A_TIME, async ({ id }) => {
    try {
      return (await readVisits(account, id, from)).rows;
    } catch (error) {
      failures.push(error);
      return [];
    }
  });
  const [trouble = null] = failures;
  if (trouble && failures.length === apps.length) throw trouble;
  const { daily, sources } = sumVisits(visits.flat());
  const owned = <Row extends object>(rows: readonly Row[]) =>
    inChunks(
      rows.map((row) => ({ user_id: account.userId, ...row })),
      ROWS_AT_A_TIME,
    );
  for (const rows of owned(sources)) {
    await supabase
      .from('asc_analytics_source_metrics')
      .upsert(rows, { onConflict: 'user_id,app_apple_id,metric_date,source' });
  }
  const days = daily.map(({ source: _, ...day }) => day);
  for (const rows of owned(days)) {
    await supabase
      .from('asc_analytics_daily_metrics')
      .upsert(rows, { onConflict: 'user_id,app_apple_id,metric_date' });
  }
  const through = days.map(({ metric_date: day }) => day).sort();
  return { through: through.at(-1) ?? null, trouble };
}

async function syncSubscriptions(account: AscAccount, from: string): Promise<SyncEnd> {
  const { userId, vendorNumber } = account;
  const unpriced: unknown[] = [];
  const stored = await readStored(userId, addDays(from, -1));
  const storedDays = new Set(stored.map(({ metric_date: day }) => day));
  const days = await pMap(daysBetween(from, isoDaysAgo(1)), AT_A_TIME, async (date) => {
    try {
      const rows = await readSubscriptionDay(date, {
        read: (day, type) => downloadDailyReport(account, vendorNumber ?? '', day, type),
        isKnown: (day) => storedDays.has(day),
        onUnpriced: (_, error) => unpriced.push(error),
      });
      return { outcome: { date, status: 'ok' } satisfies AscDayOutcome, rows: rows ?? [] };
    } catch (error) {
      return { outcome: outcomeOfSubscriptionFailure(date, error), rows: [] };
    }
  });
  const rows = withChurn(
    days.flatMap((day) => day.rows),
    stored,
  );
  for (const some of inChunks(rows, ROWS_AT_A_TIME)) {
    await supabase.from('asc_subscription_metrics_daily').upsert(
      some.map((row) => ({ user_id: userId, ...row })),
      { onConflict: 'user_id,app_apple_id,metric_date' },
    );
  }
  const outcomes = days.map(({ outcome }) => outcome);
  const trouble = troubleOf(outcomes, []);
  if (trouble?.isTotal) throw Object.assign(new Error(trouble.message), { kind: trouble.kind });
  return { through: settledThrough(outcomes, []), trouble: trouble ?? unpriced[0] ?? null };
}

const readStored = (userId: string, from: string) =>
  allRows((first, last) =>
    supabase
      .from('asc_subscription_metrics_daily')
      .select()
      .eq('user_id', userId)
      .gte('metric_date', from)
      .order('metric_date')
      .order('app_apple_id')
      .range(first, last),
  );

type Stored = Awaited<ReturnType<typeof readStored>>[number];

/**
 * Whole rows. Churn: who left on a day, among those who paid on the one before; unknown where that one is.
 * No event tells of all that leave, so they are those who are missing at its end though nobody counted them out.
 */
export function withChurn(
  rows: readonly AscSubscriptionRow[],
  stored: readonly Omit<Stored, 'user_id'>[],
) {
  const keyOf = (appId: string, day: string) => `${appId} ${day}`;
  const known = new Map<string, AscSubscriptionRow>(
    [...stored, ...rows].map((row) => [
      keyOf(row.app_apple_id, row.metric_date),
      row as AscSubscriptionRow,
    ]),
  );
  const amounts = new Map(stored.map((row) => [keyOf(row.app_apple_id, row.metric_date), row]));
  return rows.map((row) => {
    const { app_apple_id: appId, metric_date: day } = row;
    const count = (name: (typeof SUBSCRIPTION_COUNTS)[number]) => Number(row[name]) || 0;
    const paid = known.get(keyOf(appId, addDays(day, -1)))?.paying_subscribers;
    const came = count('new_subscriptions') + count('trial_conversions');
    const back = count('reactivated_subscriptions');
    const gone = Number(paid) + came + back - count('paying_subscribers');
    const before = amounts.get(keyOf(appId, day));
    return {
      app_apple_id: appId,
      metric_date: day,
      ...Object.fromEntries(SUBSCRIPTION_COUNTS.map((name) => [name, count(name)])),
      mrr_usd: row.mrr_usd ?? before?.mrr_usd ?? null,
      arpu_usd: row.arpu_usd ?? before?.arpu_usd ?? null,
      churn_rate: paid === undefined ? null : paid > 0 ? Math.min(Math.max(gone / paid, 0), 1) : 0,
    };
  });
}
