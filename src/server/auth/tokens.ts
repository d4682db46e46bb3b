/** Sign-in tokens of the two auth projects: the web app's and the API's. */

import { createHash } from 'node:crypto';
import type { SupabaseClient } from '@supabase/supabase-js';
import { createRemoteJWKSet, decodeJwt, type JWTPayload, jwtVerify } from 'jose';
import { cache } from '../cache.ts';
// Loads the environment files that may hold the variables below.
import '../config/config.ts';
import { createHostedClient } from '../database/hosted-client.ts';

type TokenSource = 'web' | 'api';

type ResolvedTokenIdentity = {
  /** The project that vouched for the token. */
  source: TokenSource;
  email: string;
  /** The user's id inside that project. */
  rawUserId: string;
};

const TOKEN_RESOLUTION_TTL_MS = 60_000;
const ADDRESS_VARIABLES = { web: 'ORVANT_WEB_SUPABASE_URL', api: 'SUPABASE_URL' } as const;
const WITHOUT_SESSION = { auth: { autoRefreshToken: false, persistSession: false } };

const keySets = new Map<TokenSource, ReturnType<typeof createRemoteJWKSet>>();
let webClient: SupabaseClient | null = null;
let apiClient: SupabaseClient | null | undefined;

/** Who a bearer token belongs to, or null; a signed-out token may pass for another minute. */
export async function resolveSupabaseToken(token: string): Promise<ResolvedTokenIdentity | null> {
  const key = `jwt-resolved:${createHash('sha256').update(token).digest('hex')}`;
  const known = await cache.getIfPresent<ResolvedTokenIdentity>(key, TOKEN_RESOLUTION_TTL_MS);
  if (known) return known;
  const identity =
    (await verifyLocally(token)) ??
    (await askAuthService('web', token)) ??
    (await askAuthService('api', token));
  if (identity) cache.set(key, identity, TOKEN_RESOLUTION_TTL_MS);
  return identity;
}

/** By the issuer's published keys, so that most requests need no call to the auth service. */
async function verifyLocally(token: string): Promise<ResolvedTokenIdentity | null> {
  try {
    const { iss } = decodeJwt(token);
    const source = (['web', 'api'] as const).find((one) => iss && issuerOf(one) === iss);
    if (!iss || !source) return null;
    const { payload } = await jwtVerify<JWTPayload>(token, keySetOf(source, iss), {
      issuer: iss,
      algorithms: ['ES256', 'RS256'],
    });
    const { role, email, sub } = payload;
    if (role !== 'authenticated' || typeof email !== 'string' || typeof sub !== 'string') {
      return null;
    }
    return { source, email, rawUserId: sub };
  } catch {
    // Not a token of ours, or no longer one: the auth services decide.
    return null;
  }
}

function issuerOf(source: TokenSource): string | null {
  const address = process.env[ADDRESS_VARIABLES[source]];
  return address ? `${address.replace(/\/+$/, '')}/auth/v1` : null;
}

/** The library keeps the keys for ten minutes and fetches unknown ones at most every 30 seconds. */
function keySetOf(source: TokenSource, issuer: string): ReturnType<typeof createRemoteJWKSet> {
  const keySet =
    keySets.get(source) ?? createRemoteJWKSet(new URL(`${issuer}/.well-known/jwks.json`));
  keySets.set(source, keySet);
  return keySet;
}

async function askAuthService(
  source: TokenSource,
  token: string,
): Promise<ResolvedTokenIdentity | null> {
  try {
    const client = source === 'web' ? getWebSupabaseClient() : getApiSupabaseClient();
    const { data, error } = (await client?.auth.getUser(token)) ?? {};
    if (error || !data?.user?.email) return null;
    return { source, email: data.user.email, rawUserId: data.user.id };
  } catch {
    // A project that isn't configured or can't be reached vouches for nobody.
    return null;
  }
}

function getWebSupabaseClient(): SupabaseClient {
  const { ORVANT_WEB_SUPABASE_URL: url, ORVANT_WEB_SUPABASE_ANON_KEY: key } = process.env;
  if (webClient) return webClient;
  if (!url || !key) {
    throw new Error('ORVANT_WEB_SUPABASE_URL or ORVANT_WEB_SUPABASE_ANON_KEY not configured');
  }
  webClient = createHostedClient(url, key, WITHOUT_SESSION);
  return webClient;
}

/** Decided once: a process without the API project stays without it. */
function getApiSupabaseClient(): SupabaseClient | null {
  if (apiClient === undefined) {
    const { SUPABASE_URL: url, SUPABASE_ANON_KEY, SUPABASE_SERVICE_ROLE_KEY } = process.env;
    const key = SUPABASE_ANON_KEY ?? SUPABASE_SERVICE_ROLE_KEY;
    apiClient = url && key ? createHostedClient(url, key, WITHOUT_SESSION) : null;
  }
  return apiClient;
}
