/** The user's secrets, each addressed by its provider and kind, in the system's keychain. */

import { randomBytes } from 'node:crypto';
import { SEAL_KEY_BYTES } from '#node/sealed-text.ts';
import { deleteFromKeychain, readKeychain, writeKeychain } from '#shell/keychain.ts';

/** Connection rows name service and account, so neither may change. */
export const KEYCHAIN_SERVICE_NAME = 'orvanta-desktop';

export const keychainAccount = (provider: string, kind: string) => `${provider}/${kind}`;

const PRIMARY_SECRET_KINDS: Readonly<Record<string, string>> = {
  app_store_connect: 'private_key',
  google_play: 'service_account_json',
  apple_search_ads: 'private_key',
  revenuecat: 'secret_key',
  superwall: 'secret_key',
  dataforseo: 'login',
  fal: 'api_key',
  elevenlabs: 'api_key',
};

/** Providers to which the user connects with a key of their own. */
export const CONNECTED_BY_KEY = Object.keys(PRIMARY_SECRET_KINDS);

/** The kind of the one secret that makes the provider usable. */
export function primarySecretKind(provider: string): string {
  return Object.hasOwn(PRIMARY_SECRET_KINDS, provider)
    ? (PRIMARY_SECRET_KINDS[provider] ?? 'api_key')
    : 'api_key';
}

export function readSecret(provider: string, kind: string): Promise<string | null> {
  return readKeychain(KEYCHAIN_SERVICE_NAME, keychainAccount(provider, kind));
}

/** Returns where the secret lies. */
export async function saveSecret(
  provider: string,
  kind: string,
  value: string,
): Promise<{ service: string; account: string }> {
  const account = keychainAccount(provider, kind);
  await writeKeychain(KEYCHAIN_SERVICE_NAME, account, value);
  return { service: KEYCHAIN_SERVICE_NAME, account };
}

/** A secret of the application's own, made once for each installation: it seals what is saved. */
export async function installationSecret(
  provider: string,
  kind: string,
  encoding: 'hex' | 'base64' = 'hex',
): Promise<string> {
  const account = keychainAccount(provider, kind);
  const saved = await readKeychain(KEYCHAIN_SERVICE_NAME, account, { replaces: false });
  if (saved) return saved;
  const secret = randomBytes(SEAL_KEY_BYTES).toString(encoding);
  await saveSecret(provider, kind, secret);
  return secret;
}

/** Whether there was one. */
export function deleteSecret(provider: string, kind: string): Promise<boolean> {
  return deleteFromKeychain(KEYCHAIN_SERVICE_NAME, keychainAccount(provider, kind));
}
