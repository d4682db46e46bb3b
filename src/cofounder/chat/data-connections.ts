/** The accounts that the owner's figures come from: what is connected, and how its last sync ended. */

import { errorMessage } from '#common/error-message.ts';
import { getAscCredentialStatus } from '#integrations/app-store-connect/credentials.ts';
import { getAppleAdsCredentialStatus } from '#integrations/apple-ads/access/credential-store.ts';
import { getGooglePlayCredentialStatus } from '#integrations/google-play/credentials.ts';
import { getMetaAdsConnectionStatus } from '#integrations/meta-ads/connection-store.ts';
import {
  getAllRevenueCatCredentialsFull,
  getRevenueCatCredentialStatus,
} from '#integrations/revenuecat/credentials.ts';
import { hasSuperwallCredentialsRow } from '#integrations/superwall/credentials.ts';
import { getTikTokAdsConnectionStatus } from '#integrations/tiktok-ads/connection-store.ts';

type Connection = {
  connected: boolean;
  lastSyncedAt?: string | null;
  lastError?: string | null;
  projects?: (string | null)[];
  /** Without them some figures can't be read; signing in again asks for them. */
  missingRights?: string[];
};

const READERS = {
  appStoreConnect: async (owner: string): Promise<Connection> => {
    const status = await getAscCredentialStatus(owner);
    if (!status.connected) return { connected: false };
    return { connected: true, lastSyncedAt: status.lastSyncedAt, lastError: status.syncError };
  },
  googlePlay: async (owner: string): Promise<Connection> => {
    const status = await getGooglePlayCredentialStatus(owner);
    if (!status.connected) return { connected: false };
    const { lastSyncedAnalyticsAt: lastSyncedAt, lastError } = status;
    return { connected: true, lastSyncedAt, lastError };
  },
  appleSearchAds: async (owner: string): Promise<Connection> => {
    const status = await getAppleAdsCredentialStatus(owner);
    if (!status.connected) return { connected: false };
    return { connected: true, lastSyncedAt: status.lastSyncedAt, lastError: status.lastError };
  },
  metaAds: async (owner: string): Promise<Connection> => {
    const status = await getMetaAdsConnectionStatus(owner);
    return status.connected ? { connected: true, lastError: status.lastError } : status;
  },
  tikTokAds: async (owner: string): Promise<Connection> => {
    const status = await getTikTokAdsConnectionStatus(owner);
    const { connected } = status;
    return status.connected ? { connected, lastError: status.lastError } : { connected };
  },
  revenueCat: async (owner: string): Promise<Connection> => {
    const status = await getRevenueCatCredentialStatus(owner);
    if (!status.connected) return { connected: false };
    const accounts = await getAllRevenueCatCredentialsFull(owner);
    return {
      connected: true,
      projects: accounts.map(({ projectName, projectId }) => projectName ?? projectId),
      lastSyncedAt: status.rcLastSyncedAt,
      lastError: status.lastError,
      ...(status.missingScopes.length > 0 && { missingRights: status.missingScopes }),
    };
  },
  superwall: async (owner: string): Promise<Connection> => ({
    connected: await hasSuperwallCredentialsRow(owner),
  }),
};

/** Where nobody can tell, as while the keychain is locked, the reason stands in place of the state. */
export async function readDataConnections(
  ownerEmail: string,
): Promise<Record<string, Connection | { unknown: string }>> {
  const read = Object.entries(READERS).map(async ([name, reader]) => {
    const state = await reader(ownerEmail).catch((error) => ({ unknown: errorMessage(error) }));
    return [name, state] as const;
  });
  return Object.fromEntries(await Promise.all(read));
}
