/**
 * The owner's connection to TikTok: the tokens in the vault, and the advertisers that they reach. On the
 * owner's machine both lie in the local service; every other process asks for them.
 */

import type {
  TikTokAdsConnection,
  TikTokAdsConnectionStatus,
  TikTokAdvertiser,
} from '#common/ad-connections.ts';
import { normalizeEmail } from '#common/email.ts';
import { type LooseRecord, pickString } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { deleteVaultSecret, readVaultSecret, upsertVaultSecret } from '#server/secret-vault.ts';
import { storeAccounts } from '#server/store-accounts.ts';
import {
  consumeOAuthState,
  createOAuthState,
  maskedId,
  type OAuthStateRequest,
  purgeExpiredOAuthStates,
} from '../ad-connections.ts';
import { refreshTikTokAccessToken, TikTokMarketingError } from './marketing-client.ts';

/** So long before its end a token is renewed. */
const RENEWED_BEFORE_MS = 5 * 60_000;

/** Null when nothing is connected; a token that is about to end is renewed first. */
export async function getTikTokAdsConnectionFull(
  ownerEmail: string,
): Promise<TikTokAdsConnection | null> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('tiktok_ads', owner);
  if (accounts) return accounts[0] ?? null;
  const row = await readRow(owner);
  const accessToken = await readVaultSecret(row?.access_token_secret_id ?? null);
  if (!row || !accessToken) return null;
  const connection = {
    ownerEmail: owner,
    coreUserId: row.tiktok_core_user_id,
    userName: row.tiktok_user_name,
    accessToken,
    refreshToken: await readVaultSecret(row.refresh_token_secret_id),
    scopes: row.scopes,
    expiresAt: row.expires_at,
    refreshExpiresAt: row.refresh_expires_at,
    defaultAdvertiserId: row.default_advertiser_id,
    defaultAdvertiserName: row.default_advertiser_name,
  };
  const endsAt = Date.parse(row.expires_at ?? '');
  return endsAt <= Date.now() + RENEWED_BEFORE_MS ? renewed(connection) : connection;
}

/** For whoever can't do without one. */
export async function requireTikTokAds(ownerEmail: string): Promise<TikTokAdsConnection> {
  const connection = await getTikTokAdsConnectionFull(ownerEmail);
  if (connection) return connection;
  const message = 'TikTok Ads is not connected. Connect it in Settings → Connections.';
  throw new TikTokMarketingError(401, 'TIKTOK_NOT_CONNECTED', message);
}

async function renewed(connection: TikTokAdsConnection): Promise<TikTokAdsConnection> {
  if (!connection.refreshToken) {
    const message = 'TikTok Ads token expired. Reconnect TikTok Ads.';
    throw new TikTokMarketingError(401, 'TIKTOK_ADS_TOKEN_EXPIRED', message);
  }
  const grant = await refreshTikTokAccessToken(connection.refreshToken);
  const next = {
    ...connection,
    accessToken: grant.accessToken,
    refreshToken: grant.refreshToken,
    coreUserId: grant.coreUserId ?? connection.coreUserId,
    scopes: grant.scope ?? connection.scopes,
    expiresAt: grant.expiresAt,
    refreshExpiresAt: grant.refreshExpiresAt ?? connection.refreshExpiresAt,
  };
  await saveTikTokAdsConnection(next);
  return next;
}

export async function getTikTokAdsConnectionStatus(
  ownerEmail: string,
): Promise<TikTokAdsConnectionStatus> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('tiktok_ads', owner);
  if (accounts) {
    const [account] = accounts;
    if (!account) return { connected: false, advertiserCount: 0 };
    const [sync] = account.syncs;
    return {
      connected: true,
      coreUserId: maskedId(account.coreUserId),
      userName: account.userName,
      scopes: account.scopes,
      expiresAt: account.expiresAt,
      refreshExpiresAt: account.refreshExpiresAt,
      defaultAdvertiserId: account.defaultAdvertiserId,
      defaultAdvertiserName: account.defaultAdvertiserName,
      advertiserCount: account.advertisers.length,
      lastVerifiedAt: account.savedAt,
      lastError: sync?.status === 'error' ? sync.message : null,
      syncStatus: sync?.status ?? null,
    };
  }
  const [row, advertisers] = await Promise.all([readRow(owner), getStoredTikTokAdvertisers(owner)]);
  if (!row) return { connected: false, advertiserCount: 0 };
  return {
    connected: true,
    coreUserId: maskedId(row.tiktok_core_user_id),
    userName: row.tiktok_user_name,
    scopes: row.scopes,
    expiresAt: row.expires_at,
    refreshExpiresAt: row.refresh_expires_at,
    defaultAdvertiserId: row.default_advertiser_id,
    defaultAdvertiserName: row.default_advertiser_name,
    advertiserCount: advertisers.length,
    lastVerifiedAt: row.last_verified_at,
    lastError: row.last_error,
    syncStatus: row.sync_status,
  };
}

async function readRow(owner: string) {
  const { data } = await supabase
    .from('tiktok_ads_connections')
    .select()
    .eq('owner_email', owner)
    .maybeSingle();
  return data;
}

// Connecting

type TikTokConnectionToSave = Pick<TikTokAdsConnection, 'ownerEmail' | 'accessToken'> &
  Partial<TikTokAdsConnection>;

/** What isn't given is forgotten, but for the refresh token. */
export async function saveTikTokAdsConnection(connection: TikTokConnectionToSave): Promise<void> {
  const owner = normalizeEmail(connection.ownerEmail);
  const accessToken = connection.accessToken.trim();
  if (!accessToken) throw new Error('accessToken is required');
  const known = await readRow(owner);
  const accessSecretId = await upsertVaultSecret(
    known?.access_token_secret_id ?? null,
    `tiktok_ads_access_token_${owner}`,
    accessToken,
  );
  const refreshToken = connection.refreshToken?.trim();
  const knownRefreshId = known?.refresh_token_secret_id ?? null;
  const refreshSecretId = refreshToken
    ? await upsertVaultSecret(knownRefreshId, `tiktok_ads_refresh_token_${owner}`, refreshToken)
    : knownRefreshId;
  const now = new Date().toISOString();
  await supabase.from('tiktok_ads_connections').upsert(
    {
      owner_email: owner,
      tiktok_core_user_id: connection.coreUserId ?? null,
      tiktok_user_name: connection.userName ?? null,
      access_token_secret_id: accessSecretId,
      refresh_token_secret_id: refreshSecretId,
      scopes: connection.scopes ?? null,
      expires_at: connection.expiresAt ?? null,
      refresh_expires_at: connection.refreshExpiresAt ?? null,
      default_advertiser_id: connection.defaultAdvertiserId ?? null,
      default_advertiser_name: connection.defaultAdvertiserName ?? null,
      last_verified_at: now,
      last_error: null,
      updated_at: now,
    },
    { onConflict: 'owner_email' },
  );
}

export async function deleteTikTokAdsConnection(ownerEmail: string): Promise<void> {
  const owner = normalizeEmail(ownerEmail);
  const row = await readRow(owner);
  await deleteVaultSecret(row?.access_token_secret_id ?? null);
  await deleteVaultSecret(row?.refresh_token_secret_id ?? null);
  await supabase.from('tiktok_ads_connections').delete().eq('owner_email', owner);
  await supabase.from('tiktok_ads_advertisers').delete().eq('owner_email', owner);
}

const STATES = 'tiktok_ads_oauth_states';

export const createTikTokAdsOAuthState = (asked: OAuthStateRequest) =>
  createOAuthState(STATES, asked);
export const consumeTikTokAdsOAuthState = (state: string) => consumeOAuthState(STATES, state);
export const purgeExpiredTikTokAdsOAuthStates = () => purgeExpiredOAuthStates(STATES);

// Advertisers

const ADVERTISER_COLUMNS = 'advertiser_id, name, currency, timezone, status, company, role';

/** Last seen first. */
export async function getStoredTikTokAdvertisers(ownerEmail: string): Promise<TikTokAdvertiser[]> {
  const owner = normalizeEmail(ownerEmail);
  const accounts = await storeAccounts('tiktok_ads', owner);
  if (accounts) return accounts[0]?.advertisers ?? [];
  const { data } = await supabase
    .from('tiktok_ads_advertisers')
    .select(ADVERTISER_COLUMNS)
    .eq('owner_email', owner)
    .order('updated_at', { ascending: false });
  return data;
}

/** The one that was named, else the usual one. */
export async function resolveTikTokAdvertiser(
  { ownerEmail, defaultAdvertiserId }: TikTokAdsConnection,
  named?: string,
): Promise<Pick<TikTokAdvertiser, 'advertiser_id' | 'name' | 'currency' | 'timezone'>> {
  const id = named?.trim() || defaultAdvertiserId;
  if (!id) {
    const message = 'No TikTok advertiser is selected. Pick one in Settings → Connections.';
    throw new TikTokMarketingError(400, 'TIKTOK_ADVERTISER_REQUIRED', message);
  }
  const stored = await getStoredTikTokAdvertisers(ownerEmail);
  const known = stored.find((advertiser) => advertiser.advertiser_id === id);
  return known ?? { advertiser_id: id, name: null, currency: null, timezone: null };
}

/** Takes them as TikTok lists them. */
export async function upsertTikTokAdvertisers(
  ownerEmail: string,
  advertisers: readonly LooseRecord[],
): Promise<void> {
  const now = new Date().toISOString();
  const rows = advertisers.flatMap((advertiser) => {
    const text = (...keys: string[]) => pickString([advertiser], keys) ?? null;
    const id = text('advertiser_id');
    if (!id || id === '0') return [];
    return {
      owner_email: normalizeEmail(ownerEmail),
      advertiser_id: id,
      name: text('name', 'advertiser_name'),
      currency: text('currency'),
      timezone: text('timezone'),
      status: text('status'),
      company: text('company'),
      role: text('role'),
      raw_json: advertiser,
      last_seen_at: now,
      updated_at: now,
    };
  });
  if (rows.length === 0) return;
  await supabase
    .from('tiktok_ads_advertisers')
    .upsert(rows, { onConflict: 'owner_email,advertiser_id' });
}

export async function setDefaultTikTokAdvertiser(
  ownerEmail: string,
  advertiserId: string,
  name?: string,
): Promise<void> {
  const owner = normalizeEmail(ownerEmail);
  const stored = await getStoredTikTokAdvertisers(owner);
  const known = stored.find((advertiser) => advertiser.advertiser_id === advertiserId);
  await supabase
    .from('tiktok_ads_connections')
    .update({
      default_advertiser_id: advertiserId,
      default_advertiser_name: name ?? known?.name ?? null,
      updated_at: new Date().toISOString(),
    })
    .eq('owner_email', owner);
}
