/** The user's RevenueCat keys as settings show and change them. Several may be saved, in order. */

import type { RevenueCatKeySummary } from '#bridge/connections.ts';
import { inTurn } from '#common/in-turn.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import {
  fetchRevenueCatProjects,
  forgetRevenueCatKeyProjects,
  listRevenueCatKeys,
  readRevenueCatKeyProjects,
  recordRevenueCatKeyProjects,
  revenueCatKeyId,
  revenueCatKeyPreview,
  writeRevenueCatKeys,
} from '#main/datasets/revenuecat/keys.ts';
import { mirrorCredentialsAfterSave } from '#main/secrets/connector-credentials.ts';
import {
  KEYCHAIN_SERVICE_NAME,
  keychainAccount,
  primarySecretKind,
} from '#main/secrets/provider-secrets.ts';

const PROVIDER = 'revenuecat';

const change = inTurn();

export async function revenueCatKeySummaries(): Promise<RevenueCatKeySummary[]> {
  const keys = await listRevenueCatKeys();
  const remembered = readRevenueCatKeyProjects();
  return keys.map((key, index) => {
    const keyId = revenueCatKeyId(key);
    const { projects = [], error = null, checkedAt = null } = remembered.get(keyId) ?? {};
    const preview = revenueCatKeyPreview(key);
    return { keyId, preview, primary: index === 0, projects, error, checkedAt };
  });
}

export function addRevenueCatKey(database: DesktopDatabase, typed: string): Promise<void> {
  return change(async () => {
    const key = typed.trim();
    if (!key) throw new Error('Paste a RevenueCat secret key.');
    const keys = await listRevenueCatKeys();
    if (keys.includes(key)) throw new Error('This RevenueCat key is already saved.');
    const projects = await fetchRevenueCatProjects(key);
    const keyId = revenueCatKeyId(key);
    await writeRevenueCatKeys([...keys, key]);
    recordRevenueCatKeyProjects(keyId, { keyId, projects });
    await fileConnection(database);
  });
}

export function removeRevenueCatKey(database: DesktopDatabase, keyId: string): Promise<void> {
  return change(async () => {
    const keys = await listRevenueCatKeys();
    const others = keys.filter((key) => revenueCatKeyId(key) !== keyId);
    if (others.length === keys.length) return;
    await writeRevenueCatKeys(others);
    forgetRevenueCatKeyProjects(keyId);
    await fileConnection(database);
  });
}

/** After one entry of the keychain was removed by itself: the next key takes the first one's place. */
export function refileRevenueCatKeys(database: DesktopDatabase): Promise<void> {
  return change(async () => {
    await writeRevenueCatKeys(await listRevenueCatKeys());
    await fileConnection(database);
  });
}

/** The connector and the list of connections know the first key only. */
async function fileConnection(database: DesktopDatabase): Promise<void> {
  const keys = await listRevenueCatKeys();
  await mirrorCredentialsAfterSave(PROVIDER);
  const [first] = keys;
  if (!first) return database.clearSecretConnection(PROVIDER);
  const secretKind = primarySecretKind(PROVIDER);
  const metadata = {
    keyPreview: revenueCatKeyPreview(first),
    keyCount: keys.length,
    savedAt: new Date().toISOString(),
  };
  database.markSecretSaved(
    { provider: PROVIDER, secretKind, metadata },
    KEYCHAIN_SERVICE_NAME,
    keychainAccount(PROVIDER, secretKind),
  );
}
