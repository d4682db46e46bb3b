/** The product's web database, where owners register their apps. */

import { type Database, databaseOf } from '#common/database.ts';
// Loads the environment files that may hold the variables below.
import './config/config.ts';
import type { DatabaseClient } from './database/client.ts';
import { createHostedClient } from './database/hosted-client.ts';

let localClient: Database | null = null;
let hostedClient: Database | null = null;

/** The worker puts its own database in place; null returns to the hosted one. */
export function setWebSupabaseClient(client: DatabaseClient | null): void {
  localClient = client && databaseOf(client);
}

export function getWebSupabase(): Database {
  const client = tryGetWebSupabase();
  if (client) return client;
  throw new Error('ORVANT_WEB_SUPABASE_URL or ORVANT_WEB_SUPABASE_SERVICE_ROLE_KEY not configured');
}

export function tryGetWebSupabase(): Database | null {
  if (localClient) return localClient;
  const { ORVANT_WEB_SUPABASE_URL: url, ORVANT_WEB_SUPABASE_SERVICE_ROLE_KEY: key } = process.env;
  if (!hostedClient && url && key) {
    const auth = { autoRefreshToken: false, persistSession: false };
    hostedClient = databaseOf(createHostedClient(url, key, { auth }));
  }
  return hostedClient;
}
