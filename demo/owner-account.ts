/**
 * Fills the data folder of an instance that doesn't run yet: the made-up company's owner is signed in,
 * has the company's apps in the list, and has saved the keys of all outside services.
 */

import { spawn } from 'node:child_process';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { createClient } from '@supabase/supabase-js';
import type { SecretToSave } from '#bridge/connections.ts';
import { type HostedService, sessionStorageKey } from '#bridge/hosted-service.ts';
import { isoDaysAgo } from '#common/days.ts';
import { DEFAULT_LLM_PROVIDER } from '#common/llm-providers.ts';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { findProgram } from '#shell/browser-program.ts';
import { type AdTokens, connectAdNetworks } from './ad-networks.ts';
import { listingsOf } from './app-store-listings.ts';
import type { Company, CompanyApp } from './company.ts';
import { installOllama } from './ollama-program.ts';
import type { OutsideServices } from './outside-services.ts';
import { followedIn } from './search-history.ts';
import { fillSeoProjects, type UserApp } from './seo-projects.ts';
import { fillSocialPosts } from './social-posts.ts';
import { fillStudio } from './studio.ts';
import { fillAiVisibility } from './visibility-history.ts';

type Account = {
  company: Company;
  secrets: SecretToSave[];
  revenueCatKeys: string[];
  analytics: { address: string; adminToken: string };
  dataForSeo: { login: string; password: string };
  socialKeys: SocialCredentials;
  /** Making its videos takes some seconds. */
  hasStudio: boolean;
  /** The co-founder's. Null where the installation has one. */
  modelKey: string | null;
  /** Null where Meta and TikTok aren't connected yet. */
  adTokens: AdTokens | null;
  /** All is there but the keys, and the addresses of services that the owner runs. */
  isMade: boolean;
};

/** In a process of its own: where an instance keeps its files is settled when its modules load. */
export async function fillOwnerAccount(
  outside: OutsideServices,
  environment: NodeJS.ProcessEnv,
  { hasStudio = false, hasModelKey = false, hasAdNetworks = false, isMade = false } = {},
): Promise<void> {
  const { company, secrets, revenueCatKeys, analytics, dataForSeo, x, linkedIn, models } = outside;
  const { accessToken, advertiser } = outside.tiktokAds;
  const child = spawn(process.execPath, [import.meta.filename], {
    env: environment,
    stdio: ['pipe', 'ignore', 'pipe'],
  });
  const { address, adminToken } = analytics;
  const account: Account = {
    company,
    secrets,
    revenueCatKeys,
    analytics: { address, adminToken },
    dataForSeo: { login: dataForSeo.login, password: dataForSeo.password },
    hasStudio,
    modelKey: hasModelKey ? models.apiKey : null,
    adTokens: hasAdNetworks
      ? {
          meta: { accessToken: outside.metaAds.accessToken },
          tiktok: { accessToken, advertiserId: advertiser.id },
        }
      : null,
    isMade,
    socialKeys: { twitter: x.keys, linkedin: { accessToken: linkedIn.accessToken } },
  };
  child.stdin.end(JSON.stringify(account));
  const [output, exitCode] = await Promise.all([
    text(child.stderr),
    new Promise((resolve) => child.once('close', resolve)),
  ]);
  installOllama(environment);
  if (exitCode !== 0) throw new Error(`The owner's account could not be made:\n${output}`);
}

async function fill(account: Account): Promise<void> {
  const { company, socialKeys } = account;
  const { configuredHostedService, signInCallbackUrl } = await import(
    '#main/account/hosted-service.ts'
  );
  const hostedService = configuredHostedService(process.env);
  await saveKeys(account, hostedService === null);
  if (account.isMade) return;
  if (account.hasStudio && findProgram('ffmpeg')) await fillStudio(company);
  if (hostedService) {
    const added = await addApps(hostedService, company);
    await shareKeys(hostedService, added.length > 0);
    return;
  }
  const { startLocalServiceProcess } = await import('#main/account/local-service.ts');
  const callbackUrl = signInCallbackUrl(process.env);
  const answers = {
    storeAccounts: async () => [],
    storeConnections: async () => [],
    accessToken: async () => '',
    coreApi: async () => ({ ok: false, status: 503, data: null }),
    seo: async () => ({}),
    hasAnalytics: async () => false,
    ugcPersonas: async () => null,
    ugcClips: async () => [],
    ugcInsertClip: async () => Promise.reject(new Error('There is no studio.')),
    ugcRenderClip: async () => undefined,
    analytics: async () => ({ ok: false, status: 503, data: null }),
  };
  const service = await startLocalServiceProcess({ origins: [], callbackUrl }, answers);
  try {
    const userApps = await addApps(service.hostedService, company);
    if (userApps.length > 0) {
      await fillSeoProjects(company, userApps);
      await fillSocialPosts(service.hostedService, company, socialKeys);
      await fillAiVisibility(service.hostedService, company);
      if (account.adTokens) {
        await connectAdNetworks(service.hostedService, account.adTokens, answers);
      }
    }
  } finally {
    await service.stop();
  }
  // Last: its secret would stay in the environment, which the local service takes its own from.
  if (account.modelKey) await saveModelKey(company.ownerEmail, account.modelKey);
}

async function saveKeys(
  { secrets, revenueCatKeys, analytics, dataForSeo }: Account,
  hasOwnAnalytics: boolean,
): Promise<void> {
  const { openDesktopDatabase } = await import('#main/databases/desktop-database.ts');
  const { saveProviderSecret } = await import('#main/connections/connections.ts');
  const { addRevenueCatKey } = await import('#main/connections/revenuecat-connection.ts');
  const { listRevenueCatKeys } = await import('../src/main/datasets/revenuecat/keys.ts');
  const database = openDesktopDatabase();
  for (const secret of secrets) await saveProviderSecret(database, secret);
  const saved = await listRevenueCatKeys();
  for (const key of revenueCatKeys) {
    if (!saved.includes(key)) await addRevenueCatKey(database, key);
  }
  const { setLocalProviderKey } = await import('../src/main/seo/provider-login.ts');
  await setLocalProviderKey(database, dataForSeo);
  database.close();
  if (!hasOwnAnalytics) return;
  const { createAnalyticsSource } = await import('#main/analytics/analytics-source.ts');
  await createAnalyticsSource().updateAnalyticsSource({
    mode: 'self-host',
    baseUrl: analytics.address,
    adminToken: analytics.adminToken,
  });
}

/** As the switches under Connections do it: all on at first, later as the owner has left them. */
async function shareKeys(hostedService: HostedService, isNew: boolean): Promise<void> {
  const { createAuthStorage } = await import('#main/account/auth-storage.ts');
  const { createHostedApi } = await import('#main/account/hosted-api.ts');
  const { createTokenSource } = await import('#main/account/saved-session.ts');
  const { createKeysInCloud } = await import('#main/cofounder-worker/keys-in-cloud.ts');
  const { createStoreAccounts } = await import('#main/cofounder-worker/store-accounts.ts');
  const { openDesktopDatabase } = await import('#main/databases/desktop-database.ts');
  const { createCloud } = await import('#main/account/cloud.ts');
  const place = { hostedService, authStorage: createAuthStorage() };
  const database = openDesktopDatabase();
  const { keep, follow } = createKeysInCloud({
    ...createStoreAccounts({ ...place, database, adAccounts: null }),
    accessToken: createTokenSource(place),
    cloud: createCloud(createHostedApi(place)),
  });
  for (const provider of ['app_store_connect', 'google_play', 'apple_search_ads', 'revenuecat']) {
    await (isNew ? keep(provider, true) : follow(provider));
  }
  database.close();
}

/** Where the co-founder's settings keep it. */
async function saveModelKey(ownerEmail: string, apiKey: string): Promise<void> {
  const { installationSecret } = await import('../src/main/secrets/provider-secrets.ts');
  const { userDataFolder } = await import('#node/folders.ts');
  const { openEmbeddedDatabase } = await import('#server/database/local-database.ts');
  const { loadLocalSchema } = await import('#server/database/migrations.ts');
  const { encryptApiKey } = await import('#server/secret-vault.ts');
  const secret = await installationSecret('cofounder', 'credentials_secret');
  process.env.COFOUNDER_CREDENTIALS_SECRET = secret;
  const folder = path.join(userDataFolder(), 'cofounder', 'database');
  const { db } = await openEmbeddedDatabase(folder, loadLocalSchema());
  await db.query(
    `insert into cofounder_preferences (owner_email, llm_provider, llm_api_key_encrypted)
     values ($1, $2, $3) on conflict do nothing`,
    [ownerEmail, DEFAULT_LLM_PROVIDER, encryptApiKey(apiKey)],
  );
  await db.close();
}

/** As the pages do it, with the session kept where they find it. Answers the apps that are new. */
async function addApps(hostedService: HostedService, company: Company): Promise<UserApp[]> {
  const { createAuthStorage } = await import('#main/account/auth-storage.ts');
  const { authStorageGet, authStorageSet } = createAuthStorage();
  const supabase = createClient(hostedService.databaseUrl, hostedService.databaseKey, {
    auth: {
      flowType: 'pkce',
      autoRefreshToken: false,
      storageKey: sessionStorageKey(hostedService),
      storage: {
        getItem: authStorageGet,
        setItem: authStorageSet,
        removeItem: (key) => authStorageSet(key, null),
      },
    },
  });
  const { data } = await supabase.auth.getSession();
  if (data.session) return [];

  const { data: flow } = await supabase.auth.signInWithOAuth({
    provider: 'google',
    options: { redirectTo: hostedService.callbackUrl, skipBrowserRedirect: true },
  });
  const code = await enterAsOwner(flow.url ?? '', company);
  const signedIn = await supabase.auth.exchangeCodeForSession(code);
  if (signedIn.error) throw signedIn.error;
  const known = await supabase.from('user_apps').select('id').limit(1);
  if (known.data?.length) return [];
  const added = await supabase
    .from('user_apps')
    .insert(appRows(company, signedIn.data.user.id))
    .select('id, store_app_id');
  if (added.error) throw added.error;
  const listed = await supabase.from('app_store_listings').insert(listingRows(company, added.data));
  if (listed.error) throw listed.error;
  if (hostedService.isLocal) return added.data;
  const watched = await supabase
    .from('user_app_competitors')
    .insert(competitorRows(company, signedIn.data.user.id, added.data));
  if (watched.error) throw watched.error;
  return added.data;
}

/** Fills in the sign-in page. */
async function enterAsOwner(address: string, { owner, ownerEmail }: Company): Promise<string> {
  const page = await (await fetch(address)).text();
  const flow = /name="flow" value="([^"]+)"/.exec(page)?.[1] ?? '';
  const answer = await fetch(address, {
    method: 'POST',
    body: new URLSearchParams({ flow, name: owner, email: ownerEmail }),
    redirect: 'manual',
  });
  return new URL(answer.headers.get('location') ?? address).searchParams.get('code') ?? '';
}

/** Both builds of an app that is on both stores belong to one product. */
function appRows(company: Company, userId: string): Record<string, unknown>[] {
  return company.apps.flatMap((app) => {
    const shared = {
      user_id: userId,
      product_group_id: crypto.randomUUID(),
      app_name: app.name,
      app_icon_url: app.iconUrl,
      developer_name: company.name,
      subtitle: app.subtitle,
      category: app.category,
      languages: ['English'],
      is_live: true,
    };
    const ios = {
      ...shared,
      platform: 'ios',
      app_id: Number(app.appleId),
      store_app_id: app.appleId,
      bundle_id: app.bundleId,
    };
    const android = {
      ...shared,
      platform: 'android',
      app_id: Date.now() + app.index,
      store_app_id: app.packageName,
      bundle_id: app.packageName,
    };
    return app.packageName ? [ios, android] : [ios];
  });
}

/** Whoever has had an account there for long watches others. */
function competitorRows(company: Company, userId: string, rows: UserApp[]) {
  const listings = listingsOf(company);
  return rows.flatMap(({ id, store_app_id }) => {
    const app = company.apps.find((one) => one.appleId === store_app_id);
    const rivals = followedIn(listings, app?.category ?? '').filter(
      ({ developer }) => developer !== company.name,
    );
    return rivals.slice(0, 2).map((rival) => ({
      ...{ user_id: userId, user_app_id: id, competitor_platform: 'ios' },
      competitor_app_id: Number(rival.id),
      competitor_store_app_id: rival.id,
      competitor_name: rival.name,
      competitor_developer: rival.developer,
      competitor_icon_url: rival.iconUrl,
    }));
  });
}

/** What the hosted service last saw of each App Store page: in Germany a while ago. */
const SNAPSHOTS = [
  { country: 'us', daysAgo: 1, updatedDaysAgo: 13, version: (app: CompanyApp) => app.version },
  { country: 'de', daysAgo: 40, updatedDaysAgo: 75, version: () => '1.9.4' },
];

function listingRows(company: Company, rows: { id: string; store_app_id: string }[]) {
  return rows.flatMap(({ id, store_app_id }) => {
    const app = company.apps.find((one) => one.appleId === store_app_id);
    if (!app) return [];
    return SNAPSHOTS.map(({ country, daysAgo, updatedDaysAgo, version }) => ({
      user_app_id: id,
      country,
      synced_at: `${isoDaysAgo(daysAgo)}T00:00:00Z`,
      listing: {
        title: app.name,
        subtitle: app.subtitle,
        description: `${app.name}: ${app.subtitle}.`,
        version: version(app),
        lastUpdateDate: `${isoDaysAgo(updatedDaysAgo)}T00:00:00Z`,
        fileSizeBytes: 84_000_000 + app.index * 7_000_000,
        languageCodes: ['EN', 'DE', 'FR'],
      },
    }));
  });
}

if (import.meta.main) await fill(JSON.parse(await text(process.stdin)));
