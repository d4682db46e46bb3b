/** The user's accounts at outside services. Their secrets lie in the keychain, only its address here. */

import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import type { LocalConnection, SecretToSave } from '#bridge/connections.ts';
import { isAdNetwork } from '#common/ad-connections.ts';
import { parseRecord } from '#common/parse-record.ts';
import { providerLabel } from '#common/providers.ts';

type StoredConnection = Omit<LocalConnection, 'metadata'> & { metadata: string };

type ConnectionState = Pick<
  LocalConnection,
  'mode' | 'status' | 'metadata' | 'keychainService' | 'keychainAccount' | 'lastVerifiedAt'
>;

const COLUMNS = `id, provider, account_label AS "accountLabel", mode, status,
  metadata_json AS "metadata", keychain_service AS "keychainService",
  keychain_account AS "keychainAccount", last_verified_at AS "lastVerifiedAt",
  created_at AS "createdAt", updated_at AS "updatedAt"`;

/** Shown as waiting for the user until they are connected. */
const PENDING_CONNECTIONS = [
  { provider: 'app_store_connect', mode: 'cloud' },
  { provider: 'google_play', mode: 'cloud' },
  { provider: 'apple_search_ads', mode: 'local' },
  { provider: 'revenuecat', mode: 'local' },
  { provider: 'superwall', mode: 'local' },
  { provider: 'meta_ads', mode: 'cloud' },
  { provider: 'tiktok_ads', mode: 'cloud' },
  { provider: 'dataforseo', mode: 'local' },
] as const;

export function connectionRows(db: DatabaseSync) {
  const select = (rest: string, ...values: string[]): LocalConnection[] =>
    db
      .prepare(`SELECT ${COLUMNS} FROM local_connections ${rest}`)
      .all(...values)
      .map((row) => withMetadata(row as StoredConnection));

  function insert(provider: string, label: string, state: ConnectionState, conflict: string) {
    db.prepare(
      `INSERT INTO local_connections VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?10, ?10)
       ON CONFLICT (provider, account_label) DO ${conflict}`,
    ).run(
      `conn_${randomUUID()}`,
      provider,
      label,
      state.mode,
      state.status,
      JSON.stringify(state.metadata),
      state.keychainService,
      state.keychainAccount,
      state.lastVerifiedAt,
      new Date().toISOString(),
    );
  }

  function save(
    provider: string,
    accountLabel: string | undefined,
    state: ConnectionState,
    updated: readonly string[],
  ): LocalConnection {
    const label = accountLabel?.trim() || providerLabel(provider);
    const columns = [...updated, 'updated_at'].map((column) => `${column} = excluded.${column}`);
    insert(provider, label, state, `UPDATE SET ${columns.join(', ')}`);
    const [saved] = select('WHERE provider = ? AND account_label = ?', provider, label);
    if (!saved) throw new Error(`The connection ${label} could not be saved.`);
    return saved;
  }

  function disableOAuthRows(provider: string): void {
    db.prepare(
      `UPDATE local_connections SET status = 'disabled', updated_at = ?
       WHERE provider = ? AND keychain_account IS NULL`,
    ).run(new Date().toISOString(), provider);
  }

  return {
    listConnections: () => select('ORDER BY provider, rowid'),

    hasConnectedCredential(provider: string): boolean {
      return select(`WHERE provider = ? AND status = 'connected'`, provider).some(
        (connection) => isAdNetwork(provider) || connection.keychainAccount,
      );
    },

    /**
     * The keychain columns of an earlier saved key stay: the key is still there. Another account takes
     * the place of the one before.
     */
    markOAuthConnected(provider: string, accountLabel?: string): LocalConnection {
      disableOAuthRows(provider);
      const state: ConnectionState = {
        mode: 'cloud',
        status: 'connected',
        metadata: { auth: 'oauth' },
        keychainService: null,
        keychainAccount: null,
        lastVerifiedAt: new Date().toISOString(),
      };
      const updated = ['mode', 'status', 'metadata_json', 'last_verified_at'];
      return save(provider, accountLabel, state, updated);
    },

    markSecretSaved(
      secret: Omit<SecretToSave, 'value'>,
      keychainService: string,
      keychainAccount: string,
    ): LocalConnection {
      const state: ConnectionState = {
        mode: 'local',
        status: 'connected',
        metadata: { ...secret.metadata, secretKind: secret.secretKind },
        keychainService,
        keychainAccount,
        lastVerifiedAt: new Date().toISOString(),
      };
      return save(secret.provider, secret.accountLabel, state, [
        'mode',
        'status',
        'metadata_json',
        'keychain_service',
        'keychain_account',
        'last_verified_at',
      ]);
    },

    clearOAuthConnection: disableOAuthRows,

    /** The metadata go too: they describe the key that is gone. */
    clearSecretConnection(provider: string): void {
      db.prepare(
        `UPDATE local_connections
         SET status = 'disabled', keychain_account = NULL, metadata_json = '{}', updated_at = ?
         WHERE provider = ? AND keychain_account IS NOT NULL`,
      ).run(new Date().toISOString(), provider);
    },

    ensurePendingConnections(): void {
      for (const { provider, mode } of PENDING_CONNECTIONS) {
        const state: ConnectionState = {
          mode,
          status: 'pending',
          metadata: {},
          keychainService: null,
          keychainAccount: null,
          lastVerifiedAt: null,
        };
        insert(provider, providerLabel(provider), state, 'NOTHING');
      }
    },
  };
}

/** Metadata that don't parse were set aside when the database opened. */
function withMetadata(row: StoredConnection): LocalConnection {
  return { ...row, metadata: parseRecord(row.metadata) ?? {} };
}
