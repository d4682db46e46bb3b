/** The records of the studio's runs. */

import { randomUUID } from 'node:crypto';
import { asText } from '#common/loose-values.ts';
import type { StudioRun } from '#common/ugc.ts';
import { LOCAL_OWNER, textsIn, ugcDb } from './ugc-database.ts';

const OPEN = "status IN ('queued', 'running')";

const runFrom = (row: Record<string, unknown>): StudioRun => ({
  id: String(row.id),
  fileId: String(row.file_id),
  ownerEmail: LOCAL_OWNER,
  status: row.status as StudioRun['status'],
  nodeIds: textsIn(row.node_ids_json),
  costUsd: Number(row.cost_usd),
  error: asText(row.error),
  createdAt: String(row.created_at),
  finishedAt: asText(row.finished_at),
});

export function getRun(id: string): StudioRun | null {
  const row = ugcDb().prepare('SELECT * FROM ugc_studio_runs WHERE id = ?').get(id);
  return row ? runFrom(row) : null;
}

export function insertRun(fileId: string, nodeIds: readonly string[], costUsd: number): StudioRun {
  const row = ugcDb()
    .prepare(
      `INSERT INTO ugc_studio_runs (id, file_id, status, node_ids_json, cost_usd, created_at)
       VALUES (?, ?, 'queued', ?, ?, ?) RETURNING *`,
    )
    .get(randomUUID(), fileId, JSON.stringify(nodeIds), costUsd, new Date().toISOString());
  return runFrom(row ?? {});
}

/** A member left out stays as it is. */
export function updateRun(
  id: string,
  change: Partial<Pick<StudioRun, 'status' | 'error' | 'finishedAt'>>,
): void {
  const run = getRun(id);
  if (!run) return;
  const { status, error, finishedAt } = { ...run, ...change };
  ugcDb()
    .prepare('UPDATE ugc_studio_runs SET status = ?, error = ?, finished_at = ? WHERE id = ?')
    .run(status, error, finishedAt, id);
}

/** The one run of the file that hasn't ended. */
export function activeRunId(fileId: string): string | null {
  const row = ugcDb()
    .prepare(`SELECT id FROM ugc_studio_runs WHERE file_id = ? AND ${OPEN}`)
    .get(fileId);
  return asText(row?.id);
}

export const openRunIds = (): string[] =>
  ugcDb()
    .prepare(`SELECT id FROM ugc_studio_runs WHERE ${OPEN} ORDER BY created_at`)
    .all()
    .map((row) => String(row.id));
