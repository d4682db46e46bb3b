/** Stored records that no longer parse: each is kept with its date and replaced by an empty one. */

import type { DatabaseSync } from 'node:sqlite';
import { providerLabel } from '#common/providers.ts';
import { addNotice } from '#node/notices.ts';

export function setDamagedValuesAside(db: DatabaseSync): void {
  const connections = db
    .prepare('SELECT id, provider FROM local_connections WHERE NOT json_valid(metadata_json)')
    .all();
  const threads = db
    .prepare('SELECT id FROM local_chat_threads WHERE NOT json_valid(app_context_json)')
    .all();
  if (connections.length + threads.length === 0) return;
  db.exec(`CREATE TABLE IF NOT EXISTS damaged_values (
    found_at TEXT NOT NULL, table_name TEXT NOT NULL, row_id TEXT NOT NULL, value TEXT)`);
  const now = new Date().toISOString();
  for (const { id, provider } of connections) {
    db.prepare(
      `INSERT INTO damaged_values
       SELECT ?, 'local_connections', id, metadata_json FROM local_connections WHERE id = ?`,
    ).run(now, id ?? null);
    db.prepare(`UPDATE local_connections SET metadata_json = '{}' WHERE id = ?`).run(id ?? null);
    addNotice(
      `The saved details of your ${providerLabel(String(provider))} connection were damaged and have been set aside: please check it in Settings → Connections.`,
    );
  }
  for (const { id } of threads) {
    db.prepare(
      `INSERT INTO damaged_values
       SELECT ?, 'local_chat_threads', id, app_context_json FROM local_chat_threads WHERE id = ?`,
    ).run(now, id ?? null);
    db.prepare('UPDATE local_chat_threads SET app_context_json = NULL WHERE id = ?').run(
      id ?? null,
    );
  }
}
