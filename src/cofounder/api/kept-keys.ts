/** The keys of stores that owners have the hosted service keep: without one its co-founder has no figures. */

import { z } from 'zod';
import type { keptKeyRoutes } from '#common/api/store-accounts.ts';
import { DatabaseError } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import type { KeptKeys } from '#common/store-accounts.ts';
import {
  deleteAscCredentials,
  hasAscCredentialsRow,
  saveAscCredentials,
} from '#integrations/app-store-connect/credentials.ts';
import {
  deleteAppleAdsCredentials,
  getAppleAdsCredentialStatus,
  saveAppleAdsCredentials,
} from '#integrations/apple-ads/access/credential-store.ts';
import {
  deleteGooglePlayCredentials,
  hasGooglePlayCredentials,
  saveGooglePlayCredentials,
} from '#integrations/google-play/credentials.ts';
import {
  deleteRevenueCatCredentials,
  getRevenueCatCredentialStatus,
  saveRevenueCatCredentials,
} from '#integrations/revenuecat/credentials.ts';
import {
  deleteSuperwallCredentials,
  hasSuperwallCredentialsRow,
  saveSuperwallCredentials,
} from '#integrations/superwall/credentials.ts';
import type { Handler } from '#server/api/area.ts';
import { missing, ownerOf } from '#server/api/requests.ts';
import { error, ok } from '#server/http.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';

type Keeper = {
  isKept: (ownerEmail: string) => Promise<boolean>;
  /** Raises what the owner is told. */
  save: (ownerEmail: string, keys: unknown) => Promise<void>;
  remove: (ownerEmail: string) => Promise<void>;
  /** By which the task that fetches its figures knows it. */
  account?: 'apple' | 'google' | 'apple_ads';
};

const text = z.string().trim().min(1);
const maybe = z.string().nullable();
const appleKey = z.object({
  ...{ issuerId: text, keyId: text, privateKey: text, vendorNumber: maybe },
});
const googleAccount = z.object({
  ...{ clientEmail: text, privateKey: text, projectId: maybe, clientId: maybe },
  reportsBucket: maybe,
});
const appleAdsKey = z.object({
  ...{ clientId: text, teamId: z.string(), keyId: text, orgId: z.string(), privateKey: text },
});
const projects = z
  .array(z.object({ secretKey: text, projectId: maybe, projectName: maybe }))
  .nonempty();
const superwallKey = z.object({ secretKey: text });

const KEEPERS: Readonly<Record<keyof KeptKeys, Keeper>> = {
  app_store_connect: {
    isKept: hasAscCredentialsRow,
    save: (ownerEmail, keys) => {
      const [key] = z.tuple([appleKey]).parse(keys);
      return saveAscCredentials({ ownerEmail, ...key });
    },
    remove: deleteAscCredentials,
    account: 'apple',
  },
  google_play: {
    isKept: hasGooglePlayCredentials,
    save: (ownerEmail, keys) => {
      const [{ reportsBucket, ...account }] = z.tuple([googleAccount]).parse(keys);
      return saveGooglePlayCredentials({ ownerEmail, account, reportsBucket });
    },
    remove: deleteGooglePlayCredentials,
    account: 'google',
  },
  apple_search_ads: {
    isKept: async (ownerEmail) => (await getAppleAdsCredentialStatus(ownerEmail)).connected,
    save: (ownerEmail, keys) => {
      const [key] = z.tuple([appleAdsKey]).parse(keys);
      return saveAppleAdsCredentials({ ownerEmail, ...key });
    },
    remove: deleteAppleAdsCredentials,
    account: 'apple_ads',
  },
  revenuecat: {
    isKept: async (ownerEmail) => (await getRevenueCatCredentialStatus(ownerEmail)).connected,
    save: async (ownerEmail, keys) => {
      const given = projects.parse(keys);
      // A project that is no longer among them goes.
      await deleteRevenueCatCredentials(ownerEmail);
      for (const project of given) {
        await saveRevenueCatCredentials({ ownerEmail, ...project, additional: true });
      }
    },
    remove: deleteRevenueCatCredentials,
  },
  superwall: {
    isKept: hasSuperwallCredentialsRow,
    save: (ownerEmail, keys) => {
      const [key] = z.tuple([superwallKey]).parse(keys);
      return saveSuperwallCredentials({ ownerEmail, ...key });
    },
    remove: deleteSuperwallCredentials,
  },
};

const PROVIDERS = Object.keys(KEEPERS) as (keyof KeptKeys)[];

function keeperOf(provider: unknown): Keeper {
  const [known] = PROVIDERS.filter((one) => one === provider);
  return known ? KEEPERS[known] : missing('Provider');
}

export const listProviders: Handler<typeof keptKeyRoutes.listProviders> = async (c) => {
  const ownerEmail = ownerOf(c);
  const kept = await Promise.all(PROVIDERS.map((one) => KEEPERS[one].isKept(ownerEmail)));
  return ok(
    c,
    PROVIDERS.filter((_, index) => kept[index]),
  );
};

export const saveKeys: Handler<typeof keptKeyRoutes.saveKeys> = async (c, { provider, keys }) => {
  const { save, account } = keeperOf(provider);
  const ownerEmail = ownerOf(c);
  try {
    await save(ownerEmail, keys);
  } catch (failure) {
    if (failure instanceof DatabaseError) throw failure;
    return error(c, 'KEY_REFUSED', errorMessage(failure), 400);
  }
  if (account) {
    const syncing = cofounderJobs().trigger('store-account-sync', { ownerEmail, account });
    // The clock starts it within the hour otherwise.
    await optional('the first sync with a new key', null, syncing);
  }
  return ok(c, null);
};

export const removeKeys: Handler<typeof keptKeyRoutes.removeKeys> = async (c, { provider }) => {
  await keeperOf(provider).remove(ownerOf(c));
  return ok(c, null);
};
