/** The owner's Apple Ads key, wherever the code runs, and how its sync fares. */

import { normalizeEmail } from '#common/email.ts';
import { supabase } from '#server/database/client.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { refuseOnOwnersMachine, storeAccounts } from '#server/store-accounts.ts';
import { markCredentialsSaved } from '../../sync-health/cloud-syncs.ts';
import {
  type AppleAdsKeyInput,
  resolveAppleSearchAdsCredentials,
  verifyAppleSearchAdsCredentials,
} from './credentials.ts';
import type { AppleAdsCredentials } from './token.ts';

type AppleAdsCredentialStatus =
  | { connected: false }
  | {
      connected: true;
      /** Their first characters. */
      clientId: string;
      teamId: string;
      keyId: string;
      orgId: string;
      lastVerifiedAt: string | null;
      lastError: string | null;
      syncStatus: string | null;
      lastSyncedAt: string | null;
    };

/** Null when the owner has no usable key. A keychain that doesn't answer raises, here and below. */
export async function getAppleAdsCredentialsFull(
  ownerEmail: string,
): Promise<(AppleAdsCredentials & { ownerEmail: string }) | null> {
  const accounts = await storeAccounts('apple_search_ads', ownerEmail);
  if (accounts) {
    const [account] = accounts;
    if (!account) return null;
    const { clientId, teamId, keyId, orgId, privateKey } = account;
    return { ownerEmail, clientId, teamId, keyId, orgId, privateKey };
  }
  const row = await readRow(ownerEmail);
  const privateKey = await readVaultSecret(row?.private_key_secret_id ?? null);
  if (!row || !privateKey) return null;
  return { ownerEmail, ...idsOf(row), privateKey };
}

export async function getAppleAdsCredentialStatus(
  ownerEmail: string,
): Promise<AppleAdsCredentialStatus> {
  const accounts = await storeAccounts('apple_search_ads', ownerEmail);
  if (accounts) {
    const [account] = accounts;
    if (!account) return { connected: false };
    const sync = account.syncs.find(({ capability }) => capability === 'ads');
    return {
      connected: true,
      clientId: masked(account.clientId),
      teamId: masked(account.teamId),
      keyId: account.keyId,
      orgId: account.orgId,
      lastVerifiedAt: account.savedAt,
      lastError: sync?.status === 'error' ? sync.message : null,
      syncStatus: sync?.status ?? null,
      lastSyncedAt: sync?.succeededAt ?? null,
    };
  }
  const row = await readRow(ownerEmail);
  if (!row) return { connected: false };
  const { clientId, teamId, keyId, orgId } = idsOf(row);
  return {
    connected: true,
    clientId: masked(clientId),
    teamId: masked(teamId),
    keyId,
    orgId,
    lastVerifiedAt: row.last_verified_at,
    lastError: row.last_error ?? row.ads_sync_error,
    syncStatus: row.ads_sync_status,
    lastSyncedAt: row.ads_last_synced_at,
  };
}

/** Stored once Apple has accepted it. */
export async function saveAppleAdsCredentials({
  ownerEmail,
  ...input
}: AppleAdsKeyInput & { ownerEmail: string }): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  const key = await resolveAppleSearchAdsCredentials(input);
  await verifyAppleSearchAdsCredentials(key);
  const known = await readRow(owner);
  const now = new Date().toISOString();
  const row = {
    owner_email: owner,
    client_id: key.clientId,
    team_id: key.teamId,
    key_id: key.keyId,
    org_id: key.orgId,
    private_key_secret_id: await upsertVaultSecret(
      known?.private_key_secret_id ?? null,
      `asa_pk_${owner}`,
      key.privateKey,
    ),
    last_verified_at: now,
    last_error: null,
    ads_sync_status: null,
    ads_sync_error: null,
    updated_at: now,
  };
  await supabase.from('apple_ads_credentials').upsert(row, { onConflict: 'owner_email' });
  await markCredentialsSaved(owner, 'apple_ads');
}

export async function deleteAppleAdsCredentials(ownerEmail: string): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  await deleteVaultSecret((await readRow(owner))?.private_key_secret_id ?? null);
  await supabase.from('apple_ads_credentials').delete().eq('owner_email', owner);
}

async function readRow(ownerEmail: string) {
  const { data } = await supabase
    .from('apple_ads_credentials')
    .select()
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data;
}

type Ids = Record<'client_id' | 'team_id' | 'key_id' | 'org_id', string | null>;

const idsOf = (row: Ids) => ({
  clientId: row.client_id ?? '',
  teamId: row.team_id ?? '',
  keyId: row.key_id ?? '',
  orgId: row.org_id ?? '',
});

const masked = (id: string) => `${id.slice(0, id.length <= 12 ? 4 : 12)}…`;
