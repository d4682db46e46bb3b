/**
 * The integrations that nobody connects by themselves: an account at a store or an ad network is saved
 * once, in the settings, and the co-founder may then act there too.
 */

import type { StoreProvider } from '#common/store-accounts.ts';
import { getAscCredentialStatus } from '#integrations/app-store-connect/credentials.ts';
import { getAppleAdsCredentialStatus } from '#integrations/apple-ads/access/credential-store.ts';
import { getGooglePlayCredentialStatus } from '#integrations/google-play/credentials.ts';
import { getMetaAdsConnectionStatus } from '#integrations/meta-ads/connection-store.ts';
import { getRevenueCatCredentialStatus } from '#integrations/revenuecat/credentials.ts';
import { hasSuperwallCredentialsRow } from '#integrations/superwall/credentials.ts';
import { getTikTokAdsConnectionStatus } from '#integrations/tiktok-ads/connection-store.ts';
import { supabase } from '#server/database/client.ts';
import { hasMailAccount } from '#server/email/sending.ts';
import {
  dropProviderFromPreferences,
  ensureProviderInPreferences,
} from '#server/provider-preferences.ts';
import { clearStaleActionErrorsForProvider } from '#server/stale-action-errors.ts';
import { storeConnections } from '#server/store-accounts.ts';
import { reviveConnectionRejectedActions } from './revival.ts';

type StoreIntegration = {
  provider: string;
  account: StoreProvider;
  /** Asked where the accounts lie in the database. */
  status: (ownerEmail: string) => Promise<{ connected: boolean }>;
};

const STORE_INTEGRATIONS: readonly StoreIntegration[] = [
  { provider: 'asc_write', account: 'app_store_connect', status: getAscCredentialStatus },
  { provider: 'google_play_write', account: 'google_play', status: getGooglePlayCredentialStatus },
  {
    provider: 'apple_search_ads',
    account: 'apple_search_ads',
    status: getAppleAdsCredentialStatus,
  },
  { provider: 'meta_ads', account: 'meta_ads', status: getMetaAdsConnectionStatus },
  { provider: 'tiktok_ads', account: 'tiktok_ads', status: getTikTokAdsConnectionStatus },
  { provider: 'revenuecat', account: 'revenuecat', status: getRevenueCatCredentialStatus },
  {
    provider: 'superwall',
    account: 'superwall',
    status: async (owner) => ({ connected: await hasSuperwallCredentialsRow(owner) }),
  },
];

const EMAIL = 'email';

/** Its key lies in the settings, and its row follows that. */
export const isStoreIntegration = (id: string): boolean =>
  STORE_INTEGRATIONS.some(({ provider }) => provider === id);

/** The row of one that was removed would come back, switched on. */
export const comesByItself = (id: string): boolean =>
  isStoreIntegration(id) || (id === EMAIL && hasMailAccount());

/**
 * Makes the integrations follow the saved accounts: before a chat turn, an approval and a brief, and
 * when they are listed. Nothing that the owner has switched off or set comes back as it was.
 */
export async function ensureStoreIntegrations(ownerEmail: string): Promise<void> {
  const connections = await storeConnections(ownerEmail);
  const { data: rows } = await supabase
    .from('cofounder_integrations')
    .select('provider, last_error, updated_at')
    .eq('owner_email', ownerEmail)
    .in('provider', [EMAIL, ...STORE_INTEGRATIONS.map(({ provider }) => provider)]);
  if (hasMailAccount() && !rows.some(({ provider }) => provider === EMAIL)) {
    await addIntegration(ownerEmail, EMAIL);
  }
  await Promise.all(
    STORE_INTEGRATIONS.map(async ({ provider, account, status }) => {
      const row = rows.find((each) => each.provider === provider);
      const connection = connections?.find((each) => each.provider === account);
      const { connected } = connections ? { connected: connection } : await status(ownerEmail);
      if (!connected) return row && drop(ownerEmail, provider);
      if (!row) return addIntegration(ownerEmail, provider);
      const savedAt = Date.parse(connection?.savedAt ?? '');
      // What the old key was refused says nothing about the new one.
      if (row.last_error && savedAt > Date.parse(row.updated_at)) await mend(ownerEmail, provider);
    }),
  );
}

/** Changes nothing where there is one, which the owner may have switched off. */
export async function addIntegration(ownerEmail: string, provider: string): Promise<void> {
  const row = { owner_email: ownerEmail, provider, encrypted_credentials: {}, config: {} };
  await supabase
    .from('cofounder_integrations')
    .upsert(row, { onConflict: 'owner_email,provider', ignoreDuplicates: true });
  await ensureProviderInPreferences(ownerEmail, provider);
  await clearStaleActionErrorsForProvider(ownerEmail, provider);
  await reviveConnectionRejectedActions(ownerEmail, provider);
}

async function drop(ownerEmail: string, provider: string): Promise<void> {
  await supabase
    .from('cofounder_integrations')
    .delete()
    .eq('owner_email', ownerEmail)
    .eq('provider', provider);
  await dropProviderFromPreferences(ownerEmail, provider);
}

async function mend(ownerEmail: string, provider: string): Promise<void> {
  await supabase
    .from('cofounder_integrations')
    .update({ last_error: null })
    .eq('owner_email', ownerEmail)
    .eq('provider', provider);
  await clearStaleActionErrorsForProvider(ownerEmail, provider);
  await reviveConnectionRejectedActions(ownerEmail, provider);
}
