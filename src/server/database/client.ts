/** The database client that all services share: bound to the hosted database, or to a local one. */

import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { type Database, databaseOf } from '#common/database.ts';
import { config, validateConfig } from '#server/config/config.ts';
import { type AccountDatabase, createAccountFetch } from './account-database.ts';
import { createLocalPostgrestFetch, type EndpointOptions } from './endpoint.ts';

const STATELESS = { autoRefreshToken: false, persistSession: false, detectSessionInUrl: false };

/** Names the local database in the client's requests, which never leave the process. */
const LOCAL_URL = 'http://database.localhost';

/**
 * A client of the hosted service's kind whose every request a local database answers, but for those
 * tables that lie in the account's.
 */
export function createLocalSupabaseClient(
  options: EndpointOptions,
  account: AccountDatabase | null = null,
): SupabaseClient {
  const answerRest = createLocalPostgrestFetch(options);
  const askAccount = account && createAccountFetch(account);
  const answer = async (input: RequestInfo | URL, init?: RequestInit): Promise<Response> => {
    const { pathname } = new URL(input instanceof Request ? input.url : input);
    if (pathname.startsWith('/rest/v1/'))
      return askAccount?.(input, init) ?? answerRest(input, init);
    return Response.json({ message: `Not available in local mode: ${pathname}` }, { status: 501 });
  };
  return createClient(LOCAL_URL, 'local', {
    auth: STATELESS,
    global: { fetch: answer },
    realtime: { transport: SilentSocket },
  });
}

/** A local database announces no changes: a subscription waits without ever connecting. */
class SilentSocket extends EventTarget {
  readonly CONNECTING = 0;
  readonly OPEN = 1;
  readonly CLOSING = 2;
  readonly CLOSED = 3;
  readonly readyState = this.CONNECTING;
  readonly url = LOCAL_URL;
  readonly protocol = '';
  onopen = null;
  onmessage = null;
  onclose = null;
  onerror = null;

  close(): void {
    this.dispatchEvent(new Event('close'));
  }

  send(): void {
    throw new Error('A local database has no live changes.');
  }
}

type DatabaseWithFiles = Database & Pick<SupabaseClient, 'storage'>;

let replacement: DatabaseWithFiles | null = null;
let hosted: DatabaseWithFiles | null = null;

/** Null brings back the client of the hosted database. */
export function setSupabaseClient(client: SupabaseClient | null): void {
  replacement = client && databaseOf(client);
}

function current(): DatabaseWithFiles {
  if (replacement) return replacement;
  if (!hosted) {
    validateConfig();
    const { url, serviceRoleKey } = config.supabase;
    hosted = databaseOf(createClient(url, serviceRoleKey, { auth: STATELESS }));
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
