/**
 * Copies the user's RevenueCat projects into the local store: all that was read is written at once, and
 * what could not be read stays as the last good sync left it.
 */

import type { DatabaseSync } from 'node:sqlite';
import { counted } from '#common/counted.ts';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { asText, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { namesOrCount, SyncErrors } from '#main/datasets/failures.ts';
import { replaceRows } from '#main/datasets/row-writes.ts';
import type { RunSync, SyncResult } from '#main/datasets/syncs.ts';
import { createLogger } from '#node/logger.ts';
import { forgetProjectBundles, rememberProjectBundles, writeAttribution } from './attribution.ts';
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

const REVENUE_ATTRIBUTION_DAYS = 365;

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

  const days = { startDate: isoDaysAgo(REVENUE_ATTRIBUTION_DAYS), endDate: isoDaysAgo(1) };
  const snapshots: ProjectSnapshot[] = [];
  const failedProjects = new SyncErrors();
  for (const { keyId, project } of assignments) {
    const projectStarted = performance.now();
    try {
      snapshots.push(await fetchProjectSnapshot(keys.get(keyId) ?? '', project, days, write));
      write('project done', { projectId: project.id, ms: since(projectStarted) });
    } catch (error) {
      failedProjects.add(project.name, error);
    }
  }
  const failures = [
    ...failedKeys.failures((ids) => counted(ids.length, 'key')),
    ...failedProjects.failures((names) => namesOrCount(names, 'project')),
  ];
  const [failure] = failures;
  if (failure && snapshots.length === 0) return { rows: 0, failures, message: failure.message };

  const rows = await timed(write, 'write', { projects: snapshots.length }, () =>
    writeSnapshots(revenueCatDb(), {
      days: { from: days.startDate, to: days.endDate },
      snapshots,
      keyResults,
      assignedProjectIds: new Set(assignments.map(({ project }) => project.id)),
      syncedAt: new Date().toISOString(),
    }),
  );
  write('sync done', {
    ms: since(started),
    projects: snapshots.length,
    failedProjects: failedProjects.failed.size,
    rows,
  });
  const failedCustomers = snapshots.flatMap((snapshot) => snapshot.failedCustomers).length;
  if (failedCustomers > 0) {
    const message = `The transactions of ${counted(failedCustomers, 'customer')} could not be read.`;
    failures.push({ message, kind: null });
  }
  return {
    rows,
    failures,
    message: `Synced RevenueCat (${counted(snapshots.length, 'project')}, ${counted(rows, 'row')}).`,
  };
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

type SnapshotsToWrite = {
  /** Those of the attribution. */
  days: DayWindow;
  snapshots: readonly ProjectSnapshot[];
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

/** Returns the number of rows that count as imported: project totals of revenue repeat a chart. */
export function writeSnapshots(db: DatabaseSync, input: SnapshotsToWrite): number {
  const { days, snapshots, keyResults, assignedProjectIds, syncedAt } = input;
  return inTransaction(db, () => {
    db.exec('DELETE FROM revenuecat_key_projects');
    for (const outcome of keyResults) writeKeyProjects(db, outcome.keyId, outcome, syncedAt);

    const isComplete = keyResults.every(({ error }) => error === undefined);
    const stored = db.prepare('SELECT project_id FROM revenuecat_projects').all();
    for (const id of isComplete ? stored.map((row) => String(row.project_id)) : []) {
      if (assignedProjectIds.has(id)) continue;
      deleteProject(db, id);
      db.prepare('DELETE FROM revenuecat_revenue_daily WHERE project_id = ?').run(id);
      forgetProjectBundles(id);
    }
    let count = 0;
    for (const snapshot of snapshots) {
      const { project, failedCustomers, attribution } = snapshot;
      deleteProject(db, project.id, failedCustomers);
      count += writeProject(db, snapshot, syncedAt);
      if (!attribution) continue;
      writeAttribution(db, project.id, days, attribution.rows);
      rememberProjectBundles(new Map([[project.id, attribution.bundleIds]]));
      count += attribution.rows.length;
    }
    return count;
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
  const { project, metrics, chartPoints, customers, transactions } = snapshot;
  const shared = { project_id: project.id, last_synced_at: syncedAt };
  const insert = (table: string, rows: Record<string, string | number | null>[]) => {
    const [first] = rows;
    if (first) replaceRows(db, table, Object.keys(first), rows);
    return rows.length;
  };
  insert(
    'revenuecat_revenue_daily',
    snapshot.revenueRows.map((row) => ({ ...row, project_id: project.id })),
  );
  return (
    insert('revenuecat_projects', [
      { ...shared, project_name: project.name, icon_url: project.icon_url ?? null },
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
      customers.map((customer) => ({ ...shared, ...customerColumns(customer) })),
    ) +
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
    )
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
