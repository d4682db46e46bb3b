/** Access tokens, granted for a client secret that the owner's API key signs. */

import { createHash, createPrivateKey, type KeyObject } from 'node:crypto';
import { type RequestFailure, requestJson } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { normalizePemPrivateKey } from '#server/config/private-key.ts';
import { AppleSearchAdsError } from './error.ts';

/** What signs in to Apple Ads. */
export type AppleAdsCredentials = {
  clientId: string;
  teamId: string;
  keyId: string;
  orgId: string;
  /** The PEM text of an elliptic-curve key. */
  privateKey: string;
};

/** Of a client secret, and of an access token whose answer names no lifetime. */
const TOKEN_TTL_SECONDS = 3600;
const MIN_SECONDS_LEFT = 60;
const EXCHANGE_TIMEOUT_MS = 30_000;

const INVALID_PRIVATE_KEY_MESSAGE =
  'The Apple Ads private key cannot be read. Paste the whole text of the private key file that belongs to your API key, not the public key that you uploaded to Apple Ads.';

export function parseAppleSearchAdsPrivateKey(text: string): KeyObject {
  let key: KeyObject | null = null;
  try {
    // Node.js would also read a private key that follows a certificate in the same text.
    const isPublic = /-----BEGIN (?:[A-Z]+ )*(?:PUBLIC KEY|CERTIFICATE)-----/.test(text);
    key = isPublic ? null : createPrivateKey(normalizePemPrivateKey(text));
  } catch {
    // Not a key at all: refused below like a key of another kind.
  }
  if (key?.asymmetricKeyDetails?.namedCurve !== 'prime256v1') {
    throw new AppleSearchAdsError(400, 'ASA_INVALID_PRIVATE_KEY', INVALID_PRIVATE_KEY_MESSAGE);
  }
  return key;
}

const REFUSED_CLIENT_MESSAGE =
  'Apple Ads does not know this API key. Check that client ID, team ID, key ID and private key belong together.';

async function buildClientSecretJwt(credentials: AppleAdsCredentials): Promise<string> {
  const key = parseAppleSearchAdsPrivateKey(credentials.privateKey);
  const { SignJWT } = await import('jose');
  const now = Math.floor(Date.now() / 1000);
  return new SignJWT({
    sub: credentials.clientId.trim(),
    aud: `https://${new URL(serviceAddress('apple-id')).host}`,
    iss: credentials.teamId.trim(),
    iat: now,
    exp: now + TOKEN_TTL_SECONDS,
  })
    .setProtectedHeader({ alg: 'ES256', kid: credentials.keyId.trim(), typ: 'JWT' })
    .sign(key);
}

const tokens = new Map<string, { token: string; expiresAt: number }>();

/** The ids aren't secret: only the private key proves whose token it is. */
function cacheKeyOf({ clientId, teamId, keyId, privateKey }: AppleAdsCredentials): string {
  return createHash('sha256')
    .update(JSON.stringify([clientId, teamId, keyId, privateKey].map((part) => part.trim())))
    .digest('base64');
}

/** For a token that was refused before its time. */
export function forgetAccessToken(credentials: AppleAdsCredentials): void {
  tokens.delete(cacheKeyOf(credentials));
}

export async function getAppleSearchAdsAccessToken(
  credentials: AppleAdsCredentials,
): Promise<string> {
  const cacheKey = cacheKeyOf(credentials);
  const now = Math.floor(Date.now() / 1000);
  const cached = tokens.get(cacheKey);
  if (cached && cached.expiresAt - MIN_SECONDS_LEFT > now) return cached.token;

  const grant = await exchangeAccessToken(credentials);
  tokens.set(cacheKey, { token: grant.token, expiresAt: now + grant.lifetime });
  return grant.token;
}

async function exchangeAccessToken(
  credentials: AppleAdsCredentials,
): Promise<{ token: string; lifetime: number }> {
  const form = new URLSearchParams({
    grant_type: 'client_credentials',
    client_id: credentials.clientId.trim(),
    client_secret: await buildClientSecretJwt(credentials),
    scope: 'searchadsorg',
  });
  const body = await requestJson('apple-id', '/auth/oauth2/token', {
    method: 'POST',
    body: form,
    // A further token does no harm.
    isRead: true,
    isTimed: true,
    timeoutMs: EXCHANGE_TIMEOUT_MS,
    toError: exchangeError,
  });
  if (typeof body.access_token !== 'string' || !body.access_token) {
    throw new AppleSearchAdsError(502, 'ASA_TOKEN_INVALID', 'Token response missing access_token');
  }
  return { token: body.access_token, lifetime: Number(body.expires_in) || TOKEN_TTL_SECONDS };
}

function exchangeError(failure: RequestFailure): AppleSearchAdsError {
  const { kind, status, body, text, message } = failure;
  const isRefusal = status !== null && status >= 400 && kind !== 'clock';
  const refusal =
    body?.error === 'invalid_client'
      ? REFUSED_CLIENT_MESSAGE
      : text.slice(0, 500) || `Apple Search Ads token exchange failed (${status})`;
  return new AppleSearchAdsError(
    status ?? 502,
    'ASA_TOKEN_EXCHANGE_FAILED',
    isRefusal ? refusal : message,
    failure,
  );
}
