/** The tables of the desktop database and the rows that it begins with. */

import type { DatabaseSync } from 'node:sqlite';
import { makeTables } from '../columns.ts';

/** In the order of every list that counts them. */
export const TABLES = [
  'local_apps',
  'local_connections',
  'routing_preferences',
  'sync_runs',
  'profitability_rollups',
  'local_chat_threads',
  'local_chat_messages',
] as const;

const SCRIPT = `
CREATE TABLE IF NOT EXISTS local_apps (
  id TEXT PRIMARY KEY,
  platform TEXT NOT NULL,
  name TEXT NOT NULL,
  app_store_id TEXT,
  bundle_id TEXT,
  package_name TEXT,
  icon_url TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS local_connections (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL,
  account_label TEXT NOT NULL,
  mode TEXT NOT NULL,
  status TEXT NOT NULL,
  metadata_json TEXT NOT NULL DEFAULT '{}',
  keychain_service TEXT,
  keychain_account TEXT,
  last_verified_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS local_connections_provider_account_idx
  ON local_connections (provider, account_label);

CREATE TABLE IF NOT EXISTS routing_preferences (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL,
  capability TEXT NOT NULL,
  mode TEXT NOT NULL,
  scope_type TEXT NOT NULL DEFAULT 'account',
  scope_id TEXT,
  status TEXT NOT NULL DEFAULT 'active',
  updated_at TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS routing_preferences_unique
  ON routing_preferences (provider, capability, scope_type, coalesce(scope_id, ''));

CREATE TABLE IF NOT EXISTS sync_runs (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL,
  capability TEXT NOT NULL,
  status TEXT NOT NULL,
  rows_imported INTEGER NOT NULL DEFAULT 0,
  started_at TEXT NOT NULL,
  finished_at TEXT,
  message TEXT,
  failures_json TEXT NOT NULL DEFAULT '[]'
);

CREATE TABLE IF NOT EXISTS profitability_rollups (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL DEFAULT 'apple_search_ads',
  app_id TEXT,
  rollup_level TEXT NOT NULL,
  rollup_id TEXT NOT NULL,
  rollup_name TEXT NOT NULL,
  metric_date TEXT NOT NULL,
  spend REAL NOT NULL DEFAULT 0,
  revenue REAL,
  profit REAL,
  roas REAL,
  installs INTEGER NOT NULL DEFAULT 0,
  taps INTEGER NOT NULL DEFAULT 0,
  impressions INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL DEFAULT 'USD',
  raw_json TEXT NOT NULL DEFAULT '{}',
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS local_chat_threads (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  model TEXT,
  app_context_json TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_local_chat_threads_updated
  ON local_chat_threads (updated_at DESC);

CREATE TABLE IF NOT EXISTS local_chat_messages (
  id TEXT PRIMARY KEY,
  thread_id TEXT NOT NULL REFERENCES local_chat_threads (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  model TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_local_chat_messages_thread_created
  ON local_chat_messages (thread_id, created_at ASC);`;

export const createTables = (db: DatabaseSync) => makeTables(db, SCRIPT);

/** A first successful run for new installations to show; it synced nothing. */
export const SEEDED_RUN_ID = 'seed_sync_local_connector';

export function seedRows(db: DatabaseSync): void {
  const now = new Date().toISOString();
  db.prepare(
    `INSERT OR IGNORE INTO local_apps VALUES ('lumivex', 'mixed', 'Lumivex - Screenshot Pro',
       '7d1c0a52-93be-4f08-a6e1-2c5b90f3d714', 'com.lumivex.app', 'com.lumivex', NULL, ?1, ?1)`,
  ).run(now);
  db.prepare(
    `INSERT OR IGNORE INTO sync_runs VALUES
       (?2, 'apple_search_ads', 'profitability', 'success', 0, ?1, ?1, 'Local connector initialized',
        '[]')`,
  ).run(now, SEEDED_RUN_ID);
}
