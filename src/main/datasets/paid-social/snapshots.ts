/**
 * What ads on Meta and TikTok cost, as the last sync found it: one whole payload a network and level. The
 * networks correct their figures for weeks, so a sync replaces them all.
 */

import type { DatabaseSync } from 'node:sqlite';
import type { SyncedAdsQuery } from '#bridge/revenue.ts';
import { type AdsPage, adsPage } from '#common/ads-order.ts';
import type { AdsIntelligencePayload } from '#common/ads-payloads.ts';
import { makeTables } from '#main/databases/columns.ts';
import { getDb, openStoreReadOnly } from '#main/databases/connector-store.ts';
import { SNAPSHOT_ROWS } from '#main/databases/storage-statistics.ts';

type SnapshotTable = 'meta_ads_level_snapshots' | 'tiktok_ads_level_snapshots';

const tableOf = (name: SnapshotTable) => `
CREATE TABLE IF NOT EXISTS ${name} (
  level TEXT PRIMARY KEY,
  sync_days INTEGER NOT NULL,
  synced_at TEXT NOT NULL,
  payload_json TEXT NOT NULL
);
-- To count them, nobody need read thousands of ads.
CREATE INDEX IF NOT EXISTS ${name}_rows ON ${name} (${SNAPSHOT_ROWS});`;

export const paidSocialDb = () => getDb('paid_social', createTables);

const createTables = (db: DatabaseSync) =>
  makeTables(db, tableOf('meta_ads_level_snapshots') + tableOf('tiktok_ads_level_snapshots'));

export function writeSnapshot(
  table: SnapshotTable,
  days: number,
  payload: AdsIntelligencePayload,
): void {
  paidSocialDb()
    .prepare(`INSERT OR REPLACE INTO ${table} VALUES (?, ?, ?, ?)`)
    .run(payload.level, days, new Date().toISOString(), JSON.stringify(payload));
}

/** Null for a level that was never synced. */
export function readSnapshot(table: SnapshotTable, level: string): AdsIntelligencePayload | null {
  const db = openStoreReadOnly('paid_social');
  if (!db) return null;
  try {
    const known = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
    const row =
      known.get(table) &&
      db.prepare(`SELECT payload_json FROM ${table} WHERE level = ?`).get(level);
    if (!row) return null;
    const payload: AdsIntelligencePayload = JSON.parse(String(row.payload_json));
    return { ...payload, source: 'local', cacheAvailable: true };
  } finally {
    db.close();
  }
}

export function readSnapshotPage(table: SnapshotTable, asked: SyncedAdsQuery): AdsPage | null {
  const snapshot = readSnapshot(table, asked.level);
  return snapshot && adsPage(snapshot, asked);
}
