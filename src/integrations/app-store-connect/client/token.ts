/** The signed tokens that identify an owner's API key. */

import { createHash, createPrivateKey, type KeyObject, sign } from 'node:crypto';
import { normalizePemPrivateKey } from '#server/config/private-key.ts';
import { AppStoreConnectError } from './error.ts';

export type AscCredentials = {
  issuerId: string;
  keyId: string;
  /** The text of the key's .p8 file. */
  privateKey: string;
  ownerEmail?: string;
  vendorNumber?: string | null;
};

type AscToken = {
  token: string;
  /** Seconds since the epoch. */
  expiresAt: number;
};

/** The service refuses tokens that live longer than 20 minutes; the rest is room for wrong clocks. */
const TOKEN_TTL_SECONDS = 15 * 60;

/** A token that is about to expire could do so on its way. */
const MIN_SECONDS_LEFT = 30;

const tokens = new Map<string, AscToken>();

export function getJwtToken(credentials: AscCredentials): string {
  const issuerId = credentials.issuerId?.trim();
  const keyId = credentials.keyId?.trim();
  const privateKey = normalizePemPrivateKey(credentials.privateKey ?? '');
  if (!issuerId || !keyId || !privateKey) {
    throw new AppStoreConnectError(
      400,
      'ASC_CREDENTIALS_MISSING',
      'issuerId, keyId and privateKey are required',
    );
  }
  const cacheKey = createHash('sha256')
    .update(JSON.stringify([issuerId, keyId, privateKey]))
    .digest('base64');
  const cached = tokens.get(cacheKey);
  if (cached && cached.expiresAt - Date.now() / 1000 > MIN_SECONDS_LEFT) return cached.token;
  const fresh = createJwtToken({ issuerId, keyId, privateKey });
  tokens.set(cacheKey, fresh);
  return fresh.token;
}

export function createJwtToken(
  credentials: AscCredentials,
  ttlSeconds: number = TOKEN_TTL_SECONDS,
): AscToken {
  const expiresAt = Math.floor(Date.now() / 1000) + ttlSeconds;
  const input = [
    { alg: 'ES256', kid: credentials.keyId, typ: 'JWT' },
    { iss: credentials.issuerId, exp: expiresAt, aud: 'appstoreconnect-v1' },
  ]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');
  const signature = sign('sha256', Buffer.from(input), {
    key: parseAscPrivateKey(credentials.privateKey),
    dsaEncoding: 'ieee-p1363',
  });
  return { token: `${input}.${signature.toString('base64url')}`, expiresAt };
}

export function parseAscPrivateKey(text: string): KeyObject {
  let key: KeyObject | null = null;
  try {
    key = createPrivateKey(normalizePemPrivateKey(text));
  } catch {
    // Not a key at all: refused below like a key of another kind.
  }
  if (key?.asymmetricKeyDetails?.namedCurve !== 'prime256v1') {
    throw new AppStoreConnectError(
      400,
      'ASC_PRIVATE_KEY_INVALID',
      'The App Store Connect private key cannot be read. Paste the whole text of the .p8 file that belongs to this key ID.',
    );
  }
  return key;
}
