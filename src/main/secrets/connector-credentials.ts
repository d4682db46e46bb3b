/**
 * The accounts that syncs and the connector use, as one record in the keychain. All of it is made
 * from the user's saved secrets, so a damaged record is rebuilt from them.
 */

import { inTurn } from '#common/in-turn.ts';
import { parseRecord } from '#common/parse-record.ts';
import { resolveAppleSearchAdsCredentials } from '#integrations/apple-ads/access/credentials.ts';
import { normalizeReportsBucket } from '#integrations/google-play/report-files.ts';
import { CREDENTIALS_ACCOUNT, CREDENTIALS_SERVICE } from '#main/databases/connector-store.ts';
import type { ConnectorCredentials } from '#main/databases/credentials.ts';
import { addNotice } from '#node/notices.ts';
import { damagedName } from '#node/private-files.ts';
import { readKeychain, writeKeychain } from '#shell/keychain.ts';
import { readSecret } from './provider-secrets.ts';

type Members = Omit<ConnectorCredentials, 'updatedAt'>;

/** Each reads its provider's saved secrets; undefined while they aren't complete. */
const MEMBERS: {
  [Member in keyof Members]-?: { provider: string; read: () => Promise<Members[Member]> };
} = {
  appStoreConnect: { provider: 'app_store_connect', read: appStoreConnect },
  googlePlay: { provider: 'google_play', read: googlePlay },
  revenueCat: { provider: 'revenuecat', read: revenueCat },
  appleSearchAds: { provider: 'apple_search_ads', read: appleSearchAds },
};

/** Each change reads the whole record and writes it back. */
const inOrder = inTurn();

/**
 * Takes over what was saved for the provider, or drops its account while something is missing; called
 * after its secrets are in the keychain.
 */
export function mirrorCredentialsAfterSave(provider: string): Promise<void> {
  return change(async (credentials) => {
    const [name, member] = memberOf(provider) ?? [];
    return name && member ? { ...credentials, [name]: await member.read() } : credentials;
  });
}

export function removeMirroredCredentials(provider: string): Promise<void> {
  return change(async (credentials) => {
    const [removed] = memberOf(provider) ?? [];
    return Object.fromEntries(Object.entries(credentials).filter(([name]) => name !== removed));
  });
}

/** At start-up, so that the user hears of a damaged record before a sync fails on it. */
export async function repairConnectorCredentials(): Promise<void> {
  const blob = await readKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT);
  if (blob && !decode(blob)) await change(async (credentials) => credentials);
}

const memberOf = (provider: string) =>
  Object.entries(MEMBERS).find(([, member]) => member.provider === provider);

function change(
  edit: (credentials: ConnectorCredentials) => Promise<ConnectorCredentials>,
): Promise<void> {
  return inOrder(async () => {
    const credentials = await edit(await readOrRebuild());
    const text = JSON.stringify({ ...credentials, updatedAt: new Date().toISOString() });
    const blob = Buffer.from(text).toString('base64');
    await writeKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT, blob);
  });
}

async function readOrRebuild(): Promise<ConnectorCredentials> {
  const blob = await readKeychain(CREDENTIALS_SERVICE, CREDENTIALS_ACCOUNT);
  if (!blob) return {};
  const credentials = decode(blob);
  if (credentials) return credentials;
  const copy = damagedName(CREDENTIALS_ACCOUNT);
  await writeKeychain(CREDENTIALS_SERVICE, copy, blob);
  addNotice(
    `The accounts that syncs use were damaged and have been put together again from your saved keys; the old record is kept in the keychain as ${copy}.`,
  );
  const members = Object.entries(MEMBERS).map(async ([name, { read }]) => [name, await read()]);
  return Object.fromEntries((await Promise.all(members)).filter(([, value]) => value));
}

const decode = (blob: string): ConnectorCredentials | null =>
  parseRecord(Buffer.from(blob, 'base64').toString('utf8'));

async function appStoreConnect(): Promise<Members['appStoreConnect']> {
  const [issuerId, keyId, privateKey, vendorNumber] = await secretsOf('app_store_connect', [
    'issuer_id',
    'key_id',
    'private_key',
    'vendor_number',
  ]);
  if (!issuerId || !keyId || !privateKey) return undefined;
  return { issuerId, keyId, privateKey, ...(vendorNumber && { vendorNumber }) };
}

async function googlePlay(): Promise<Members['googlePlay']> {
  const [serviceAccountJson, typedBucket] = await secretsOf('google_play', [
    'service_account_json',
    'reports_bucket',
  ]);
  if (!serviceAccountJson) return undefined;
  const { clientEmail, projectId } = serviceAccountDetails(serviceAccountJson) ?? {};
  const reportsBucket = normalizeReportsBucket(typedBucket);
  return {
    serviceAccountJson,
    ...(clientEmail && { clientEmail }),
    ...(projectId && { projectId }),
    ...(reportsBucket && { reportsBucket }),
  };
}

async function revenueCat(): Promise<Members['revenueCat']> {
  const [apiKey] = await secretsOf('revenuecat', ['secret_key']);
  return { apiKey: apiKey ?? '' };
}

async function appleSearchAds(): Promise<Members['appleSearchAds']> {
  const [clientId, teamId, keyId, orgId, privateKey] = await secretsOf('apple_search_ads', [
    'client_id',
    'team_id',
    'key_id',
    'org_id',
    'private_key',
  ]);
  if (!clientId || !keyId || !privateKey) return undefined;
  return resolveAppleSearchAdsCredentials({
    clientId,
    keyId,
    privateKey,
    ...(teamId && { teamId }),
    ...(orgId && { orgId }),
  });
}

async function secretsOf(provider: string, kinds: string[]): Promise<(string | undefined)[]> {
  const secrets = await Promise.all(kinds.map((kind) => readSecret(provider, kind)));
  return secrets.map((secret) => secret?.trim() || undefined);
}

type ServiceAccountDetails = {
  clientEmail: string;
  projectId: string;
  hasPrivateKey: boolean;
};

/** What a service account's file says of itself, or null when it is no JSON record. */
export function serviceAccountDetails(json: string): ServiceAccountDetails | null {
  const account = parseRecord(json);
  if (!account) return null;
  const text = (name: string) => {
    const value = account[name];
    return typeof value === 'string' ? value.trim() : '';
  };
  return {
    clientEmail: text('client_email'),
    projectId: text('project_id'),
    hasPrivateKey: text('private_key') !== '',
  };
}
