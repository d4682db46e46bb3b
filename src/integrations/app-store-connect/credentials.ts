/** The owner's App Store Connect key, wherever the code runs, and how its sales sync fares. */

import { normalizeEmail } from '#common/email.ts';
import { supabase } from '#server/database/client.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { refuseOnOwnersMachine, storeAccounts, storeConnections } from '#server/store-accounts.ts';
import { markCredentialsSaved } from '../sync-health/cloud-syncs.ts';
import type { AscCredentials } from './client/token.ts';

type AscCredentialStatus =
  | { connected: false; hasVendorNumber: false }
  | {
      connected: true;
      hasVendorNumber: boolean;
      /** Its first characters. */
      issuerId: string;
      keyId: string;
      lastSyncedAt: string | null;
      /** The newest sales day; null on the owner's machine, where the figures themselves tell it. */
      lastSyncedMetricDate: string | null;
      lastSyncAttemptAt: string | null;
      syncStatus: string | null;
      syncError: string | null;
    };

/** Null when the owner has no usable key. A keychain that doesn't answer raises, here and below. */
export async function getAscCredentialsFull(ownerEmail: string): Promise<AscCredentials | null> {
  const accounts = await storeAccounts('app_store_connect', ownerEmail);
  if (accounts) {
    const [account] = accounts;
    if (!account) return null;
    const { issuerId, keyId, privateKey, vendorNumber } = account;
    return { ownerEmail, issuerId, keyId, privateKey, vendorNumber };
  }
  const row = await readRow(ownerEmail);
  const privateKey = await readVaultSecret(row?.private_key_secret_id ?? null);
  if (!row || !privateKey) return null;
  return {
    ownerEmail,
    issuerId: row.issuer_id ?? '',
    keyId: row.key_id ?? '',
    privateKey,
    vendorNumber: row.vendor_number,
  };
}

/** For those who can do nothing without it. */
export async function loadAscCredentials(ownerEmail: string): Promise<AscCredentials> {
  const credentials = await getAscCredentialsFull(ownerEmail);
  if (credentials) return credentials;
  throw new Error(
    'ASC credentials not found — connect App Store Connect in Settings → Integrations.',
  );
}

export async function hasAscCredentialsRow(ownerEmail: string): Promise<boolean> {
  const connections = await storeConnections(ownerEmail);
  if (!connections) return (await readRow(ownerEmail)) !== null;
  return connections.some(({ provider }) => provider === 'app_store_connect');
}

export async function getAscCredentialStatus(ownerEmail: string): Promise<AscCredentialStatus> {
  const accounts = await storeAccounts('app_store_connect', ownerEmail);
  if (accounts) {
    const [account] = accounts;
    if (!account) return { connected: false, hasVendorNumber: false };
    const sync = account.syncs.find(({ capability }) => capability === 'analytics');
    return {
      connected: true,
      hasVendorNumber: Boolean(account.vendorNumber),
      issuerId: masked(account.issuerId),
      keyId: account.keyId,
      lastSyncedAt: sync?.succeededAt ?? null,
      lastSyncedMetricDate: null,
      lastSyncAttemptAt: sync?.startedAt ?? null,
      syncStatus: sync ? STATUS[sync.status] : 'pending',
      syncError: sync?.status === 'error' ? sync.message : null,
    };
  }
  const row = await readRow(ownerEmail);
  if (!row) return { connected: false, hasVendorNumber: false };
  return {
    connected: true,
    hasVendorNumber: Boolean(row.vendor_number),
    issuerId: masked(row.issuer_id ?? ''),
    keyId: row.key_id ?? '',
    lastSyncedAt: row.last_synced_at,
    lastSyncedMetricDate: row.last_synced_metric_date,
    lastSyncAttemptAt: row.last_sync_attempt_at,
    syncStatus: row.sync_status,
    syncError: row.sync_error,
  };
}

/** As they are given: whoever takes them from their owner has tried them. */
export async function saveAscCredentials({
  ownerEmail,
  issuerId,
  keyId,
  privateKey,
  vendorNumber = null,
}: AscCredentials & { ownerEmail: string }): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  const known = await readRow(owner);
  const secretId = await upsertVaultSecret(
    known?.private_key_secret_id ?? null,
    `asc_pk_${owner}`,
    privateKey,
  );
  await supabase.from('asc_credentials').upsert(
    {
      owner_email: owner,
      issuer_id: issuerId,
      key_id: keyId,
      private_key_secret_id: secretId,
      vendor_number: vendorNumber,
      sync_status: 'pending',
      sync_error: null,
      updated_at: new Date().toISOString(),
    },
    { onConflict: 'owner_email' },
  );
  await markCredentialsSaved(owner, 'asc');
}

export async function deleteAscCredentials(ownerEmail: string): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  await deleteVaultSecret((await readRow(owner))?.private_key_secret_id ?? null);
  await supabase.from('asc_credentials').delete().eq('owner_email', owner);
}

const STATUS = { running: 'syncing', success: 'success', error: 'error' } as const;

const masked = (issuerId: string) => `${issuerId.slice(0, 8)}...`;

async function readRow(ownerEmail: string) {
  const { data } = await supabase
    .from('asc_credentials')
    .select(
      'issuer_id, key_id, private_key_secret_id, vendor_number, last_synced_at, last_synced_metric_date, last_sync_attempt_at, sync_status, sync_error',
    )
    .eq('owner_email', normalizeEmail(ownerEmail))
    .maybeSingle();
  return data;
}
