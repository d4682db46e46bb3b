/** RevenueCat connected by signing in there. The tokens lapse, so whoever reads them gets renewed ones. */

import { normalizeEmail } from '#common/email.ts';
import { errorMessage } from '#common/error-message.ts';
import { trimmedText } from '#common/loose-values.ts';
import { askedOnce, type RequestFailure, requestJson } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { renewedElsewhere } from '#server/renewed-elsewhere.ts';
import { readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { refuseOnOwnersMachine } from '#server/store-accounts.ts';
import {
  consumeOAuthState,
  createOAuthState,
  type OAuthStateRequest,
  purgeExpiredOAuthStates,
} from '../ad-connections.ts';
import { markCredentialsSaved } from '../sync-health/cloud-syncs.ts';
import { listProjectApps, listProjects, RevenueCatApiError } from './client.ts';

export type RevenueCatOAuthTokens = {
  accessToken: string;
  refreshToken: string | null;
  expiresAt: string;
  refreshExpiresAt: string;
  /** What the owner has granted. */
  scope: string | null;
};

const SESSION_EXPIRED =
  'RevenueCat session expired. Reconnect RevenueCat in Settings → Data sources.';

const ACCESS_SECONDS = 3600;
const REFRESH_DAYS = 30;
/** A call that begins now shall still end with the same token. */
const RENEW_BEFORE_MS = 5 * 60_000;
const MAX_ERROR = 500;

const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString();

type RevenueCatConnectionRow = NonNullable<Awaited<ReturnType<typeof readConnectionRow>>>;

export async function readConnectionRow(owner: string) {
  const { data } = await supabase
    .from('revenuecat_credentials')
    .select()
    .eq('owner_email', owner)
    .maybeSingle();
  return data;
}

// Signing in

const STATES = 'revenuecat_oauth_states';

export const createRevenueCatOAuthState = (asked: OAuthStateRequest) =>
  createOAuthState(STATES, asked);
export const consumeRevenueCatOAuthState = (state: string) => consumeOAuthState(STATES, state);
export const purgeExpiredRevenueCatOAuthStates = () => purgeExpiredOAuthStates(STATES);

export function buildRevenueCatAuthorizeUrl(asked: { redirectUri: string; state: string }): string {
  const { clientId, scopes } = config.oauth.revenuecat;
  const address = new URL(`${serviceAddress('revenuecat')}/oauth2/authorize`);
  address.search = new URLSearchParams({
    client_id: clientId,
    response_type: 'code',
    redirect_uri: asked.redirectUri,
    scope: scopes,
    state: asked.state,
  }).toString();
  return address.href;
}

export const exchangeRevenueCatCode = (code: string, redirectUri: string) =>
  requestTokens({ grant_type: 'authorization_code', code, redirect_uri: redirectUri });

export const refreshRevenueCatAccessToken = (refreshToken: string) =>
  requestTokens({ grant_type: 'refresh_token', refresh_token: refreshToken });

async function requestTokens(form: Record<string, string>): Promise<RevenueCatOAuthTokens> {
  const { clientId, clientSecret } = config.oauth.revenuecat;
  if (!clientId || !clientSecret) {
    const problem = 'RevenueCat OAuth is not configured.';
    throw new RevenueCatApiError(503, 'OAUTH_NOT_CONFIGURED', problem);
  }
  const client = Buffer.from(`${clientId}:${clientSecret}`).toString('base64');
  const answer = await requestJson('revenuecat', '/oauth2/token', {
    ...askedOnce,
    method: 'POST',
    headers: { Authorization: `Basic ${client}` },
    body: new URLSearchParams(form),
    toError: tokenError,
  });
  const accessToken = trimmedText(answer.access_token);
  if (!accessToken) {
    const problem = 'RevenueCat did not return an access token.';
    throw new RevenueCatApiError(502, 'OAUTH_TOKEN_ERROR', problem);
  }
  const seconds = typeof answer.expires_in === 'number' ? answer.expires_in : ACCESS_SECONDS;
  return {
    accessToken,
    refreshToken: trimmedText(answer.refresh_token),
    expiresAt: inSeconds(seconds),
    refreshExpiresAt: inSeconds(REFRESH_DAYS * 86_400),
    scope: trimmedText(answer.scope),
  };
}

function tokenError(failure: RequestFailure): RevenueCatApiError {
  const { status, body, message } = failure;
  const code = trimmedText(body?.error);
  if (code === 'invalid_grant') {
    return new RevenueCatApiError(401, 'OAUTH_TOKEN_ERROR', SESSION_EXPIRED);
  }
  const said = trimmedText(body?.error_description) ?? code ?? message;
  const shown = status === null || status >= 500 ? 502 : status;
  return new RevenueCatApiError(shown, 'OAUTH_TOKEN_ERROR', said, failure);
}

/** Those that were asked for and not granted. An answer that names none grants all of them. */
export function missingScopes({ oauth_scopes: granted }: RevenueCatConnectionRow): string[] {
  const named = granted?.split(/\s+/);
  const asked = config.oauth.revenuecat.scopes.split(' ');
  return named ? asked.filter((scope) => !named.includes(scope)) : [];
}

export async function saveRevenueCatOAuthConnection({
  ownerEmail,
  tokens,
}: {
  ownerEmail: string;
  tokens: RevenueCatOAuthTokens;
}): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  const row = await readConnectionRow(owner);
  const known = { project_id: row?.project_id ?? null, project_name: row?.project_name ?? null };
  const choosing = chooseProject(tokens.accessToken, known);
  const project = await optional('the projects of a RevenueCat account', known, choosing);
  const stored = { owner_email: owner, auth_type: 'oauth', ...project };
  const changes = { ...stored, ...(await storeTokens(owner, row, tokens)) };
  await supabase.from('revenuecat_credentials').upsert(changes, { onConflict: 'owner_email' });
  await markCredentialsSaved(owner, 'revenuecat');
}

type ChosenProject = Pick<RevenueCatConnectionRow, 'project_id' | 'project_name'>;

/** The one of before, else that with the most apps. */
async function chooseProject(accessToken: string, known: ChosenProject): Promise<ChosenProject> {
  const projects = await listProjects(accessToken);
  const sizes = new Map<string, number>();
  if (!projects.some(({ id }) => id === known.project_id)) {
    await Promise.all(
      projects.map(async ({ id }) =>
        sizes.set(id, (await listProjectApps(accessToken, id)).length),
      ),
    );
  }
  const sizeOf = ({ id }: { id: string }) => (id === known.project_id ? 1 : (sizes.get(id) ?? 0));
  const [chosen] = projects.toSorted((a, b) => sizeOf(b) - sizeOf(a));
  return chosen ? { project_id: chosen.id, project_name: chosen.name } : known;
}

// Staying signed in

async function storeTokens(
  owner: string,
  row: RevenueCatConnectionRow | null,
  tokens: RevenueCatOAuthTokens,
) {
  const { accessToken, refreshToken } = tokens;
  const refreshId = row?.refresh_token_secret_id ?? null;
  const now = new Date().toISOString();
  return {
    secret_key_secret_id: await upsertVaultSecret(
      row?.secret_key_secret_id ?? null,
      `rc_sk_${owner}`,
      accessToken,
    ),
    refresh_token_secret_id: refreshToken
      ? await upsertVaultSecret(refreshId, `rc_rtk_${owner}`, refreshToken)
      : refreshId,
    oauth_scopes: tokens.scope,
    oauth_token_expires_at: tokens.expiresAt,
    oauth_refresh_expires_at: tokens.refreshExpiresAt,
    last_verified_at: now,
    last_error: null,
    updated_at: now,
  };
}

const isDue = ({ oauth_token_expires_at: end }: RevenueCatConnectionRow) =>
  !(Date.parse(end ?? '') - RENEW_BEFORE_MS > Date.now());

/** By owner: a refresh token is good for one renewal. */
const renewals = new Map<string, Promise<string | null>>();

/** The row's token, renewed where that is due. */
export function currentAccessToken(row: RevenueCatConnectionRow): Promise<string | null> {
  if (!isDue(row)) return readVaultSecret(row.secret_key_secret_id);
  return renewals.getOrInsertComputed(row.owner_email, (owner) =>
    renew(row).finally(() => renewals.delete(owner)),
  );
}

async function renew(row: RevenueCatConnectionRow): Promise<string | null> {
  const { owner_email: owner } = row;
  const change = (changes: object) =>
    supabase.from('revenuecat_credentials').update(changes).eq('owner_email', owner);
  try {
    const refreshToken = await readVaultSecret(row.refresh_token_secret_id);
    if (!refreshToken) throw new RevenueCatApiError(401, 'OAUTH_TOKEN_ERROR', SESSION_EXPIRED);
    const tokens = await refreshRevenueCatAccessToken(refreshToken);
    await change(await storeTokens(owner, row, tokens));
    return tokens.accessToken;
  } catch (error) {
    const isOver = row.last_error === SESSION_EXPIRED;
    const read = () => readConnectionRow(owner);
    const newer = isOver ? null : await renewedElsewhere(read, (stored) => !isDue(stored));
    if (newer) return readVaultSecret(newer.secret_key_secret_id);
    await change({
      last_error: errorMessage(error).slice(0, MAX_ERROR),
      updated_at: new Date().toISOString(),
    });
    throw error;
  }
}
