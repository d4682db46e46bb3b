/** All outside services at once, as the made-up company's owner uses them. */

import type { SecretToSave } from '#bridge/connections.ts';
import { LLM_PLATFORM_KEY_VARIABLES } from '#common/llm-providers.ts';
import { startAppStoreConnect } from './app-store-connect.ts';
import { startAppStoreLookup } from './app-store-lookup.ts';
import { startAppleAds } from './apple-ads.ts';
import { type Company, createCompany } from './company.ts';
import { startExchangeRates } from './exchange-rates.ts';
import { startGooglePlay } from './google-play.ts';
import { startModelProviders } from './model-providers.ts';
import { startRevenueCat } from './revenuecat.ts';
import { startWebSearch } from './web-search.ts';

export type OutsideServices = Awaited<ReturnType<typeof startOutsideServices>>;

type Options = {
  company?: Company;
  /** Customers that RevenueCat knows of each app. */
  customersPerProject?: number;
  /** Milliseconds between the pieces of a model's answer. */
  paceMs?: number;
};

export async function startOutsideServices(options: Options = {}) {
  const { company = createCompany(), customersPerProject, paceMs = 0 } = options;
  const services = {
    appStoreConnect: await startAppStoreConnect(company),
    appStore: await startAppStoreLookup(company),
    appleAds: await startAppleAds(company),
    googlePlay: await startGooglePlay(company),
    revenueCat: await startRevenueCat(company, customersPerProject),
    exchangeRates: await startExchangeRates(),
    models: await startModelProviders({ paceMs }),
    webSearch: await startWebSearch(company),
  };
  const modelKeys = Object.values(LLM_PLATFORM_KEY_VARIABLES).map((name) => [
    name,
    services.models.apiKey,
  ]);
  const variables: Record<string, string> = Object.assign(
    { ...Object.fromEntries(modelKeys), EXA_API_KEY: services.webSearch.apiKey },
    ...Object.values(services).map((service) => service.variables),
  );
  return {
    company,
    ...services,
    /** Points the real clients here, with the keys that an installation brings along. */
    variables,
    /** What the owner saves in the settings. */
    secrets: secretsOf(services),
    revenueCatKeys: services.revenueCat.projects.map((project) => project.secretKey),
    close: async () => {
      await Promise.all(Object.values(services).map((service) => service.close()));
    },
  };
}

type Accounts = {
  appStoreConnect: Awaited<ReturnType<typeof startAppStoreConnect>>;
  appleAds: Awaited<ReturnType<typeof startAppleAds>>;
  googlePlay: Awaited<ReturnType<typeof startGooglePlay>>;
};

function secretsOf({ appStoreConnect, appleAds, googlePlay }: Accounts): SecretToSave[] {
  const { privateKey, ...teamKey } = appStoreConnect.credentials;
  const { privateKey: adsKey, ...adsAccount } = appleAds.credentials;
  return [
    {
      provider: 'app_store_connect',
      secretKind: 'private_key',
      value: privateKey,
      metadata: teamKey,
    },
    {
      provider: 'google_play',
      secretKind: 'service_account_json',
      value: googlePlay.serviceAccountJson,
      metadata: { reportsBucket: `gs://${googlePlay.reportsBucket}/stats/installs/` },
    },
    {
      provider: 'apple_search_ads',
      secretKind: 'private_key',
      value: adsKey,
      metadata: adsAccount,
    },
  ];
}
