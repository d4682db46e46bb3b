/** Google's token endpoint: grants access for an assertion that a service account's key has signed. */

import { createPublicKey, generateKeyPairSync, type KeyObject, randomUUID } from 'node:crypto';
import { Hono, type MiddlewareHandler } from 'hono';
import { decodeProtectedHeader, jwtVerify } from 'jose';
import { errorMessage } from '#common/error-message.ts';
import { accountKey } from './account-keys.ts';
import { type GoogleEnv, googleError } from './google-answers.ts';

const SCOPE_BASE = 'https://www.googleapis.com/auth/';
const TOKEN_SECONDS = 3599;

type GoogleAccounts = {
  /** The key file that the console hands out, as text. */
  serviceAccountJson: string;
  /** `POST /token`. */
  tokenEndpoint: Hono<GoogleEnv>;
  /** Refuses requests without a valid token of that scope. */
  requireScope: (scope: string) => MiddlewareHandler<GoogleEnv>;
  /** Forgets every token that was granted: the next request is answered 401. */
  revokeTokens: () => void;
};

export function createGoogleAccounts(): GoogleAccounts {
  const { privateKey, keyId } = accountKey(
    'google',
    () => generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey,
  );
  const clientEmail = 'orvanta@lantern-row.iam.gserviceaccount.example';
  const grants = new Map<string, { scopes: string[]; until: number }>();

  const tokenEndpoint = new Hono<GoogleEnv>().post('/token', async (c) => {
    const form = await c.req.parseBody();
    if (form.grant_type !== 'urn:ietf:params:oauth:grant-type:jwt-bearer') {
      return c.json(
        { error: 'unsupported_grant_type', error_description: 'Invalid grant_type' },
        400,
      );
    }
    const endpoint = new URL(c.req.url);
    const scope = await scopeOf(
      String(form.assertion ?? ''),
      createPublicKey(privateKey),
      clientEmail,
      endpoint.origin + endpoint.pathname,
    );
    if ('refusal' in scope) {
      return c.json({ error: 'invalid_grant', error_description: scope.refusal }, 400);
    }
    const token = `ya29.${randomUUID()}`;
    grants.set(token, { scopes: scope.scopes, until: Date.now() + TOKEN_SECONDS * 1000 });
    return c.json({ access_token: token, expires_in: TOKEN_SECONDS, token_type: 'Bearer' });
  });

  return {
    serviceAccountJson: JSON.stringify(
      {
        type: 'service_account',
        project_id: 'lantern-row',
        private_key_id: keyId.replaceAll('-', ''),
        private_key: privateKey.export({ type: 'pkcs8', format: 'pem' }),
        client_email: clientEmail,
        client_id: '108204417000000000001',
      },
      null,
      2,
    ),
    tokenEndpoint,
    revokeTokens: () => grants.clear(),
    requireScope: (scope) => async (c, next) => {
      const token = /^Bearer (.+)$/.exec(c.req.header('authorization') ?? '')?.[1] ?? '';
      const grant = grants.get(token);
      if (!grant || grant.until <= Date.now()) {
        return googleError(c, 401, 'Request had invalid authentication credentials.');
      }
      if (!grant.scopes.includes(SCOPE_BASE + scope)) {
        return googleError(c, 403, 'Request had insufficient authentication scopes.');
      }
      return next();
    },
  };
}

async function scopeOf(
  assertion: string,
  key: KeyObject,
  issuer: string,
  audience: string,
): Promise<{ scopes: string[] } | { refusal: string }> {
  try {
    if (decodeProtectedHeader(assertion).typ !== 'JWT') return { refusal: 'Invalid JWT header.' };
    const { payload } = await jwtVerify(assertion, key, {
      algorithms: ['RS256'],
      issuer,
      audience,
      maxTokenAge: '1h',
      requiredClaims: ['exp', 'scope'],
    });
    if ((payload.exp ?? 0) - (payload.iat ?? 0) > 3600) {
      return { refusal: 'Invalid JWT: Token must be a short-lived token (60 minutes).' };
    }
    return { scopes: String(payload.scope).split(' ') };
  } catch (error) {
    return { refusal: `Invalid JWT: ${errorMessage(error)}` };
  }
}
