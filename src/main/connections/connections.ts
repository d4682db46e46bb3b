/** Saving, showing and removing the user's key of a provider. A page gets previews, never a secret. */

import type { ConnectionFormState, LocalConnection, SecretToSave } from '#bridge/connections.ts';
import { trimmedText } from '#common/loose-values.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import {
  mirrorCredentialsAfterSave,
  removeMirroredCredentials,
  serviceAccountDetails,
} from '#main/secrets/connector-credentials.ts';
import { secretPreview } from '#main/secrets/preview.ts';
import {
  deleteSecret,
  primarySecretKind,
  readSecret,
  saveSecret,
} from '#main/secrets/provider-secrets.ts';
import { acceptedKey } from './accepted-keys.ts';
import { refileRevenueCatKeys } from './revenuecat-connection.ts';

/** Members of the form that are secrets' companions: saved beside them, and shown again. */
const COMPANIONS = {
  issuerId: 'issuer_id',
  keyId: 'key_id',
  vendorNumber: 'vendor_number',
  clientId: 'client_id',
  teamId: 'team_id',
  orgId: 'org_id',
  reportsBucket: 'reports_bucket',
} as const;

type Companion = keyof typeof COMPANIONS;

export async function saveProviderSecret(
  database: DesktopDatabase,
  input: SecretToSave,
): Promise<LocalConnection> {
  const { provider, secretKind } = input;
  const typed = input.value.trim() || (await readSecret(provider, secretKind))?.trim();
  if (!typed) throw new Error('Secret value is required');
  const { secret, metadata } = await acceptedKey({ ...input, value: typed });

  for (const [member, kind] of Object.entries(COMPANIONS)) {
    const value = trimmedText(metadata[member]);
    if (value) await saveSecret(provider, kind, value);
    else if (member in metadata) await deleteSecret(provider, kind);
  }
  const { service, account } = await saveSecret(provider, secretKind, secret);
  await mirrorCredentialsAfterSave(provider);
  const shown = { keyPreview: secretPreview(secret), savedAt: new Date().toISOString() };
  return database.markSecretSaved(
    { ...input, metadata: { ...metadata, ...shown } },
    service,
    account,
  );
}

export async function getConnectionForm(
  database: DesktopDatabase,
  provider: string,
): Promise<ConnectionFormState> {
  const secretKind = primarySecretKind(provider);
  const secret = (await readSecret(provider, secretKind))?.trim() ?? '';
  const rows = database.listConnections().filter((row) => row.provider === provider);
  const row = rows.find(({ keychainAccount }) => keychainAccount) ?? rows[0];
  const metadata = row?.metadata ?? {};
  const details = provider === 'google_play' ? serviceAccountDetails(secret) : null;

  const companions = Object.entries(COMPANIONS).map(async ([member, kind]) => [
    member,
    trimmedText(metadata[member]) || (await readSecret(provider, kind)) || '',
  ]);
  return {
    provider,
    secretKind,
    hasSecret: secret !== '' && Boolean(row?.keychainAccount),
    keyPreview: trimmedText(metadata.keyPreview) || (secret ? secretPreview(secret) : null),
    savedAt: trimmedText(metadata.savedAt) || row?.lastVerifiedAt || null,
    ...(Object.fromEntries(await Promise.all(companions)) as Record<Companion, string>),
    clientEmail: trimmedText(metadata.clientEmail) || details?.clientEmail || null,
    projectId: trimmedText(metadata.projectId) || details?.projectId || null,
  };
}

/** Without its main secret a provider is no longer connected, here and for the connector. */
export async function removeProviderSecret(
  database: DesktopDatabase,
  provider: string,
  secretKind: string,
): Promise<void> {
  await deleteSecret(provider, secretKind);
  if (secretKind !== primarySecretKind(provider)) return;
  if (provider === 'revenuecat') return refileRevenueCatKeys(database);
  await removeMirroredCredentials(provider);
  database.clearSecretConnection(provider);
}
