/** The record of all syncs. A run that no longer runs in this process never stays `running`. */

import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import type { SyncFailure, SyncRun, SyncStatus } from '#bridge/sync.ts';
import { createLogger } from '#node/logger.ts';
import { SEEDED_RUN_ID } from './schema.ts';

const log = createLogger('local-database');

const INTERRUPTED_RUN_MESSAGE = 'Sync interrupted: the app quit or restarted before it finished.';

/** Without word from the sync runner, a run older than this counts as abandoned. */
const STALE_AFTER_MS = 20 * 60_000;

type NewSyncRun = {
  provider: string;
  capability: string;
  status: SyncStatus;
  rowsImported: number;
  message: string | null;
  startedAt?: string;
  /** Null keeps the run unfinished; absent means now. */
  finishedAt?: string | null;
  failures?: readonly SyncFailure[];
};

type SyncRunOutcome = Pick<
  SyncRun,
  'status' | 'rowsImported' | 'finishedAt' | 'message' | 'failures'
>;

const COLUMNS = `id, provider, capability, status, rows_imported AS "rowsImported",
  started_at AS "startedAt", finished_at AS "finishedAt", message, failures_json AS "failures"`;

export function syncRunRows(db: DatabaseSync) {
  let isInFlight: ((runId: string) => boolean) | null = null;
  /** Outcomes that a full disk hasn't taken yet: they count, and are written when there is room. */
  const unsaved = new Map<string, SyncRunOutcome>();

  const select = (rest: string, ...values: (string | number)[]): SyncRun[] =>
    db
      .prepare(`SELECT ${COLUMNS} FROM sync_runs ${rest}`)
      .all(...values)
      .map((row) => {
        const failures = JSON.parse(String(row.failures));
        return { ...row, failures, ...unsaved.get(String(row.id)) } as SyncRun;
      });

  const listRunningSyncRuns = () =>
    select(`WHERE status = 'running' ORDER BY started_at DESC, rowid DESC`).filter(
      (run) => run.status === 'running',
    );

  function updateSyncRun(runId: string, outcome: SyncRunOutcome): SyncRun | null {
    const { status, rowsImported, finishedAt, message, failures } = outcome;
    try {
      db.prepare(
        `UPDATE sync_runs SET status = ?, rows_imported = ?, finished_at = ?, message = ?,
           failures_json = ? WHERE id = ?`,
      ).run(status, rowsImported, finishedAt, message, JSON.stringify(failures), runId);
      unsaved.delete(runId);
    } catch (error) {
      if (!unsaved.has(runId)) log.warn('the end of a sync could not be recorded yet', error);
      unsaved.set(runId, outcome);
    }
    return select('WHERE id = ?', runId)[0] ?? null;
  }

  function interruptSyncRun(runId: string): SyncRun | null {
    return updateSyncRun(runId, {
      status: 'error',
      rowsImported: 0,
      finishedAt: new Date().toISOString(),
      message: INTERRUPTED_RUN_MESSAGE,
      failures: [{ message: INTERRUPTED_RUN_MESSAGE, kind: null }],
    });
  }

  function reconcileStaleRunningSyncs(): void {
    for (const [runId, outcome] of [...unsaved]) updateSyncRun(runId, outcome);
    const oldest = Date.now() - STALE_AFTER_MS;
    for (const run of listRunningSyncRuns()) {
      const isStale = isInFlight ? !isInFlight(run.id) : Date.parse(run.startedAt) < oldest;
      if (isStale) interruptSyncRun(run.id);
    }
  }

  return {
    listRunningSyncRuns,
    updateSyncRun,
    interruptSyncRun,
    reconcileStaleRunningSyncs,

    setSyncRunLiveness(test: (runId: string) => boolean): void {
      isInFlight = test;
    },

    /** The newest, and of each dataset the last one and the last that brought figures, however old they are. */
    listSyncRuns(): SyncRun[] {
      reconcileStaleRunningSyncs();
      const lastOfEach = 'SELECT max(rowid) FROM sync_runs WHERE id <> ?1';
      return select(
        `WHERE rowid IN (
             SELECT rowid FROM sync_runs WHERE id <> ?1 ORDER BY started_at DESC, rowid DESC LIMIT 50)
           OR rowid IN (${lastOfEach} GROUP BY provider, capability)
           OR rowid IN (${lastOfEach} AND status = 'success' GROUP BY provider, capability)
         ORDER BY started_at DESC, rowid DESC`,
        SEEDED_RUN_ID,
      );
    },

    recordSyncRun(run: NewSyncRun): SyncRun {
      const now = new Date().toISOString();
      const stored: SyncRun = {
        id: `sync_${randomUUID()}`,
        ...run,
        failures: run.failures ?? [],
        startedAt: run.startedAt ?? now,
        finishedAt: run.finishedAt === undefined ? now : run.finishedAt,
      };
      db.prepare('INSERT INTO sync_runs VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)').run(
        stored.id,
        stored.provider,
        stored.capability,
        stored.status,
        stored.rowsImported,
        stored.startedAt,
        stored.finishedAt,
        stored.message,
        JSON.stringify(stored.failures),
      );
      return stored;
    },

    /** The last run of each of the provider's capabilities. */
    findLatestSyncs(provider: string): SyncRun[] {
      reconcileStaleRunningSyncs();
      return select(
        `WHERE rowid IN (SELECT max(rowid) FROM sync_runs
           WHERE provider = ? AND id <> ? GROUP BY capability)`,
        provider,
        SEEDED_RUN_ID,
      );
    },

    findLatestSuccessfulSync(provider: string, capability: string): SyncRun | null {
      const [latest] = select(
        `WHERE provider = ? AND capability = ? AND status = 'success' AND id <> ?
         ORDER BY rowid DESC LIMIT 1`,
        provider,
        capability,
        SEEDED_RUN_ID,
      );
      return latest ?? null;
    },
  };
}
