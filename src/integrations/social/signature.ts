/** Signs requests with keys of four parts (OAuth 1.0a). */

import { createHmac, randomBytes } from 'node:crypto';
import type { SocialCredentials } from '#common/social-credentials.ts';

type Keys = SocialCredentials['twitter'];

type SignedRequest = {
  method: string;
  /** Without its query. */
  address: string;
  /** All of the query; JSON and files aren't signed. */
  query?: Readonly<Record<string, string>>;
};

type Stamp = { nonce: string; seconds: number };

const newStamp = (): Stamp => ({
  nonce: randomBytes(16).toString('hex'),
  seconds: Math.floor(Date.now() / 1000),
});

/** The value of the `Authorization` header. */
export function signedHeader(request: SignedRequest, keys: Keys, stamp = newStamp()): string {
  const own = {
    oauth_consumer_key: keys.apiKey,
    oauth_nonce: stamp.nonce,
    oauth_signature_method: 'HMAC-SHA1',
    oauth_timestamp: String(stamp.seconds),
    oauth_token: keys.accessToken,
    oauth_version: '1.0',
  };
  const parameters = Object.entries({ ...request.query, ...own })
    .map(([name, value]) => `${encoded(name)}=${encoded(value)}`)
    .sort()
    .join('&');
  const base = [request.method, request.address, parameters].map(encoded).join('&');
  const key = `${encoded(keys.apiSecret)}&${encoded(keys.accessTokenSecret)}`;
  const signature = createHmac('sha1', key).update(base).digest('base64');
  const fields = Object.entries({ ...own, oauth_signature: signature });
  return `OAuth ${fields.map(([name, value]) => `${name}="${encoded(value)}"`).join(', ')}`;
}

/** `encodeURIComponent` leaves out some characters that the signature needs encoded. */
const encoded = (text: string) =>
  encodeURIComponent(text).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
