/**
 * The owner's connection to Meta: the token in the vault, and the ad accounts that it reaches. On the
 * owner's machine both lie in the local service; every other process asks for them.
 */

import type {
  AdAccountRef,
  MetaAdAccount,
  MetaAdsConnection,
  MetaAdsConnectionStatus,
} from '#common/ad-connections.ts';
import { normalizeEmail } from '#common/email.ts';
import { fieldsOf, type LooseRecord, parseNumber, pickString } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { storeAccounts } from '#server/store-accounts.ts';
import {
  consumeOAuthState,
  isPast,
  maskedId,
  newOAuthState,
  type OAuthStateRequest,
  purgeExpiredOAuthStates,
} from '../ad-connections.ts';
import { isZernioMetaToken, partnerSafe } from './partner-route/marker.ts';
import {
  invalidInput,
  MetaMarketingError,
  normalizeMetaAdAccountId,
  plainMetaAdAccountId,
} from './transport.ts';

/** Tokens of the partner platform. */
const PARTNER = 'zernio';

/** An unreadable time ends nothing. */
export const isMetaTokenExpired = (expiresAt: string | null): boolean => isPast(expiresAt);

/** Null when nothing is connected. */
export async function getMetaAdsConnectionFull(
  ownerEmail: string,
): Promise<MetaAdsConnection | null> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('meta_ads', owner);
  if (accounts) return accounts[0] ?? null;
  const row = await readRow(owner);
  const accessToken = await readVaultSecret(row?.access_token_secret_id ?? null);
  if (!row || !accessToken) return null;
  return {
    ownerEmail: owner,
    metaUserId: row.meta_user_id ?? '',
    metaUserName: row.meta_user_name,
    accessToken,
    tokenType: row.token_type ?? 'bearer',
    scopes: row.scopes,
    expiresAt: row.expires_at,
    defaultAdAccountId: row.default_ad_account_id,
    defaultAdAccountName: row.default_ad_account_name,
  };
}

/** For whoever can't do without one. */
export async function requireMetaAds(ownerEmail: string): Promise<MetaAdsConnection> {
  const connection = await getMetaAdsConnectionFull(ownerEmail);
  if (!connection) {
    const message = 'Meta Ads is not connected. Connect it in Settings → Connections.';
    throw new MetaMarketingError(401, 'META_NOT_CONNECTED', message);
  }
  if (isMetaTokenExpired(connection.expiresAt)) {
    const message = 'The Meta Ads token has expired. Reconnect Meta Ads in Settings → Connections.';
    throw new MetaMarketingError(401, 'META_TOKEN_EXPIRED', message);
  }
  return connection;
}

export async function getMetaAdsConnectionStatus(
  ownerEmail: string,
): Promise<MetaAdsConnectionStatus> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('meta_ads', owner);
  if (accounts) {
    const [account] = accounts;
    if (!account) return { connected: false };
    const [sync] = account.syncs;
    return {
      connected: true,
      provider: account.tokenType === PARTNER ? 'partner' : 'direct',
      metaUserId: maskedId(account.metaUserId),
      metaUserName: account.metaUserName,
      scopes: account.scopes,
      expiresAt: account.expiresAt,
      defaultAdAccountId: account.defaultAdAccountId,
      defaultAdAccountName: account.defaultAdAccountName,
      selectedAdAccounts: selectionOf(account.adAccounts, account.defaultAdAccountId),
      lastVerifiedAt: account.savedAt,
      lastError: sync?.status === 'error' ? sync.message : null,
      syncStatus: sync?.status ?? null,
    };
  }
  const [row, adAccounts] = await Promise.all([readRow(owner), getStoredMetaAdAccounts(owner)]);
  if (!row) return { connected: false };
  return {
    connected: true,
    provider: row.token_type === PARTNER ? 'partner' : 'direct',
    metaUserId: maskedId(row.meta_user_id),
    metaUserName: row.meta_user_name,
    scopes: row.scopes && partnerSafe(row.scopes),
    expiresAt: row.expires_at,
    defaultAdAccountId: row.default_ad_account_id,
    defaultAdAccountName: row.default_ad_account_name,
    selectedAdAccounts: selectionOf(adAccounts, row.default_ad_account_id),
    lastVerifiedAt: row.last_verified_at,
    lastError: row.last_error && partnerSafe(row.last_error),
    syncStatus: row.sync_status,
  };
}

/** Those that the owner chose, by their names; else the default one. */
function selectionOf(accounts: readonly MetaAdAccount[], defaultId: string | null): AdAccountRef[] {
  const refOf = ({ id, name }: MetaAdAccount) => ({ id, name });
  const chosen = accounts.filter(({ selected }) => selected).map(refOf);
  if (chosen.length > 0) {
    return chosen.sort((one, other) => (one.name ?? '').localeCompare(other.name ?? ''));
  }
  if (!defaultId) return [];
  return [accounts.map(refOf).find(({ id }) => id === defaultId) ?? { id: defaultId, name: null }];
}

async function readRow(owner: string) {
  const { data } = await supabase
    .from('meta_ads_connections')
    .select()
    .eq('owner_email', owner)
    .maybeSingle();
  return data;
}

// Connecting

export type MetaConnectionToSave = Pick<MetaAdsConnection, 'ownerEmail' | 'accessToken'> &
  Pick<MetaAdsConnection, 'metaUserId'> &
  Partial<MetaAdsConnection>;

/** What isn't given is forgotten, the default account too. */
export async function saveMetaAdsConnection(connection: MetaConnectionToSave): Promise<void> {
  const owner = normalizeEmail(connection.ownerEmail);
  const accessToken = connection.accessToken.trim();
  if (!accessToken) throw new Error('accessToken is required');
  if (isZernioMetaToken(accessToken) !== (connection.tokenType === PARTNER)) {
    throw invalidInput('META_TOKEN_INVALID', 'This is no access token of Meta.');
  }
  const secretId = await upsertVaultSecret(
    (await readRow(owner))?.access_token_secret_id ?? null,
    `meta_ads_access_token_${owner}`,
    accessToken,
  );
  const now = new Date().toISOString();
  const { defaultAdAccountId } = connection;
  await supabase.from('meta_ads_connections').upsert(
    {
      owner_email: owner,
      meta_user_id: connection.metaUserId,
      meta_user_name: connection.metaUserName ?? null,
      access_token_secret_id: secretId,
      token_type: connection.tokenType ?? 'bearer',
      scopes: normalizeScope(connection.scopes),
      expires_at: connection.expiresAt ?? null,
      default_ad_account_id: defaultAdAccountId
        ? normalizeMetaAdAccountId(defaultAdAccountId)
        : null,
      default_ad_account_name: connection.defaultAdAccountName ?? null,
      last_verified_at: now,
      last_error: null,
      updated_at: now,
    },
    { onConflict: 'owner_email' },
  );
}

function normalizeScope(scopes: string | null | undefined): string | null {
  const names = (scopes ?? '').split(',').map((name) => name.trim());
  return names.filter(Boolean).join(',') || null;
}

export async function deleteMetaAdsConnection(ownerEmail: string): Promise<void> {
  const owner = normalizeEmail(ownerEmail);
  await deleteVaultSecret((await readRow(owner))?.access_token_secret_id ?? null);
  await supabase.from('meta_ads_connections').delete().eq('owner_email', owner);
  await supabase.from('meta_ads_ad_accounts').delete().eq('owner_email', owner);
}

const STATES = 'meta_ads_oauth_states';

export async function createMetaAdsOAuthState(
  asked: OAuthStateRequest & { scopes?: string; metadata?: LooseRecord },
) {
  const { data } = await supabase
    .from(STATES)
    .insert({
      ...newOAuthState(),
      owner_email: normalizeEmail(asked.ownerEmail),
      redirect_uri: asked.redirectUri,
      return_to: asked.returnTo ?? null,
      scopes: normalizeScope(asked.scopes),
      metadata: asked.metadata ?? null,
    })
    .select()
    .single();
  return data;
}

export const consumeMetaAdsOAuthState = (state: string) => consumeOAuthState(STATES, state);
export const purgeExpiredMetaAdsOAuthStates = () => purgeExpiredOAuthStates(STATES);

// Ad accounts

const ACCOUNT_COLUMNS =
  'ad_account_id, account_id, name, account_status, currency, timezone_name, business_id, business_name, selected';

/** Last seen first. */
export async function getStoredMetaAdAccounts(ownerEmail: string): Promise<MetaAdAccount[]> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('meta_ads', owner);
  if (accounts) return accounts[0]?.adAccounts ?? [];
  const { data } = await supabase
    .from('meta_ads_ad_accounts')
    .select(ACCOUNT_COLUMNS)
    .eq('owner_email', owner)
    .order('updated_at', { ascending: false })
    .order('name');
  return data.map(({ ad_account_id: id, ...account }) => ({ id, ...account }));
}

/** Those that the owner works with; there must be one. */
export async function getChosenMetaAdAccounts(
  ownerEmail: string,
): Promise<Pick<MetaAdAccount, 'id' | 'name' | 'currency' | 'timezone_name'>[]> {
  const [status, stored] = await Promise.all([
    getMetaAdsConnectionStatus(ownerEmail),
    getStoredMetaAdAccounts(ownerEmail),
  ]);
  const chosen = status.connected ? status.selectedAdAccounts : [];
  if (chosen.length === 0) {
    const message = 'No Meta ad account is selected. Pick one in Settings → Connections.';
    throw invalidInput('META_AD_ACCOUNT_REQUIRED', message);
  }
  return chosen.map(
    (account) =>
      stored.find(({ id }) => id === account.id) ?? {
        ...account,
        currency: null,
        timezone_name: null,
      },
  );
}

/** Takes them as Meta lists them. Which ones the owner chose stays. */
export async function upsertMetaAdAccounts(
  ownerEmail: string,
  accounts: readonly LooseRecord[],
): Promise<void> {
  const now = new Date().toISOString();
  const rows = accounts.flatMap((account) => {
    const id = normalizeMetaAdAccountId(String(account.id ?? ''));
    if (!id) return [];
    const text = (key: string) => pickString([account], [key]) ?? null;
    const business = fieldsOf(account.business);
    return {
      owner_email: normalizeEmail(ownerEmail),
      ad_account_id: id,
      account_id: text('account_id') ?? plainMetaAdAccountId(id),
      name: text('name'),
      account_status: parseNumber(account.account_status),
      currency: text('currency'),
      timezone_name: text('timezone_name'),
      business_id: pickString([business], ['id']) ?? null,
      business_name: pickString([business], ['name']) ?? null,
      raw_json: account,
      last_seen_at: now,
      updated_at: now,
    };
  });
  if (rows.length === 0) return;
  await supabase
    .from('meta_ads_ad_accounts')
    .upsert(rows, { onConflict: 'owner_email,ad_account_id' });
}

/** Ids that Meta never listed are taken as well, by their ids. The first is the default one. */
export async function setSelectedMetaAdAccounts(
  ownerEmail: string,
  accountIds: readonly string[],
  { preferredDefaultId }: { preferredDefaultId?: string | undefined } = {},
): Promise<AdAccountRef[]> {
  const owner = normalizeEmail(ownerEmail);
  const ids = [...new Set(accountIds.map(normalizeMetaAdAccountId).filter(Boolean))];
  const [first] = ids;
  if (!first)
    throw invalidInput('META_AD_ACCOUNT_REQUIRED', 'Select at least one Meta ad account.');

  const stored = new Map((await getStoredMetaAdAccounts(owner)).map(({ id, name }) => [id, name]));
  const unknown = ids.filter((id) => !stored.has(id));
  for (const id of unknown) stored.set(id, id);
  await upsertMetaAdAccounts(
    owner,
    unknown.map((id) => ({ id, name: id, account_status: 1 })),
  );

  const now = new Date().toISOString();
  const choose = (selected: boolean) =>
    supabase
      .from('meta_ads_ad_accounts')
      .update({ selected, updated_at: now })
      .eq('owner_email', owner);
  await choose(false);
  await choose(true).in('ad_account_id', ids);
  const preferred = normalizeMetaAdAccountId(preferredDefaultId ?? '');
  const id = ids.includes(preferred) ? preferred : first;
  await setDefault(owner, { id, name: stored.get(id) ?? id });
  return ids.map((each) => ({ id: each, name: stored.get(each) ?? null }));
}

/** The others that the owner chose stay chosen. */
export async function setDefaultMetaAdAccount(
  ownerEmail: string,
  accountId: string,
  name?: string,
): Promise<void> {
  const owner = normalizeEmail(ownerEmail);
  const id = normalizeMetaAdAccountId(accountId);
  const stored = (await getStoredMetaAdAccounts(owner)).find((account) => account.id === id);
  await setDefault(owner, { id, name: name ?? stored?.name ?? null });
  await supabase
    .from('meta_ads_ad_accounts')
    .update({ selected: true })
    .eq('owner_email', owner)
    .eq('ad_account_id', id);
}

async function setDefault(owner: string, { id, name }: AdAccountRef): Promise<void> {
  await supabase
    .from('meta_ads_connections')
    .update({
      default_ad_account_id: id,
      default_ad_account_name: name,
      updated_at: new Date().toISOString(),
    })
    .eq('owner_email', owner);
}
