/** The user's accounts and their keys, for pages. */

import type { DesktopOverview } from '#bridge/sync.ts';
import type { KeysInCloud } from '#main/cofounder-worker/keys-in-cloud.ts';
import {
  getConnectionForm,
  removeProviderSecret,
  saveProviderSecret,
} from '#main/connections/connections.ts';
import {
  addRevenueCatKey,
  removeRevenueCatKey,
  revenueCatKeySummaries,
} from '#main/connections/revenuecat-connection.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import type { RequestHandlers } from './register.ts';

type Services = {
  database: DesktopDatabase;
  overview: () => DesktopOverview;
  /** Null without a hosted service. */
  keysInCloud: KeysInCloud | null;
};

export function connectionRequests({ database, overview, keysInCloud }: Services) {
  const revenueCatKeys = async () => ({
    keys: await revenueCatKeySummaries(),
    overview: overview(),
  });
  return {
    saveSecret: async (secret) => {
      const connection = await saveProviderSecret(database, secret);
      await keysInCloud?.follow(secret.provider);
      return { connection, overview: overview() };
    },
    deleteSecret: async (provider, kind) => {
      await removeProviderSecret(database, provider, kind);
      await keysInCloud?.follow(provider);
    },
    getConnectionForm: (provider) => getConnectionForm(database, provider),
    listKeysInCloud: async () => (await keysInCloud?.list()) ?? [],
    keepKeyInCloud: async (provider, isKept) => keysInCloud?.keep(provider, isKept),
    markOAuthConnected: ({ provider, accountLabel }) =>
      database.markOAuthConnected(provider, accountLabel),
    clearOAuthConnection: (provider) => database.clearOAuthConnection(provider),
    listRevenueCatKeys: revenueCatKeySummaries,
    addRevenueCatKey: async (key) => {
      await addRevenueCatKey(database, key);
      await keysInCloud?.follow('revenuecat');
      return revenueCatKeys();
    },
    removeRevenueCatKey: async (keyId) => {
      await removeRevenueCatKey(database, keyId);
      await keysInCloud?.follow('revenuecat');
      return revenueCatKeys();
    },
  } satisfies Partial<RequestHandlers>;
}
