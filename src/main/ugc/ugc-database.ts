/** The studio's database: its files and runs, personas, clips, media jobs and the media library. */

import { existsSync } from 'node:fs';
import path from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { asArray } from '#common/loose-values.ts';
import { makeTables } from '#main/databases/columns.ts';
import { openWholeDatabase } from '#main/databases/whole-database.ts';
import { connectorFolder } from '#node/folders.ts';

/** Who owns what lies on this machine. */
export const LOCAL_OWNER = 'local@localhost';

const databaseFile = () => path.join(connectorFolder(), 'ugc.db');

let database: DatabaseSync | null = null;
let isClosed = false;

/** Opened at the first use. Work that is still waiting when the application quits fails here. */
export function ugcDb(): DatabaseSync {
  if (isClosed) throw new Error('The video studio has ended.');
  database ??= openWholeDatabase(databaseFile(), {
    createTables,
    holds: 'your creators, clips and Studio files',
  });
  return database;
}

const OPEN = "WHERE status IN ('queued', 'submitted', 'processing', 'running', 'generating')";

/** Whether runs, clips or media jobs were under way when the application quit. */
export function hasOpenWork(): boolean {
  if (!existsSync(databaseFile())) return false;
  const found = ugcDb()
    .prepare(
      `SELECT 1 FROM ugc_studio_runs ${OPEN} UNION ALL SELECT 1 FROM ugc_clips ${OPEN}
       UNION ALL SELECT 1 FROM ugc_media_jobs ${OPEN} LIMIT 1`,
    )
    .get();
  return found !== undefined;
}

export function closeUgcDb(): void {
  isClosed = true;
  database?.close();
  database = null;
}

/** The texts of a JSON column that holds a list. */
export function textsIn(column: unknown): string[] {
  try {
    return asArray(JSON.parse(String(column))).filter((entry) => typeof entry === 'string');
  } catch {
    return [];
  }
}

const createTables = (db: DatabaseSync) =>
  makeTables(
    db,
    `
CREATE TABLE IF NOT EXISTS ugc_folders (
  id TEXT PRIMARY KEY,
  parent_id TEXT,
  name TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS ugc_folders_parent_idx ON ugc_folders (parent_id);

CREATE TABLE IF NOT EXISTS ugc_assets (
  id TEXT PRIMARY KEY,
  path TEXT NOT NULL,
  mime_type TEXT NOT NULL,
  size_bytes INTEGER NOT NULL DEFAULT 0,
  width INTEGER,
  height INTEGER,
  duration_ms INTEGER,
  folder_id TEXT,
  name TEXT,
  fal_url TEXT,
  fal_uploaded_at TEXT,
  cloud_asset_id TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS ugc_assets_folder_idx ON ugc_assets (folder_id, created_at);

CREATE TABLE IF NOT EXISTS ugc_personas (
  id TEXT PRIMARY KEY,
  status TEXT NOT NULL,
  row_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS ugc_clips (
  id TEXT PRIMARY KEY,
  persona_id TEXT NOT NULL,
  status TEXT NOT NULL,
  clip_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS ugc_clips_persona_idx ON ugc_clips (persona_id, created_at);

CREATE TABLE IF NOT EXISTS ugc_studio_files (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  graph_json TEXT NOT NULL,
  node_results_json TEXT NOT NULL DEFAULT '{}',
  thumbnail_asset_id TEXT,
  template_id TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS ugc_studio_runs (
  id TEXT PRIMARY KEY,
  file_id TEXT NOT NULL REFERENCES ugc_studio_files (id) ON DELETE CASCADE,
  status TEXT NOT NULL,
  node_ids_json TEXT NOT NULL,
  cost_usd REAL NOT NULL DEFAULT 0,
  error TEXT,
  created_at TEXT NOT NULL,
  finished_at TEXT
);
CREATE INDEX IF NOT EXISTS ugc_studio_runs_file_idx ON ugc_studio_runs (file_id, created_at);

CREATE TABLE IF NOT EXISTS ugc_media_jobs (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  model_id TEXT NOT NULL,
  endpoint TEXT NOT NULL,
  status TEXT NOT NULL,
  input_json TEXT NOT NULL,
  provider_request_id TEXT,
  provider_status_url TEXT,
  provider_response_url TEXT,
  output_asset_ids_json TEXT NOT NULL DEFAULT '[]',
  folder_id TEXT,
  persona_id TEXT,
  cost_usd REAL NOT NULL DEFAULT 0,
  error TEXT,
  source TEXT NOT NULL DEFAULT 'desktop',
  metadata_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  completed_at TEXT
);
CREATE INDEX IF NOT EXISTS ugc_media_jobs_persona_idx ON ugc_media_jobs (persona_id, created_at);
CREATE INDEX IF NOT EXISTS ugc_media_jobs_open_idx ON ugc_media_jobs (status);
`,
  );
