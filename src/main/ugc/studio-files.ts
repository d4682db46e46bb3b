/**
 * The studio's files. Graph and node results are written apart: a save of the editor touches no
 * result, and a run no graph.
 */

import { randomUUID } from 'node:crypto';
import { asArray, asRecord, asText } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { cutText } from '#common/short-text.ts';
import type { StudioGraph } from '#common/studio-graph.ts';
import type { NodeResultStatus } from '#common/ugc.ts';
import { inTransaction } from '#main/databases/connector-store.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { sanitizeGraph } from './studio-graph.ts';
import { LOCAL_OWNER, ugcDb } from './ugc-database.ts';

/** What the last run that touched a node made of it. */
export type StudioNodeResult = {
  status: NodeResultStatus;
  runId: string;
  /** Of the node's last step. */
  jobId?: string | null;
  /** In the order of the steps; a run that goes on after a restart uses them again. */
  stepJobIds?: string[];
  assetIds?: string[];
  clipId?: string | null;
  costUsd?: number;
  error?: string | null;
  updatedAt: string;
};

export type StudioFile = {
  id: string;
  ownerEmail: string;
  name: string;
  graph: StudioGraph;
  /** By node id. */
  nodeResults: Record<string, StudioNodeResult>;
  thumbnailAssetId: string | null;
  templateId: string | null;
  createdAt: string;
  updatedAt: string;
};

export const MAX_FILE_NAME_CHARS = 120;

const resultsIn = (column: unknown) =>
  (parseRecord(String(column)) ?? {}) as StudioFile['nodeResults'];

function fileFrom(row: Record<string, unknown>): StudioFile {
  const graph = parseRecord(String(row.graph_json));
  const viewport = asRecord(graph?.viewport);
  return {
    id: String(row.id),
    ownerEmail: LOCAL_OWNER,
    name: String(row.name) || 'Untitled',
    graph: {
      nodes: asArray(graph?.nodes),
      edges: asArray(graph?.edges),
      ...(viewport && { viewport }),
    } as StudioGraph,
    nodeResults: resultsIn(row.node_results_json),
    thumbnailAssetId: asText(row.thumbnail_asset_id),
    templateId: asText(row.template_id),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
  };
}

export function getStudioFile(id: string): StudioFile | null {
  const row = ugcDb().prepare('SELECT * FROM ugc_studio_files WHERE id = ?').get(id);
  return row ? fileFrom(row) : null;
}

export function requireStudioFile(id: string): StudioFile {
  const file = getStudioFile(id);
  if (!file) throw new MediaJobError('File not found', 'STUDIO_FILE_NOT_FOUND', 404);
  return file;
}

/** The last changed one first. */
export const listStudioFiles = (): StudioFile[] =>
  ugcDb()
    .prepare('SELECT * FROM ugc_studio_files ORDER BY updated_at DESC, rowid DESC')
    .all()
    .map(fileFrom);

export function insertStudioFile(file: {
  name: string;
  graph: StudioGraph;
  templateId: string | null;
}): StudioFile {
  const id = randomUUID();
  ugcDb()
    .prepare(
      `INSERT INTO ugc_studio_files (id, name, graph_json, template_id, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?5, ?5)`,
    )
    .run(id, file.name, JSON.stringify(file.graph), file.templateId, new Date().toISOString());
  return requireStudioFile(id);
}

/** A member left out stays as it is. */
export function updateStudioFile(
  id: string,
  change: { name?: unknown; graph?: unknown },
): StudioFile {
  const file = requireStudioFile(id);
  const name =
    change.name === undefined
      ? file.name
      : cutText(String(change.name).trim(), MAX_FILE_NAME_CHARS);
  if (!name) throw new MediaJobError("name can't be empty", 'INVALID_NAME');
  const graph = change.graph === undefined ? file.graph : sanitizeGraph(change.graph);
  ugcDb()
    .prepare('UPDATE ugc_studio_files SET name = ?, graph_json = ?, updated_at = ? WHERE id = ?')
    .run(name, JSON.stringify(graph), new Date().toISOString(), id);
  return requireStudioFile(id);
}

/** Its runs go with it; what they made stays in the library. */
export function deleteStudioFile(id: string): void {
  ugcDb().prepare('DELETE FROM ugc_studio_files WHERE id = ?').run(id);
}

/** Nothing happens when the file was deleted meanwhile. */
export function setNodeResult(
  fileId: string,
  nodeId: string,
  result: StudioNodeResult,
  thumbnailAssetId: string | null = null,
): void {
  const db = ugcDb();
  inTransaction(db, () => {
    const row = db
      .prepare('SELECT node_results_json FROM ugc_studio_files WHERE id = ?')
      .get(fileId);
    if (!row) return;
    const results = { ...resultsIn(row.node_results_json), [nodeId]: result };
    db.prepare(
      `UPDATE ugc_studio_files SET node_results_json = ?, updated_at = ?,
         thumbnail_asset_id = coalesce(?, thumbnail_asset_id)
       WHERE id = ?`,
    ).run(JSON.stringify(results), new Date().toISOString(), thumbnailAssetId, fileId);
  });
}
