/** The owner's Google Play service account, wherever the code runs, and how its syncs fare. */

import { normalizeEmail } from '#common/email.ts';
import type { AccountSync } from '#common/store-accounts.ts';
import { supabase } from '#server/database/client.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { refuseOnOwnersMachine, storeAccounts, storeConnections } from '#server/store-accounts.ts';
import { markCredentialsSaved } from '../sync-health/cloud-syncs.ts';
import { type GooglePlayServiceAccount, parseServiceAccountJson } from './access-token.ts';
import { searchAccessibleApps } from './client.ts';
import { normalizeReportsBucket } from './report-files.ts';

export type GooglePlayCredentials = GooglePlayServiceAccount & {
  ownerEmail: string;
  defaultPackageName: string | null;
  reportsBucket: string | null;
};

export type GooglePlayCredentialStatus =
  | { connected: false }
  | {
      connected: true;
      serviceAccountEmail: string;
      projectId: string | null;
      clientId: string | null;
      defaultPackageName: string | null;
      reportsBucket: string | null;
      lastVerifiedAt: string | null;
      lastError: string | null;
      /** "pending", "running", "synced" or "failed", as the others. */
      syncStatus: string | null;
      reviewsSyncStatus: string | null;
      vitalsSyncStatus: string | null;
      salesSyncStatus: string | null;
      salesSyncError: string | null;
      analyticsSyncStatus: string | null;
      lastSyncedReviewsAt: string | null;
      lastSyncedAnalyticsDate: string | null;
      lastSyncedAnalyticsAt: string | null;
      lastSyncedSalesAt: string | null;
      lastSyncedVitalsAt: string | null;
    };

/** Null when the owner has no usable account. A keychain that doesn't answer raises, here and below. */
export async function getGooglePlayCredentialsFull(
  ownerEmail: string,
): Promise<GooglePlayCredentials | null> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('google_play', owner);
  if (accounts) {
    const [account] = accounts;
    if (!account) return null;
    const { clientEmail, privateKey, projectId, clientId, reportsBucket } = account;
    return {
      ownerEmail: owner,
      clientEmail,
      privateKey,
      projectId,
      clientId,
      defaultPackageName: null,
      reportsBucket,
    };
  }
  const { data: row } = await supabase
    .from('google_play_credentials')
    .select(
      'service_account_email, project_id, client_id, private_key_secret_id, default_package_name, reports_bucket',
    )
    .eq('owner_email', owner)
    .maybeSingle();
  const privateKey = await readVaultSecret(row?.private_key_secret_id ?? null);
  if (!row || !privateKey) return null;
  return {
    ownerEmail: owner,
    clientEmail: row.service_account_email ?? '',
    privateKey,
    projectId: row.project_id,
    clientId: row.client_id,
    defaultPackageName: row.default_package_name,
    reportsBucket: row.reports_bucket,
  };
}

export async function hasGooglePlayCredentials(ownerEmail: string): Promise<boolean> {
  const connections = await storeConnections(ownerEmail);
  if (!connections) return (await getGooglePlayCredentialsFull(ownerEmail)) !== null;
  return connections.some(({ provider }) => provider === 'google_play');
}

export async function getGooglePlayCredentialStatus(
  ownerEmail: string,
): Promise<GooglePlayCredentialStatus> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('google_play', owner);
  if (accounts) {
    const [account] = accounts;
    if (!account) return { connected: false };
    const syncOf = (wanted: string) =>
      account.syncs.find(({ capability }) => capability === wanted);
    const reports = syncOf('reports');
    const vitals = syncOf('vitals');
    const lastReports = reports?.succeededAt ?? null;
    return {
      connected: true,
      serviceAccountEmail: maskedAddress(account.clientEmail),
      projectId: account.projectId,
      clientId: account.clientId,
      defaultPackageName: null,
      reportsBucket: account.reportsBucket,
      lastVerifiedAt: account.savedAt,
      lastError: errorOf(reports) ?? errorOf(vitals),
      syncStatus: statusOf(reports),
      reviewsSyncStatus: null,
      vitalsSyncStatus: statusOf(vitals),
      salesSyncStatus: statusOf(reports),
      salesSyncError: errorOf(reports),
      analyticsSyncStatus: statusOf(reports),
      lastSyncedReviewsAt: null,
      lastSyncedAnalyticsDate: null,
      lastSyncedAnalyticsAt: lastReports,
      lastSyncedSalesAt: lastReports,
      lastSyncedVitalsAt: vitals?.succeededAt ?? null,
    };
  }
  const { data: row } = await supabase
    .from('google_play_credentials')
    .select()
    .eq('owner_email', owner)
    .maybeSingle();
  if (!row) return { connected: false };
  return {
    connected: true,
    serviceAccountEmail: maskedAddress(row.service_account_email ?? ''),
    projectId: row.project_id,
    clientId: row.client_id,
    defaultPackageName: row.default_package_name,
    reportsBucket: row.reports_bucket,
    lastVerifiedAt: row.last_verified_at,
    lastError: row.last_error,
    syncStatus: row.sync_status,
    reviewsSyncStatus: row.reviews_sync_status,
    vitalsSyncStatus: row.vitals_sync_status,
    salesSyncStatus: row.sales_sync_status,
    salesSyncError: row.sales_sync_error,
    analyticsSyncStatus: row.analytics_sync_status,
    lastSyncedReviewsAt: row.last_synced_reviews_at,
    lastSyncedAnalyticsDate: row.last_synced_analytics_date,
    lastSyncedAnalyticsAt: row.last_synced_analytics_at,
    lastSyncedSalesAt: row.last_synced_sales_at,
    lastSyncedVitalsAt: row.last_synced_vitals_at,
  };
}

type GooglePlayCredentialsToSave = {
  ownerEmail: string;
  /** The key file as it was downloaded, or what matters of it. Without either only the settings change. */
  serviceAccountJson?: unknown;
  account?: GooglePlayServiceAccount;
  defaultPackageName?: string | null;
  reportsBucket?: string | null;
};

const KEY_MISSING = 'serviceAccountJson or clientEmail/privateKey is required';

/** Settings that aren't given stay. A key is stored once Google has accepted it. */
export async function saveGooglePlayCredentials(input: GooglePlayCredentialsToSave): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(input.ownerEmail);
  const { serviceAccountJson, defaultPackageName, reportsBucket } = input;
  const account = serviceAccountJson ? parseServiceAccountJson(serviceAccountJson) : input.account;
  const now = new Date().toISOString();
  const settings = {
    updated_at: now,
    ...(defaultPackageName !== undefined && {
      default_package_name: defaultPackageName?.trim() || null,
    }),
    ...(reportsBucket !== undefined && { reports_bucket: normalizeReportsBucket(reportsBucket) }),
  };
  if (account) {
    await searchAccessibleApps(account, { pageSize: 1 });
    const row = {
      ...settings,
      owner_email: owner,
      service_account_email: account.clientEmail,
      project_id: account.projectId,
      client_id: account.clientId,
      private_key_secret_id: await upsertVaultSecret(
        await readSecretId(owner),
        `google_play_sa_pk_${owner}`,
        account.privateKey,
      ),
      last_verified_at: now,
      last_error: null,
      sync_status: 'pending',
    };
    await supabase.from('google_play_credentials').upsert(row, { onConflict: 'owner_email' });
  } else {
    if (!(await readSecretId(owner))) throw new Error(KEY_MISSING);
    await supabase.from('google_play_credentials').update(settings).eq('owner_email', owner);
  }
  await markCredentialsSaved(owner, 'google_play');
}

export async function deleteGooglePlayCredentials(ownerEmail: string): Promise<void> {
  refuseOnOwnersMachine();
  const owner = normalizeEmail(ownerEmail);
  await deleteVaultSecret(await readSecretId(owner));
  await supabase.from('google_play_credentials').delete().eq('owner_email', owner);
}

async function readSecretId(owner: string): Promise<string | null> {
  const { data } = await supabase
    .from('google_play_credentials')
    .select('private_key_secret_id')
    .eq('owner_email', owner)
    .maybeSingle();
  return data?.private_key_secret_id ?? null;
}

const STATUS = { running: 'running', success: 'synced', error: 'failed' } as const;

const statusOf = (sync: AccountSync | undefined) => (sync ? STATUS[sync.status] : 'pending');
const errorOf = (sync: AccountSync | undefined) => (sync?.status === 'error' ? sync.message : null);

function maskedAddress(address: string): string {
  const [name = '', domain] = address.split('@');
  if (!domain) return `${name.slice(0, 8)}...`;
  return `${name.slice(0, name.length <= 6 ? 2 : 6)}...@${domain}`;
}
