/** The token of an owner's Linear workspace: a pasted key, or one of a sign-in that must be renewed. */

import { errorMessage } from '#common/error-message.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { createLogger } from '#node/logger.ts';
import { askedOnce, requestJson } from '#node/request.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { decryptCredentials, encryptCredentials } from '#server/integration-credentials.ts';
import { optional } from '#server/optional.ts';
import { renewedElsewhere } from '#server/renewed-elsewhere.ts';
import { persistIntegrationLastError } from '../executor-interface.ts';
import { recordIntegrationIssue } from '../integration-health.ts';

const REFRESH_BUFFER_MS = 30 * 60_000;
const EXPIRED = 'Linear session expired — reconnect to resume.';

const log = createLogger('oauth');

/** Null without one. */
export function linearTokenOf({ accessToken, token, apiKey }: LooseRecord): string | null {
  const found = [accessToken, token, apiKey].find((one) => typeof one === 'string' && one);
  return found ? String(found) : null;
}

/** A refresh token is good for one use, so whoever comes meanwhile waits for the same renewal. */
const renewals = new Map<string, Promise<LooseRecord>>();

/** The credentials to use: renewed when their token is about to expire, and if not, as they were. */
export async function refreshLinearTokenIfNeeded(
  ownerEmail: string,
  credentials: LooseRecord,
): Promise<LooseRecord> {
  if (!credentials.refreshToken) return credentials;
  const running = renewals.get(ownerEmail);
  if (running) return running;
  const renewal = renewIfNeeded(ownerEmail, credentials).finally(() => renewals.delete(ownerEmail));
  renewals.set(ownerEmail, renewal);
  return renewal;
}

async function renewIfNeeded(ownerEmail: string, given: LooseRecord): Promise<LooseRecord> {
  const row = await readRow(ownerEmail);
  // Since they were read somebody may have renewed them.
  const credentials = row?.credentials.refreshToken ? row.credentials : given;
  const isFresh = Date.parse(row?.expiresAt ?? '') - Date.now() > REFRESH_BUFFER_MS;
  const { clientId, clientSecret } = config.oauth.linear;
  if (isFresh || !clientId || !clientSecret) return credentials;
  try {
    const answer = await askForToken(String(credentials.refreshToken));
    return await store(ownerEmail, credentials, answer);
  } catch (error) {
    log.warn(`linear refresh failed for ${ownerEmail}: ${errorMessage(error)}`);
    const isRefused = error instanceof ServiceError && [400, 401].includes(error.status ?? 0);
    if (!isRefused) return credentials;
    const latest = await renewedElsewhere(
      () => readRow(ownerEmail),
      (stored) => stored.credentials.refreshToken !== credentials.refreshToken,
    );
    if (latest) return latest.credentials;
    // The list of issues goes by what the integration says of itself.
    await persistIntegrationLastError(ownerEmail, 'linear', EXPIRED);
    await recordIntegrationIssue({ ownerEmail, provider: 'linear', message: EXPIRED });
    return credentials;
  }
}

async function askForToken(refreshToken: string): Promise<LooseRecord> {
  const { clientId, clientSecret } = config.oauth.linear;
  const answer = await requestJson('linear', '/oauth/token', {
    ...askedOnce,
    method: 'POST',
    body: new URLSearchParams({
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: clientId,
      client_secret: clientSecret,
    }),
  });
  if (!answer.access_token) throw new Error('no access token in the answer');
  return answer;
}

async function store(
  ownerEmail: string,
  credentials: LooseRecord,
  answer: LooseRecord,
): Promise<LooseRecord> {
  const renewed = {
    ...credentials,
    accessToken: answer.access_token,
    token: answer.access_token,
    refreshToken: answer.refresh_token || credentials.refreshToken,
  };
  const seconds = Number(answer.expires_in);
  const change = supabase
    .from('cofounder_integrations')
    .update({
      encrypted_credentials: encryptCredentials(renewed),
      oauth_expires_at: seconds > 0 ? new Date(Date.now() + seconds * 1000).toISOString() : null,
      oauth_token_type: String(answer.token_type || 'Bearer'),
      last_error: null,
    })
    .eq('owner_email', ownerEmail)
    .eq('provider', 'linear');
  // The old token is spent, so the new one counts whether it could be kept or not.
  await optional('the record of a renewed Linear token', null, change);
  return renewed;
}

async function readRow(ownerEmail: string) {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('encrypted_credentials, oauth_expires_at')
    .eq('owner_email', ownerEmail)
    .eq('provider', 'linear')
    .maybeSingle();
  return (
    data && {
      credentials: decryptCredentials(data.encrypted_credentials),
      expiresAt: data.oauth_expires_at,
    }
  );
}
