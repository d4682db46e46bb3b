/**
 * Copies the user's RevenueCat projects into the local store, each at once when all of it is read. What could
 * not be read stays as the last good sync left it.
 */

import type { DatabaseSync } from 'node:sqlite';
import { counted } from '#common/counted.ts';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asText, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { namesOrCount, SyncErrors } from '#main/datasets/failures.ts';
import { countProgress } from '#main/datasets/progress.ts';
import { replaceRows } from '#main/datasets/row-writes.ts';
import type { RunSync, SyncResult } from '#main/datasets/syncs.ts';
import { createLogger } from '#node/logger.ts';
import {
  forgetProjectBundles,
  REVENUE_ATTRIBUTION_DAYS,
  rememberProjectBundles,
  writeAttribution,
} from './attribution.ts';
import {
  listRevenueCatKeys,
  mergeProjectsByKey,
  normalizeRevenueCatKeys,
  type RevenueCatKeyOutcome,
  reachProjects,
  revenueCatKeyId,
  writeKeyProjects,
} from './keys.ts';
import {
  fetchProjectSnapshot,
  type ProjectSnapshot,
  revenueTotalSegment,
  type SyncLog,
  timed,
} from './snapshot.ts';
import { revenueCatDb } from './tables.ts';

/** RevenueCat counts the requests of each by itself. */
const PROJECTS_AT_ONCE = 4;

/**
 * Whose purchases are read needs two requests each, and RevenueCat answers 480 a minute. With few projects there is
 * time to wait for all; of many, each sync reads some.
 */
const FEW_PROJECTS = 10;
const CUSTOMERS_OF_MANY = 200;

const log = createLogger('revenuecat-sync');

export const syncSavedKeys: RunSync = async () => syncRevenueCat(await listRevenueCatKeys());

export async function syncRevenueCat(
  apiKeys: readonly string[],
  write: SyncLog = log.info,
): Promise<SyncResult> {
  const started = performance.now();
  const keys = new Map(
    normalizeRevenueCatKeys(null, JSON.stringify(apiKeys)).map((key) => [
      revenueCatKeyId(key),
      key,
    ]),
  );
  if (keys.size === 0) throw new Error('RevenueCat is not connected.');

  const failedKeys = new SyncErrors();
  const keyResults = await timed(
    write,
    'projects',
    { keys: keys.size },
    () => reachProjects(keys, failedKeys),
    (results) => ({
      projects: results.reduce((sum, { projects = [] }) => sum + projects.length, 0),
      failedKeys: [...failedKeys.failed.keys()],
    }),
  );
  const assignments = mergeProjectsByKey(keyResults);
  if (assignments.length === 0) throw nothingReached(keys.size, failedKeys);

  const db = revenueCatDb();
  const syncedAt = new Date().toISOString();
  writeReached(db, {
    keyResults,
    assignedProjectIds: new Set(assignments.map(({ project }) => project.id)),
    syncedAt,
  });
  const days = { startDate: isoDaysAgo(REVENUE_ATTRIBUTION_DAYS), endDate: isoDaysAgo(1) };
  const window = { from: days.startDate, to: days.endDate };
  const isFew = assignments.length <= FEW_PROJECTS;
  const mostCustomers = isFew ? Number.POSITIVE_INFINITY : CUSTOMERS_OF_MANY;
  const failedProjects = new SyncErrors();
  const projectRead = countProgress('RevenueCat', assignments.length, 'project');
  let [rows, synced, failedCustomers] = [0, 0, 0];
  await pMap(longestUnreadFirst(db, assignments), PROJECTS_AT_ONCE, async ({ keyId, project }) => {
    const projectStarted = performance.now();
    try {
      const snapshot = await fetchProjectSnapshot(
        keys.get(keyId) ?? '',
        project,
        days,
        write,
        mostCustomers,
      );
      // At once: whatever ends the sync, what was read is there.
      rows += writeSnapshot(db, window, snapshot, syncedAt);
      synced += 1;
      failedCustomers += snapshot.failedCustomers;
      write('project done', { projectId: project.id, ms: since(projectStarted) });
    } catch (error) {
      failedProjects.add(project.name, error);
    } finally {
      projectRead();
    }
  });
  const failures = [
    ...failedKeys.failures((ids) => counted(ids.length, 'key')),
    ...failedProjects.failures((names) => namesOrCount(names, 'project')),
  ];
  const [failure] = failures;
  if (failure && synced === 0) return { rows: 0, failures, message: failure.message };
  write('sync done', {
    ms: since(started),
    projects: synced,
    failedProjects: failedProjects.failed.size,
    rows,
  });
  if (failedCustomers > 0) {
    const message = `The transactions of ${counted(failedCustomers, 'customer')} could not be read.`;
    failures.push({ message, kind: null });
  }
  return {
    rows,
    failures,
    message: `Synced RevenueCat (${counted(synced, 'project')}, ${counted(rows, 'row')}).`,
  };
}

/** Else a sync that is cut off again and again would never reach the last ones. */
function longestUnreadFirst(
  db: DatabaseSync,
  assignments: ReturnType<typeof mergeProjectsByKey>,
): ReturnType<typeof mergeProjectsByKey> {
  const stored = db.prepare('SELECT project_id, last_synced_at FROM revenuecat_projects').all();
  const readAt = new Map(stored.map((row) => [row.project_id, String(row.last_synced_at)]));
  const timeOf = ({ project }: (typeof assignments)[number]) => readAt.get(project.id) ?? '';
  return assignments.toSorted((one, other) => timeOf(one).localeCompare(timeOf(other)));
}

const since = (start: number) => Math.round(performance.now() - start);

function nothingReached(keyCount: number, { failed }: SyncErrors): Error {
  const [cause] = failed.values();
  const reason = cause === undefined ? null : errorMessage(cause);
  if (keyCount === 1) {
    return new Error(reason ?? 'No RevenueCat projects found for this key.', { cause });
  }
  const message = `None of the ${keyCount} RevenueCat keys could be synced`;
  return new Error(reason ? `${message}: ${reason}` : `${message}.`, { cause });
}

// Writing

type Reached = {
  keyResults: readonly RevenueCatKeyOutcome[];
  /** Every project that a key reached, also those that could not be read. */
  assignedProjectIds: ReadonlySet<string>;
  syncedAt: string;
};

/** Their rows belong to one project each, and a sync replaces them all. */
const PROJECT_TABLES = [
  'revenuecat_projects',
  'revenuecat_overview_metrics',
  'revenuecat_chart_points',
  'revenuecat_customers',
] as const;

/** What each key reaches; once all have answered, projects that none reaches any more go. */
function writeReached(db: DatabaseSync, { keyResults, assignedProjectIds, syncedAt }: Reached) {
  inTransaction(db, () => {
    db.exec('DELETE FROM revenuecat_key_projects');
    for (const outcome of keyResults) writeKeyProjects(db, outcome.keyId, outcome, syncedAt);
    if (keyResults.some(({ error }) => error !== undefined)) return;
    for (const row of db.prepare('SELECT project_id FROM revenuecat_projects').all()) {
      const id = String(row.project_id);
      if (assignedProjectIds.has(id)) continue;
      deleteProject(db, id);
      db.prepare('DELETE FROM revenuecat_revenue_daily WHERE project_id = ?').run(id);
      forgetProjectBundles(id);
    }
  });
}

/**
 * Returns the number of rows that count as imported: project totals of revenue repeat a chart. The days are
 * those of the attribution.
 */
export function writeSnapshot(
  db: DatabaseSync,
  days: DayWindow,
  snapshot: ProjectSnapshot,
  syncedAt: string,
): number {
  const { project, unread, attribution } = snapshot;
  return inTransaction(db, () => {
    deleteProject(db, project.id, [...unread.keys()]);
    const count = writeProject(db, snapshot, syncedAt);
    if (!attribution) return count;
    writeAttribution(db, project.id, days, attribution.rows);
    rememberProjectBundles(new Map([[project.id, attribution.bundleIds]]));
    return count + attribution.rows.length;
  });
}

/** All but what the unread customers bought. */
function deleteProject(
  db: DatabaseSync,
  projectId: string,
  unreadCustomers: readonly string[] = [],
): void {
  for (const table of PROJECT_TABLES) {
    db.prepare(`DELETE FROM ${table} WHERE project_id = ?`).run(projectId);
  }
  db.prepare(
    `DELETE FROM revenuecat_transactions WHERE project_id = ?
     AND customer_id NOT IN (SELECT value FROM json_each(?))`,
  ).run(projectId, JSON.stringify(unreadCustomers));
  const total = revenueTotalSegment(projectId);
  db.prepare('DELETE FROM revenuecat_revenue_daily WHERE segment_id = ?').run(total);
}

function writeProject(db: DatabaseSync, snapshot: ProjectSnapshot, syncedAt: string): number {
  const { project, metrics, chartPoints, attribution, customers, transactions, unread } = snapshot;
  const shared = { project_id: project.id, last_synced_at: syncedAt };
  const insert = (table: string, rows: Record<string, string | number | null>[]) => {
    const [first] = rows;
    if (first) replaceRows(db, table, Object.keys(first), rows);
    return rows.length;
  };
  insert(
    'revenuecat_transactions',
    transactions.map((one) => ({
      ...shared,
      transaction_id: one.transactionId,
      customer_id: one.customerId,
      kind: one.kind,
      type: one.type,
      store: one.store,
      product_id: one.productId,
      product_name: one.productName,
      country: one.country,
      status: one.status,
      purchased_at: one.purchasedAt,
      expires_at: one.expiresAt,
      revenue: one.revenue,
      period_revenue: one.periodRevenue,
      currency: one.currency,
      environment: one.environment,
    })),
  );
  const bought = db.prepare(
    'SELECT COUNT(*) AS count FROM revenuecat_transactions WHERE project_id = ?',
  );
  insert(
    'revenuecat_revenue_daily',
    snapshot.revenueRows.map((row) => ({ ...row, project_id: project.id })),
  );
  return (
    insert('revenuecat_projects', [
      {
        ...shared,
        project_name: project.name,
        icon_url: project.icon_url ?? null,
        ads_currency: attribution?.currency ?? null,
      },
    ]) +
    insert(
      'revenuecat_overview_metrics',
      metrics.map((metric) => ({
        ...shared,
        metric_id: String(metric.id ?? ''),
        name: asText(metric.name) ?? String(metric.id ?? ''),
        description: asText(metric.description),
        unit: asText(metric.unit),
        period: asText(metric.period),
        value: parseNumber(metric.value) ?? 0,
        last_updated_at: time(metric.last_updated_at),
        last_updated_at_iso8601: asText(metric.last_updated_at_iso8601),
      })),
    ) +
    insert(
      'revenuecat_chart_points',
      chartPoints.map((point) => ({
        ...shared,
        chart_name: point.chartName,
        metric_date: point.metricDate,
        value: point.value,
        display_name: point.displayName,
        description: point.description,
        raw_json: point.rawJson,
      })),
    ) +
    insert(
      'revenuecat_customers',
      customers.map((customer) => {
        const columns = customerColumns(customer);
        const readAt = unread.get(columns.customer_id) ?? syncedAt;
        return { ...shared, ...columns, last_synced_at: readAt };
      }),
    ) +
    Number(bought.get(project.id)?.count)
  );
}

const time = (value: unknown) => (typeof value === 'number' ? Math.trunc(value) : null);

const customerColumns = (customer: LooseRecord) => ({
  customer_id: String(customer.id ?? ''),
  first_seen_at: time(customer.first_seen_at),
  last_seen_at: time(customer.last_seen_at),
  country: asText(customer.last_seen_country),
  platform: asText(customer.last_seen_platform),
  platform_version: asText(customer.last_seen_platform_version),
  app_version: asText(customer.last_seen_app_version),
});
