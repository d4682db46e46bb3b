/** The owner's Superwall key, wherever the code runs. */

import { normalizeEmail } from '#common/email.ts';
import { supabase } from '#server/database/client.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { refuseOnOwnersMachine, storeAccounts, storeConnections } from '#server/store-accounts.ts';
import { resolveSuperwallApp } from './client.ts';

export type SuperwallCredentials = {
  ownerEmail: string;
  secretKey: string;
  organizationId: string | null;
};

/** Null when the owner has no usable key. A keychain that doesn't answer raises, here and below. */
export async function getSuperwallCredentialsFull(
  ownerEmail: string,
): Promise<SuperwallCredentials | null> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('superwall', owner);
  if (accounts) {
    const [account] = accounts;
    return account
      ? { ownerEmail: owner, secretKey: account.secretKey, organizationId: null }
      : null;
  }
  const row = await readRow(owner);
  const secretKey = await readVaultSecret(row?.secret_key_secret_id ?? null);
  if (!row || !secretKey) return null;
  return { ownerEmail: owner, secretKey, organizationId: row.organization_id };
}

export async function hasSuperwallCredentialsRow(ownerEmail: string): Promise<boolean> {
  const connections = await storeConnections(ownerEmail);
  if (!connections) return (await readRow(normalizeEmail(ownerEmail))) !== null;
  return connections.some(({ provider }) => provider === 'superwall');
}

/** Stored once Superwall has accepted it. */
export async function saveSuperwallCredentials({
  ownerEmail,
  secretKey,
}: Pick<SuperwallCredentials, 'ownerEmail' | 'secretKey'>): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  await resolveSuperwallApp(secretKey);
  const known = (await readRow(owner))?.secret_key_secret_id ?? null;
  const row = {
    owner_email: owner,
    secret_key_secret_id: await upsertVaultSecret(known, `superwall_sk_${owner}`, secretKey),
    last_verified_at: new Date().toISOString(),
    last_error: null,
  };
  await supabase.from('superwall_credentials').upsert(row, { onConflict: 'owner_email' });
}

export async function deleteSuperwallCredentials(ownerEmail: string): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  await deleteVaultSecret((await readRow(owner))?.secret_key_secret_id ?? null);
  await supabase.from('superwall_credentials').delete().eq('owner_email', owner);
}

async function readRow(owner: string) {
  const { data } = await supabase
    .from('superwall_credentials')
    .select('organization_id, secret_key_secret_id')
    .eq('owner_email', owner)
    .maybeSingle();
  return data;
}
