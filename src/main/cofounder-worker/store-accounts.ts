/** The owner's saved accounts for the co-founder's worker and the local service, with their keys. */

import type { LocalConnection } from '#bridge/connections.ts';
import type { HostedService } from '#bridge/hosted-service.ts';
import { AD_NETWORKS, type AdNetwork, isAdNetwork } from '#common/ad-connections.ts';
import type { LocalServiceQuestions } from '#common/local-service-messages.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { providerLabel } from '#common/providers.ts';
import type {
  AccountSync,
  StoreAccountKeys,
  StoreConnection,
  StoreProvider,
} from '#common/store-accounts.ts';
import { within } from '#common/within.ts';
import { parseServiceAccountJson } from '#integrations/google-play/access-token.ts';
import type { AuthStorage } from '#main/account/auth-storage.ts';
import { signedInEmail } from '#main/account/saved-session.ts';
import { getCredentials } from '#main/databases/connector-store.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import {
  listRevenueCatKeys,
  readRevenueCatKeyProjects,
  revenueCatKeyId,
} from '#main/datasets/revenuecat/keys.ts';
import { primarySecretKind, readSecret } from '#main/secrets/provider-secrets.ts';

/** A keychain that waits for its password must not hold a question of the owner's. */
const KEYCHAIN_LIMIT_MS = 10_000;

type SavedAccounts = {
  [Provider in Exclude<StoreProvider, AdNetwork>]: () => Promise<StoreAccountKeys[Provider][]>;
};

const SAVED: SavedAccounts = {
  app_store_connect: async () => {
    const { appStoreConnect } = await fromKeychain('app_store_connect', getCredentials);
    if (!appStoreConnect) return [];
    return [{ ...appStoreConnect, vendorNumber: appStoreConnect.vendorNumber ?? null }];
  },
  google_play: async () => {
    const { googlePlay } = await fromKeychain('google_play', getCredentials);
    if (!googlePlay) return [];
    const account = parseServiceAccountJson(googlePlay.serviceAccountJson);
    return [{ ...account, reportsBucket: googlePlay.reportsBucket ?? null }];
  },
  apple_search_ads: async () => {
    const { appleSearchAds } = await fromKeychain('apple_search_ads', getCredentials);
    return appleSearchAds ? [appleSearchAds] : [];
  },
  revenuecat: async () => revenueCatAccounts(await fromKeychain('revenuecat', listRevenueCatKeys)),
  superwall: async () => {
    const saved = () => readSecret('superwall', primarySecretKind('superwall'));
    return [{ secretKey: await fromKeychain('superwall', saved) }];
  },
  dataforseo: async () => {
    const { readLocalAuth } = await import('#main/seo/provider-login.ts');
    return [await fromKeychain('dataforseo', readLocalAuth)];
  },
};

const STORE_PROVIDERS = [...Object.keys(SAVED), ...AD_NETWORKS] as StoreProvider[];

type Options = {
  database: DesktopDatabase;
  authStorage: AuthStorage;
  hostedService: HostedService;
  /** Null where the hosted service keeps the tokens of ad networks. */
  adAccounts: LocalServiceQuestions['adAccounts'] | null;
};

type Answers = Pick<MainProcessQuestions, 'storeAccounts' | 'storeConnections'>;

export function createStoreAccounts(options: Options): Answers {
  const { database, authStorage, hostedService, adAccounts } = options;
  async function assertOwner(ownerEmail: string): Promise<void> {
    if ((await signedInEmail({ authStorage, hostedService })) === ownerEmail) return;
    throw new Error(`Sign in as ${ownerEmail} to use the accounts saved on this computer.`);
  }

  function connections(): StoreConnection[] {
    const saved = database
      .listConnections()
      .filter(
        ({ status, provider, keychainAccount }) =>
          status === 'connected' && (keychainAccount || isAdNetwork(provider)),
      );
    return STORE_PROVIDERS.flatMap((provider) => {
      const times = saved.filter((row) => row.provider === provider).map(timeOfSaving);
      return times.length > 0 ? [{ provider, savedAt: times.sort().at(-1) ?? null }] : [];
    });
  }

  function syncsOf(provider: StoreProvider): AccountSync[] {
    return database.findLatestSyncs(provider).map(({ capability, status, startedAt, message }) => {
      const success = database.findLatestSuccessfulSync(provider, capability);
      const succeededAt = success ? (success.finishedAt ?? success.startedAt) : null;
      return { capability, status, startedAt, message, succeededAt };
    });
  }

  function connectedAccounts(provider: AdNetwork, ownerEmail: string) {
    if (adAccounts) return adAccounts({ provider, ownerEmail });
    throw new Error(
      `${providerLabel(provider)} is connected in your Orvanta account, which keeps the connection to itself: the co-founder on this computer can't use it.`,
    );
  }

  return {
    storeConnections: async ({ ownerEmail }) => {
      await assertOwner(ownerEmail);
      return connections();
    },

    storeAccounts: async ({ provider, ownerEmail }) => {
      await assertOwner(ownerEmail);
      const connection = connections().find((each) => each.provider === provider);
      if (!connection) return [];
      const keys = isAdNetwork(provider)
        ? await connectedAccounts(provider, ownerEmail)
        : await SAVED[provider]();
      const syncs = syncsOf(provider);
      return keys.map((key) => ({ ...key, savedAt: connection.savedAt, syncs }));
    },
  };
}

const timeOfSaving = (row: LocalConnection) => row.lastVerifiedAt ?? row.updatedAt;

/** Whoever asks knows that something was saved, so an empty answer is none. */
async function fromKeychain<Saved>(
  provider: StoreProvider,
  read: () => Promise<Saved | null>,
): Promise<Saved> {
  let cause: unknown;
  const saved = await within(KEYCHAIN_LIMIT_MS, read()).catch((error) => {
    cause = error;
    return null;
  });
  if (saved && !(Array.isArray(saved) && saved.length === 0)) return saved;
  throw new Error(
    `Your ${providerLabel(provider)} key is saved, but your keychain doesn't answer. Unlock the keychain and try again.`,
    { cause },
  );
}

type RevenueCatAccount = StoreAccountKeys['revenuecat'];

/** A project that several keys reach is asked with the first of them. */
function revenueCatAccounts(keys: readonly string[]): RevenueCatAccount[] {
  const remembered = readRevenueCatKeyProjects();
  const seen = new Set<string>();
  return keys.flatMap((secretKey): RevenueCatAccount[] => {
    const { projects = [] } = remembered.get(revenueCatKeyId(secretKey)) ?? {};
    if (projects.length === 0) return [{ secretKey, projectId: null, projectName: null }];
    const own = projects.filter(({ projectId }) => !seen.has(projectId));
    for (const { projectId } of own) seen.add(projectId);
    return own.map(({ projectId, projectName }) => ({ secretKey, projectId, projectName }));
  });
}
