/**
 * Connections and saved keys that no longer belong together, as after a backup: the settings lie in a file,
 * the keys in the system's keychain.
 */

import { providerLabel } from '#common/providers.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { secretPreview } from '#main/secrets/preview.ts';
import {
  CONNECTED_BY_KEY,
  KEYCHAIN_SERVICE_NAME,
  keychainAccount,
  primarySecretKind,
  readSecret,
} from '#main/secrets/provider-secrets.ts';
import { addNotice } from '#node/notices.ts';
import { refileRevenueCatKeys } from './revenuecat-connection.ts';

export async function relistConnections(database: DesktopDatabase): Promise<void> {
  const found: string[] = [];
  const keyless: string[] = [];
  for (const provider of CONNECTED_BY_KEY) {
    const isListed = database.hasConnectedCredential(provider);
    const secretKind = primarySecretKind(provider);
    const secret = await readSecret(provider, secretKind);
    if (isListed && !secret) {
      database.clearSecretConnection(provider);
      keyless.push(providerLabel(provider));
    }
    if (isListed || !secret) continue;
    // Everything else that the settings show is read from the keychain too.
    const metadata = { keyPreview: secretPreview(secret) };
    const account = keychainAccount(provider, secretKind);
    database.markSecretSaved({ provider, secretKind, metadata }, KEYCHAIN_SERVICE_NAME, account);
    if (provider === 'revenuecat') await refileRevenueCatKeys(database);
    found.push(providerLabel(provider));
  }
  if (found.length > 0) {
    addNotice(`These connections are listed again from your saved keys: ${found.join(', ')}.`);
  }
  if (keyless.length > 0) {
    addNotice(
      `The keychain of this computer has no keys for ${keyless.join(', ')}: please enter them again in Settings → Connections.`,
    );
  }
}
