/** The product's own API keys; only their hashes are stored. */

import { createHash } from 'node:crypto';
import { cache } from '../cache.ts';
import { supabase } from '../database/client.ts';

type ApiKeyRecord = {
  id: string;
  /** The part of the key that lists show. */
  keyPrefix: string | null;
  ownerEmail: string;
  ownerName: string | null;
  isActive: boolean;
  /** What the key may do, such as `read`; null for everything. */
  scopes: string[] | null;
};

const KEY_PREFIXES = ['orv_', 'orvant_'];
const VALIDATE_KEY_CACHE_TTL_MS = 60_000;

export function hashKey(key: string): string {
  return createHash('sha256').update(key).digest('hex');
}

/** The active key's record, or null; a key switched off may pass for another minute. */
export async function validateApiKey(key: string): Promise<ApiKeyRecord | null> {
  if (!KEY_PREFIXES.some((prefix) => key.startsWith(prefix))) return null;
  const hash = hashKey(key);
  const cacheKey = `apikey:${hash}`;
  const known = await cache.getIfPresent<ApiKeyRecord>(cacheKey, VALIDATE_KEY_CACHE_TTL_MS);
  if (known) return known;
  const record = await fetchApiKeyRecord(hash);
  if (record) cache.set(cacheKey, record, VALIDATE_KEY_CACHE_TTL_MS);
  return record;
}

async function fetchApiKeyRecord(hash: string): Promise<ApiKeyRecord | null> {
  const { data: row } = await supabase
    .from('api_keys')
    .select('id, key_prefix, owner_email, owner_name, is_active, expires_at, scopes')
    .eq('key_hash', hash)
    .maybeSingle();
  if (!row?.is_active) return null;
  if (row.expires_at && Date.parse(row.expires_at) < Date.now()) return null;
  return {
    id: row.id,
    keyPrefix: row.key_prefix,
    ownerEmail: row.owner_email,
    ownerName: row.owner_name,
    isActive: row.is_active,
    scopes: row.scopes,
  };
}

/** A scope ends in what it allows, such as `apps:read`; whoever may write may read. */
export function scopesAllow(scopes: readonly string[] | null, method: string): boolean {
  if (!scopes) return true;
  const allowed = new Set(scopes.map((scope) => scope.split(':').at(-1)));
  const isRead = ['GET', 'HEAD', 'OPTIONS'].includes(method);
  return allowed.has('*') || allowed.has('write') || (isRead && allowed.has('read'));
}
