/** Runs one sync and says how it ended. */

import type { LocalSyncRequest, SyncSummary } from '#bridge/sync.ts';
import { findLocalSync, type LocalSync } from '#common/datasets.ts';
import { sumOf } from '#common/figures.ts';
import { capabilityLabel, providerLabel } from '#common/providers.ts';
import { openStoreReadOnly } from '#main/databases/connector-store.ts';
import { readLocalDataRowCount } from '#main/databases/storage-statistics.ts';
import { failureOf } from '#main/datasets/failures.ts';
import { loadSync } from '#main/datasets/syncs.ts';
import { createLogger } from '#node/logger.ts';
import { failed } from '../sync-runner.ts';

const log = createLogger('local-sync');

/** The rows of the summary are those that the store holds afterwards, not those that were written. */
export async function runRealLocalSync(request: LocalSyncRequest): Promise<SyncSummary> {
  const { provider, capability } = request;
  const sync = findLocalSync(request);
  const loading = sync && loadSync(sync.id);
  if (!loading) {
    return failed(
      `This version cannot sync ${providerLabel(provider)} ${capabilityLabel(capability)}.`,
    );
  }
  try {
    const run = await loading;
    const { rows, failures, message, hasFailed = rows === 0 } = await run(request);
    const [failure] = failures;
    // Nothing came because something failed: that is no success.
    if (failure && hasFailed) return { ...failed(failure.message), failures };
    return { status: 'success', rowsImported: storedRows(sync) || rows, message, failures };
  } catch (error) {
    log.warn(`${sync.id} failed`, error);
    const { message, kind } = failureOf(error);
    return failed(message, kind);
  }
}

function storedRows({ dataset, tables }: LocalSync): number {
  const db = openStoreReadOnly(dataset.domain);
  if (!db) return 0;
  try {
    const exists = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
    const present = tables.filter((table) => exists.get(table));
    return sumOf(present.map((table) => readLocalDataRowCount(db, table)));
  } finally {
    db.close();
  }
}
