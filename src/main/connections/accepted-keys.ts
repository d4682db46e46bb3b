/** Whether a store takes a key, asked before the key is saved: "Connected" means more than that something is there. */

import { ServiceError } from '#common/service-error.ts';
import { listApps } from '#integrations/app-store-connect/client/resources.ts';
import type { AscCredentials } from '#integrations/app-store-connect/client/token.ts';
import { getAccessToken, parseServiceAccountJson } from '#integrations/google-play/access-token.ts';
import { isPermanentGooglePlayConnectError } from '#integrations/google-play/errors.ts';

const REPORTS = 'https://www.googleapis.com/auth/devstorage.read_only';

export async function checkAppStoreKey(key: AscCredentials): Promise<void> {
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

export async function checkServiceAccount(json: string): Promise<void> {
  await getAccessToken(parseServiceAccountJson(json), [REPORTS]).catch((error) => {
    throw new Error(
      isPermanentGooglePlayConnectError(error)
        ? 'Google refuses this key. Make a new key for the service account in Google Cloud.'
        : `The key could not be checked, so it was not saved. ${error.message}`,
      { cause: error },
    );
  });
}
