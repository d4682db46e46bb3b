/** Whether a key is whole, and its service takes it, before it is saved: "Connected" means more than that something is there. */

import type { SecretToSave } from '#bridge/connections.ts';
import { trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { listApps } from '#integrations/app-store-connect/client/resources.ts';
import {
  type AscCredentials,
  parseAscPrivateKey,
} from '#integrations/app-store-connect/client/token.ts';
import {
  resolveAppleSearchAdsCredentials,
  verifyAppleSearchAdsCredentials,
} from '#integrations/apple-ads/access/credentials.ts';
import { getAccessToken, parseServiceAccountJson } from '#integrations/google-play/access-token.ts';
import { isPermanentGooglePlayConnectError } from '#integrations/google-play/errors.ts';
import { normalizeReportsBucket } from '#integrations/google-play/report-files.ts';
import { resolveSuperwallApp } from '#integrations/superwall/client.ts';
import { serviceAccountDetails } from '#main/secrets/connector-credentials.ts';
import { primarySecretKind } from '#main/secrets/provider-secrets.ts';

type Key = { secret: string; metadata: Record<string, unknown> };

/** By provider. What a key tells of itself is kept beside it. */
const CHECKS = new Map<string, (key: Key) => Promise<Key>>([
  [
    'google_play',
    async ({ secret, metadata }) => {
      const account = serviceAccountDetails(secret);
      if (!account) throw new Error('Google Play credential must be valid JSON.');
      const { clientEmail, projectId, hasPrivateKey } = account;
      if (!clientEmail || !hasPrivateKey) {
        throw new Error('Google Play JSON must include client_email and private_key.');
      }
      await checkServiceAccount(secret);
      const details = { clientEmail, ...(projectId && { projectId }) };
      const typedBucket = trimmedText(metadata.reportsBucket);
      const bucket = typedBucket && { reportsBucket: normalizeReportsBucket(typedBucket) ?? '' };
      return { secret, metadata: { ...metadata, ...details, ...bucket } };
    },
  ],
  [
    'app_store_connect',
    async (key) => {
      // Apple hands out a key's file only once, so nothing else may take its place.
      parseAscPrivateKey(key.secret);
      const issuerId = trimmedText(key.metadata.issuerId);
      const keyId = trimmedText(key.metadata.keyId);
      if (!issuerId || !keyId) {
        throw new Error('App Store Connect requires Issuer ID, Key ID, and the private key.');
      }
      await checkAppStoreKey({ issuerId, keyId, privateKey: key.secret });
      return key;
    },
  ],
  [
    'apple_search_ads',
    async ({ secret, metadata }) => {
      const clientId = trimmedText(metadata.clientId);
      const keyId = trimmedText(metadata.keyId);
      if (!clientId || !keyId) {
        throw new Error(
          'Apple Search Ads requires Client ID, Key ID, and the private key PEM from Account Settings → API.',
        );
      }
      const { privateKey, ...ids } = await resolveAppleSearchAdsCredentials({
        clientId,
        keyId,
        teamId: trimmedText(metadata.teamId) ?? '',
        orgId: trimmedText(metadata.orgId) ?? '',
        privateKey: secret,
      });
      // A typed account must be one of the key's own.
      await verifyAppleSearchAdsCredentials({ privateKey, ...ids });
      return { secret: privateKey, metadata: { ...metadata, ...ids } };
    },
  ],
  [
    'superwall',
    async (key) => {
      await resolveSuperwallApp(key.secret);
      return key;
    },
  ],
]);

/** Refuses what can't work before anything is stored. */
export async function acceptedKey(given: SecretToSave): Promise<Key> {
  const { provider, secretKind, value, metadata = {} } = given;
  const key = { secret: value, metadata };
  const check = secretKind === primarySecretKind(provider) && CHECKS.get(provider);
  return check ? check(key) : key;
}

const REPORTS = 'https://www.googleapis.com/auth/devstorage.read_only';

async function checkAppStoreKey(key: AscCredentials): Promise<void> {
  await listApps(key, { limit: 1 }).catch((error) => {
    // A key that may not list the apps is good all the same.
    if (error instanceof ServiceError && error.kind === 'forbidden') return;
    throw new Error(
      error instanceof ServiceError && error.kind === 'auth'
        ? 'Apple refuses this key. Issuer ID, Key ID and private key must belong together, and the key must be active.'
        : `The key could not be checked, so it was not saved. ${error.message}`,
      { cause: error },
    );
  });
}

async function checkServiceAccount(json: string): Promise<void> {
  await getAccessToken(parseServiceAccountJson(json), [REPORTS]).catch((error) => {
    throw new Error(
      isPermanentGooglePlayConnectError(error)
        ? 'Google refuses this key. Make a new key for the service account in Google Cloud.'
        : `The key could not be checked, so it was not saved. ${error.message}`,
      { cause: error },
    );
  });
}
