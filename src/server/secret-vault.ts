/**
 * The secrets of owners: those of their accounts in the database's vault, and texts sealed with the
 * secret of the installation, which lie beside other settings.
 */

import { hkdfSync } from 'node:crypto';
import { SEAL_KEY_BYTES, seal, unseal } from '#node/sealed-text.ts';
import { supabase } from './database/client.ts';
import { hasStoreAccountSource } from './store-accounts.ts';

const NAME = 'cofounder credentials';

/** Null when there is no secret to seal it with. */
export function encryptApiKey(text: string): string | null {
  const key = sealKey();
  return key && seal(key, text, NAME);
}

/** Null for whatever doesn't open: the owner then counts as having no key. */
export function decryptApiKey(blob: string | null | undefined): string | null {
  const key = sealKey();
  if (!blob || !key) return null;
  try {
    return unseal(key, blob, NAME);
  } catch {
    return null;
  }
}

function sealKey(): Buffer | null {
  const secret = process.env.COFOUNDER_CREDENTIALS_SECRET;
  return secret ? Buffer.from(hkdfSync('sha256', secret, '', NAME, SEAL_KEY_BYTES)) : null;
}

/** Replaces the secret with this id, or makes one; answers its id. The name tells kind and owner. */
export async function upsertVaultSecret(
  secretId: string | null,
  name: string,
  value: string,
): Promise<string> {
  const text = value.trim();
  if (!text) throw new Error('Secret value is required');
  const stored = { secret_value: toVault(text), secret_name: name };
  if (secretId) {
    await supabase.rpc('update_asc_secret', { ...stored, p_secret_id: secretId });
    return secretId;
  }
  const { data } = await supabase.rpc('create_asc_secret', stored);
  if (!data) throw new Error('The secret could not be stored.');
  return data;
}

/** Null when there is no such secret. */
export async function readVaultSecret(secretId: string | null): Promise<string | null> {
  if (!secretId) return null;
  const { data } = await supabase.rpc('read_asc_secret', { p_secret_id: secretId });
  return data ? fromVault(data) : null;
}

export async function deleteVaultSecret(secretId: string | null): Promise<void> {
  if (secretId) await supabase.rpc('delete_asc_secret', { p_secret_id: secretId });
}

/** The hosted database encrypts its vault; the one on the owner's machine would lie open on the disk. */
function toVault(text: string): string {
  if (!hasStoreAccountSource()) return text;
  const sealed = encryptApiKey(text);
  if (!sealed) throw new Error('There is no secret to seal this account with.');
  return sealed;
}

const fromVault = (stored: string) => (hasStoreAccountSource() ? decryptApiKey(stored) : stored);
