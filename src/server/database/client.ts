/** The database client that all services share: bound to the hosted database, or to a local one. */

import { PostgrestClient } from '@supabase/postgrest-js';
import type { SupabaseClient } from '@supabase/supabase-js';
import { type Database, databaseOf } from '#common/database.ts';
import { config, validateConfig } from '#server/config/config.ts';
import { type AccountDatabase, createAccountFetch } from './account-database.ts';
import { createLocalPostgrestFetch, type EndpointOptions } from './endpoint.ts';
import { createHostedClient } from './hosted-client.ts';

const STATELESS = { autoRefreshToken: false, persistSession: false, detectSessionInUrl: false };

/** Names the local database in the client's requests, which never leave the process. */
const LOCAL_URL = 'http://database.localhost';

/** What is used of the library's client. */
export type DatabaseClient = Pick<SupabaseClient, 'from' | 'rpc' | 'auth' | 'storage'>;

/**
 * A client of the hosted service's kind whose every request a local database answers, but for those
 * tables that lie in the account's.
 */
export function createLocalSupabaseClient(
  options: EndpointOptions,
  account: AccountDatabase | null = null,
): DatabaseClient {
  const answerRest = createLocalPostgrestFetch(options);
  const askAccount = account && createAccountFetch(account);
  const tables = new PostgrestClient(`${LOCAL_URL}/rest/v1`, {
    schema: 'public',
    fetch: async (input, init) => askAccount?.(input, init) ?? answerRest(input, init),
  });
  let others: SupabaseClient | null = null;
  const refusing = () => {
    others ??= createHostedClient(LOCAL_URL, 'local', {
      auth: STATELESS,
      global: { fetch: refuse },
    });
    return others;
  };
  return {
    from: tables.from.bind(tables),
    rpc: tables.rpc.bind(tables),
    get auth() {
      return refusing().auth;
    },
    get storage() {
      return refusing().storage;
    },
  };
}

async function refuse(input: RequestInfo | URL): Promise<Response> {
  const { pathname } = new URL(input instanceof Request ? input.url : input);
  return Response.json({ message: `Not available in local mode: ${pathname}` }, { status: 501 });
}

type DatabaseWithFiles = Database & Pick<SupabaseClient, 'storage'>;

let replacement: DatabaseWithFiles | null = null;
let hosted: DatabaseWithFiles | null = null;

/** Null brings back the client of the hosted database. */
export function setSupabaseClient(client: DatabaseClient | null): void {
  replacement = client && databaseOf(client);
}

function current(): DatabaseWithFiles {
  if (replacement) return replacement;
  if (!hosted) {
    validateConfig();
    const { url, serviceRoleKey } = config.supabase;
    hosted = databaseOf(createHostedClient(url, serviceRoleKey, { auth: STATELESS }));
  }
  return hosted;
}

/**
 * Always stands for the database that applies at the moment of the call. Long lists are better written
 * in pieces of some hundred rows: what the client itself does with them grows with their square.
 */
export const supabase: DatabaseWithFiles = {
  from: (table) => current().from(table),
  rpc: (name, values) => current().rpc(name, values),
  get auth() {
    return current().auth;
  },
  get storage() {
    return current().storage;
  },
};
