/** The user's accounts and their keys, for pages. */

import type { DesktopOverview } from '#bridge/sync.ts';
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

type Services = { database: DesktopDatabase; overview: () => DesktopOverview };

export function connectionRequests({ database, overview }: Services) {
  const revenueCatKeys = async () => ({
    keys: await revenueCatKeySummaries(),
    overview: overview(),
  });
  return {
    saveSecret: async (secret) => {
      const connection = await saveProviderSecret(database, secret);
      return { connection, overview: overview() };
    },
    deleteSecret: (provider, kind) => removeProviderSecret(database, provider, kind),
    getConnectionForm: (provider) => getConnectionForm(database, provider),
    markOAuthConnected: ({ provider, accountLabel }) =>
      database.markOAuthConnected(provider, accountLabel),
    clearOAuthConnection: (provider) => database.clearOAuthConnection(provider),
    listRevenueCatKeys: revenueCatKeySummaries,
    addRevenueCatKey: async (key) => {
      await addRevenueCatKey(database, key);
      return revenueCatKeys();
    },
    removeRevenueCatKey: async (keyId) => {
      await removeRevenueCatKey(database, keyId);
      return revenueCatKeys();
    },
  } satisfies Partial<RequestHandlers>;
}
