/** The owner's RevenueCat keys, one a project, wherever the code runs, and how their sync fares. */

import { normalizeEmail } from '#common/email.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { refuseOnOwnersMachine, storeAccounts } from '#server/store-accounts.ts';
import { markCredentialsSaved } from '../sync-health/cloud-syncs.ts';
import { listProjects, resolveProjectId, verifySecretKey } from './client.ts';
import { currentAccessToken, missingScopes, readConnectionRow } from './oauth.ts';

export type RevenueCatCredentials = {
  ownerEmail: string;
  /** A secret key, or an access token. */
  secretKey: string;
  projectId: string | null;
  projectName: string | null;
};

type RevenueCatCredentialStatus =
  | { connected: false }
  | {
      connected: true;
      authType: 'secret_key' | 'oauth';
      accountEmail: string;
      /** Of the first project. */
      projectId: string | null;
      projectName: string | null;
      lastVerifiedAt: string | null;
      lastError: string | null;
      rcSyncStatus: string | null;
      rcSyncError: string | null;
      rcLastSyncedAt: string | null;
      /** What the co-founder needs and a sign-in doesn't allow it; a key says nothing of its own. */
      missingScopes: string[];
    };

/** The first project. A keychain that doesn't answer raises, here and below. */
export async function getRevenueCatCredentialsFull(
  ownerEmail: string,
): Promise<RevenueCatCredentials | null> {
  return (await getAllRevenueCatCredentialsFull(ownerEmail))[0] ?? null;
}

/** Every project has a key of its own: one alone says nothing about the others' apps. */
export async function getAllRevenueCatCredentialsFull(
  ownerEmail: string,
): Promise<RevenueCatCredentials[]> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('revenuecat', owner);
  if (accounts) {
    const projects = accounts.map(({ secretKey, projectId, projectName }) =>
      withProjects({ ownerEmail: owner, secretKey, projectId, projectName }),
    );
    const all = (await Promise.all(projects)).flat();
    const firstOf = (id: string) => all.find(({ projectId }) => projectId === id);
    return all.filter((one) => !one.projectId || firstOf(one.projectId) === one);
  }
  const row = await readConnectionRow(owner);
  if (!row?.secret_key_secret_id) return [];
  const keyOfFirst =
    row.auth_type === 'oauth' ? currentAccessToken(row) : readVaultSecret(row.secret_key_secret_id);
  const first = { projectId: row.project_id, projectName: row.project_name, key: keyOfFirst };
  const others = additionalProjects(row.additional_projects).map(({ secretId, ...project }) => ({
    ...project,
    key: readVaultSecret(secretId),
  }));
  const projects = [first, ...others].map(async ({ key, ...project }) => {
    const secretKey = await key;
    return secretKey ? [{ ownerEmail: owner, secretKey, ...project }] : [];
  });
  return (await Promise.all(projects)).flat();
}

/** What a key reaches is noted by its first sync; before that, and when the note is lost, RevenueCat says it. */
async function withProjects(account: RevenueCatCredentials): Promise<RevenueCatCredentials[]> {
  if (account.projectId) return [account];
  const reading = listProjects(account.secretKey);
  const projects = await optional('the projects of a RevenueCat key', [], reading);
  if (projects.length === 0) return [account];
  return projects.map(({ id, name }) => ({ ...account, projectId: id, projectName: name }));
}

export async function getRevenueCatCredentialStatus(
  ownerEmail: string,
): Promise<RevenueCatCredentialStatus> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('revenuecat', owner);
  if (accounts) {
    const [account] = accounts;
    if (!account) return { connected: false };
    const sync = account.syncs.find(({ capability }) => capability === 'revenue');
    const error = sync?.status === 'error' ? sync.message : null;
    return {
      connected: true,
      authType: 'secret_key',
      accountEmail: owner,
      projectId: account.projectId,
      projectName: account.projectName,
      lastVerifiedAt: account.savedAt,
      lastError: error,
      rcSyncStatus: sync?.status ?? null,
      rcSyncError: error,
      rcLastSyncedAt: sync?.succeededAt ?? null,
      missingScopes: [],
    };
  }
  const row = await readConnectionRow(owner);
  if (!row) return { connected: false };
  return {
    connected: true,
    authType: row.auth_type === 'oauth' ? 'oauth' : 'secret_key',
    accountEmail: owner,
    projectId: row.project_id,
    projectName: row.project_name,
    lastVerifiedAt: row.last_verified_at,
    lastError: row.last_error,
    rcSyncStatus: row.rc_sync_status,
    rcSyncError: row.rc_sync_error,
    rcLastSyncedAt: row.rc_last_synced_at,
    missingScopes: missingScopes(row),
  };
}

type RevenueCatKeyToSave = {
  ownerEmail: string;
  secretKey: string;
  /** Found by the key, where it has but one. */
  projectId?: string | null;
  projectName?: string | null;
  /** Beside the project that is connected already. */
  additional?: boolean;
};

/** Stored once RevenueCat has accepted it. */
export async function saveRevenueCatCredentials(input: RevenueCatKeyToSave): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(input.ownerEmail);
  const secretKey = input.secretKey.trim();
  await verifySecretKey(secretKey);
  const projectId = await resolveProjectId(secretKey, input.projectId?.trim());
  const projectName = input.projectName?.trim() || null;
  const row = await readConnectionRow(owner);
  const now = new Date().toISOString();
  if (input.additional && row?.secret_key_secret_id) {
    if (projectId === row.project_id) return;
    const projects = additionalProjects(row.additional_projects);
    const known = projects.find((project) => project.projectId === projectId);
    const name = `rc_sk_${owner}_${projectId}`;
    const secretId = await upsertVaultSecret(known?.secretId ?? null, name, secretKey);
    const kept = projects.filter((project) => project !== known);
    const additional_projects = [...kept, { projectId, projectName, secretId }].map(
      ({ secretId: secretKeySecretId, ...project }) => ({ ...project, secretKeySecretId }),
    );
    const { data: saved } = await supabase
      .from('revenuecat_credentials')
      .update({ additional_projects, updated_at: now })
      .eq('owner_email', owner)
      .eq('updated_at', row.updated_at)
      .select('id');
    // Another project came meanwhile, and stands in the list as well.
    if (saved.length === 0) return saveRevenueCatCredentials(input);
  } else {
    const secretId = row?.secret_key_secret_id ?? null;
    const primary = {
      owner_email: owner,
      project_id: projectId,
      project_name: projectName,
      secret_key_secret_id: await upsertVaultSecret(secretId, `rc_sk_${owner}`, secretKey),
      auth_type: 'secret_key',
      refresh_token_secret_id: null,
      oauth_scopes: null,
      oauth_token_expires_at: null,
      oauth_refresh_expires_at: null,
      last_verified_at: now,
      last_error: null,
      updated_at: now,
    };
    await supabase.from('revenuecat_credentials').upsert(primary, { onConflict: 'owner_email' });
    await deleteVaultSecret(row?.refresh_token_secret_id ?? null);
  }
  await markCredentialsSaved(owner, 'revenuecat');
}

export async function deleteRevenueCatCredentials(ownerEmail: string): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  const row = await readConnectionRow(owner);
  const secrets = [
    row?.secret_key_secret_id ?? null,
    row?.refresh_token_secret_id ?? null,
    ...additionalProjects(row?.additional_projects).map(({ secretId }) => secretId),
  ];
  await Promise.all(secrets.map(deleteVaultSecret));
  await supabase.from('revenuecat_credentials').delete().eq('owner_email', owner);
}

function additionalProjects(stored: unknown) {
  return (Array.isArray(stored) ? stored : []).flatMap((entry) => {
    const { projectId, projectName, secretKeySecretId } = fieldsOf(entry);
    if (typeof projectId !== 'string' || typeof secretKeySecretId !== 'string') return [];
    if (!projectId || !secretKeySecretId) return [];
    const name = typeof projectName === 'string' ? projectName : null;
    return [{ projectId, projectName: name, secretId: secretKeySecretId }];
  });
}
