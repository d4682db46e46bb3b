/** The product's web database, where owners register their apps. */

import { createClient, type SupabaseClient } from '@supabase/supabase-js';
// Loads the environment files that may hold the variables below.
import './config/config.ts';

let localClient: SupabaseClient | null = null;
let hostedClient: SupabaseClient | null = null;

/** The worker puts its own database in place; null returns to the hosted one. */
export function setWebSupabaseClient(client: SupabaseClient | null): void {
  localClient = client;
}

export function getWebSupabase(): SupabaseClient {
  const client = tryGetWebSupabase();
  if (client) return client;
  throw new Error('ORVANT_WEB_SUPABASE_URL or ORVANT_WEB_SUPABASE_SERVICE_ROLE_KEY not configured');
}

export function tryGetWebSupabase(): SupabaseClient | null {
  if (localClient) return localClient;
  const { ORVANT_WEB_SUPABASE_URL: url, ORVANT_WEB_SUPABASE_SERVICE_ROLE_KEY: key } = process.env;
  if (!hostedClient && url && key) {
    hostedClient = createClient(url, key, {
      auth: { autoRefreshToken: false, persistSession: false },
    });
  }
  return hostedClient;
}
