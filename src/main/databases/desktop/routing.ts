/** Where the data of each provider and capability come from: the hosted service or this machine. */

import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import type { RoutingPreference } from '#bridge/sync.ts';
import { ROUTED_CAPABILITIES } from '#common/datasets.ts';
import type { DataMode } from '#common/providers.ts';

type RoutingChoice = {
  provider: string;
  capability: string;
  mode: DataMode;
  scopeType?: string;
  scopeId?: string | null;
};

const COLUMNS = `id, provider, capability, mode, scope_type AS "scopeType", scope_id AS "scopeId",
  status, updated_at AS "updatedAt"`;

export function routingRows(db: DatabaseSync) {
  function getRoutingPreference(provider: string, capability: string): RoutingPreference | null {
    const row = db
      .prepare(
        `SELECT ${COLUMNS} FROM routing_preferences
         WHERE provider = ? AND capability = ? AND status = 'active'
         ORDER BY updated_at DESC, rowid DESC LIMIT 1`,
      )
      .get(provider, capability);
    return row ? ({ ...row } as RoutingPreference) : null;
  }

  /** As a seed, the choice only counts where none was made before. */
  function upsertRoutingPreference(choice: RoutingChoice, seed = false): RoutingPreference {
    const { provider, capability, mode, scopeType = 'account' } = choice;
    const scopeId = choice.scopeId || null;
    const conflict = seed
      ? 'NOTHING'
      : `UPDATE SET mode = excluded.mode, status = 'active', updated_at = excluded.updated_at`;
    db.prepare(
      `INSERT INTO routing_preferences
         (id, provider, capability, mode, scope_type, scope_id, status, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, 'active', ?)
       ON CONFLICT (provider, capability, scope_type, coalesce(scope_id, '')) DO ${conflict}`,
    ).run(
      `route_${randomUUID()}`,
      provider,
      capability,
      mode,
      scopeType,
      scopeId,
      new Date().toISOString(),
    );
    const row = db
      .prepare(
        `SELECT ${COLUMNS} FROM routing_preferences
         WHERE provider = ? AND capability = ? AND scope_type = ? AND scope_id IS ?`,
      )
      .get(provider, capability, scopeType, scopeId);
    return { ...row } as RoutingPreference;
  }

  return {
    getRoutingPreference,
    upsertRoutingPreference,

    listRoutingPreferences(): RoutingPreference[] {
      const rows = db
        .prepare(`SELECT ${COLUMNS} FROM routing_preferences ORDER BY provider, capability, rowid`)
        .all() as RoutingPreference[];
      return rows.map((row) => ({ ...row, mode: row.mode === 'cloud' ? 'cloud' : 'local' }));
    },

    ensureRoutingPreference(
      provider: string,
      capability: string,
      mode: DataMode = 'local',
    ): RoutingPreference {
      return (
        getRoutingPreference(provider, capability) ??
        upsertRoutingPreference({ provider, capability, mode })
      );
    },

    ensureRoutingDefaults(): void {
      for (const { provider, capability, defaultMode } of ROUTED_CAPABILITIES) {
        upsertRoutingPreference({ provider, capability, mode: defaultMode }, true);
      }
    },
  };
}
