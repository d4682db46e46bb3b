/** All outside services at once, as the made-up company's owner uses them. */

import type { SecretToSave } from '#bridge/connections.ts';
import { LLM_PLATFORM_KEY_VARIABLES } from '#common/llm-providers.ts';
import { type ServiceName, servicesWithout } from '#node/service-addresses.ts';
import { adLibraryVariables } from './ad-library-program.ts';
import { type AnalyticsServer, startAnalyticsServer } from './analytics-server.ts';
import { startAppStoreConnect } from './app-store-connect.ts';
import { startAppStoreLookup } from './app-store-lookup.ts';
import { startAppleAdRepository } from './apple-ad-repository.ts';
import { startAppleAds } from './apple-ads.ts';
import { startCloudflareMail } from './cloudflare-mail.ts';
import { type Company, createCompany } from './company.ts';
import { type CursorService, startCursor } from './cursor.ts';
import { type DataForSeoService, startDataForSeo } from './dataforseo.ts';
import { startElevenLabs } from './elevenlabs.ts';
import { startExchangeRates } from './exchange-rates.ts';
import { startExpoPush } from './expo-push.ts';
import { startFal } from './fal.ts';
import { type GitHubService, startGitHub } from './github.ts';
import { startGooglePlay } from './google-play.ts';
import { startGooglePlayStore } from './google-play-store.ts';
import { type LinearService, startLinear } from './linear.ts';
import { type LinkedInService, startLinkedIn } from './linkedin.ts';
import { type MetaGraphService, startMetaGraph } from './meta-graph.ts';
import { startModelProviders } from './model-providers.ts';
import { type NotionService, startNotion } from './notion.ts';
import { placeOfOllama } from './ollama-program.ts';
import { type ResendService, startResend } from './resend.ts';
import { startRevenueCat } from './revenuecat.ts';
import { type SlackService, startSlack } from './slack.ts';
import { startSuperwall } from './superwall.ts';
import { startTelegram, type TelegramService } from './telegram.ts';
import { startTikTokBusiness, type TikTokBusinessService } from './tiktok-business.ts';
import { startWebSearch } from './web-search.ts';
import { startWebhookReceiver, type WebhookReceiver } from './webhook-receiver.ts';
import { startWebsite, type WebsiteService } from './website.ts';
import { startX, type XService } from './x.ts';
import { startZernio } from './zernio.ts';

/** The first is only ever a link, the second is asked by a hosted service. */
const NOT_ASKED: readonly ServiceName[] = ['google-cloud-console', 'trigger-dev'];

export type OutsideServices = Awaited<ReturnType<typeof startOutsideServices>>;

type Options = {
  company?: Company;
  /** Customers that RevenueCat knows of each app. */
  customersPerProject?: number;
  /** RevenueCat takes only so many requests a minute, as the real one does. */
  hasLimits?: boolean;
  /** The installation brings none along: the owner has to add one for the models. */
  hasNoKeys?: boolean;
  /** Milliseconds between the pieces of a model's answer. */
  paceMs?: number;
};

export async function startOutsideServices(options: Options = {}) {
  const { company = createCompany(), customersPerProject, hasLimits, hasNoKeys } = options;
  const { paceMs = 0 } = options;
  const limitedMs = hasLimits ? 60_000 : undefined;
  const github = await startGitHub(company);
  const metaAds = await startMetaGraph(company);
  const services = {
    appStoreConnect: await startAppStoreConnect(company),
    appStore: await startAppStoreLookup(company),
    appleAds: await startAppleAds(company),
    adRepository: await startAppleAdRepository(company, {
      limitedMs: hasLimits ? 3000 : undefined,
    }),
    metaAds,
    adsPartner: await startZernio(metaAds),
    tiktokAds: await startTikTokBusiness(company, company.apps.length * company.adRounds * 4),
    googlePlay: await startGooglePlay(company),
    googlePlayStore: await startGooglePlayStore(company),
    revenueCat: await startRevenueCat(company, customersPerProject, { limitedMs }),
    superwall: await startSuperwall(company),
    exchangeRates: await startExchangeRates(),
    models: await startModelProviders({ paceMs }),
    webSearch: await startWebSearch(company),
    dataForSeo: await startDataForSeo(company),
    fal: await startFal({ jobMs: paceMs * 100 }),
    elevenLabs: await startElevenLabs(),
    website: await startWebsite(company),
    linear: await startLinear(company),
    github,
    cursor: await startCursor(github.repositories),
    slack: await startSlack(company),
    notion: await startNotion(company),
    resend: await startResend(company),
    cloudflareMail: await startCloudflareMail(company),
    telegram: await startTelegram(company),
    phones: await startExpoPush(),
    analytics: await startAnalyticsServer(company),
    webhooks: await startWebhookReceiver(),
    x: await startX(),
    linkedIn: await startLinkedIn(),
  };
  const installationKeys = hasNoKeys
    ? {}
    : {
        ...Object.fromEntries(
          Object.values(LLM_PLATFORM_KEY_VARIABLES).map((name) => [name, services.models.apiKey]),
        ),
        EXA_API_KEY: services.webSearch.apiKey,
      };
  const variables: Record<string, string> = Object.assign(
    { ...installationKeys, ...adLibraryVariables },
    ...Object.values(services).map((service) => service.variables),
    await placeOfOllama(),
  );
  const real = servicesWithout(variables).filter((service) => !NOT_ASKED.includes(service));
  if (real.length > 0) throw new Error(`Nothing here stands in for ${real.join(', ')}.`);
  return {
    company,
    ...services,
    /** Points the real clients here, with the keys that an installation brings along. */
    variables,
    /** What the owner saves in the settings. */
    secrets: secretsOf(services),
    /** What the owner pastes on the integrations page, and where the messages then arrive. */
    integrationNotes: integrationNotesOf(services),
    revenueCatKeys: services.revenueCat.projects.map((project) => project.secretKey),
    close: async () => {
      await Promise.all(Object.values(services).map((service) => service.close()));
    },
  };
}

type Integrations = {
  dataForSeo: DataForSeoService;
  website: WebsiteService;
  analytics: AnalyticsServer;
  metaAds: MetaGraphService;
  tiktokAds: TikTokBusinessService;
  cursor: CursorService;
  linear: LinearService;
  github: GitHubService;
  slack: SlackService;
  notion: NotionService;
  resend: ResendService;
  telegram: TelegramService;
  webhooks: WebhookReceiver;
  x: XService;
  linkedIn: LinkedInService;
};

function integrationNotesOf(services: Integrations): string[] {
  const { cursor, linear, github, slack, notion, resend, telegram, webhooks } = services;
  return [
    `E-mail (Resend): ${resend.apiKey}, inbox ${resend.address}/inbox`,
    `Telegram: ${telegram.botToken}, phone ${telegram.address}/${telegram.botUsername}`,
    `Slack: ${slack.botToken}, channel #launchmate, messages ${slack.address}/web/messages`,
    `Linear: ${linear.apiKey}, team ENG`,
    `GitHub: ${github.token}`,
    `Notion: ${notion.token}`,
    `Cursor: ${cursor.apiKey}`,
    `Webhook: ${webhooks.url}, secret ${webhooks.secret}`,
    `Own analytics server, in an app's Analytics: ${services.analytics.address}, token ${services.analytics.adminToken}`,
    `DataForSEO, in the settings: ${services.dataForSeo.login}, ${services.dataForSeo.password}`,
    `A website to audit, under SEO: ${services.website.address}`,
    `Meta Ads, in the settings: ${services.metaAds.accessToken}`,
    `X, under Social Media: ${Object.values(services.x.keys).join(' ')}`,
    `LinkedIn, there too: ${services.linkedIn.accessToken}`,
    `TikTok Ads, there too: ${services.tiktokAds.accessToken}, advertiser ${services.tiktokAds.advertiser.id}`,
  ];
}

type Accounts = {
  fal: { apiKey: string };
  elevenLabs: { apiKey: string };
  superwall: { apiKey: string };
  appStoreConnect: Awaited<ReturnType<typeof startAppStoreConnect>>;
  appleAds: Awaited<ReturnType<typeof startAppleAds>>;
  googlePlay: Awaited<ReturnType<typeof startGooglePlay>>;
};

function secretsOf({
  appStoreConnect,
  appleAds,
  googlePlay,
  superwall,
  fal,
  elevenLabs,
}: Accounts): SecretToSave[] {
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
    { provider: 'superwall', secretKind: 'secret_key', value: superwall.apiKey },
    { provider: 'fal', secretKind: 'api_key', value: fal.apiKey },
    { provider: 'elevenlabs', secretKind: 'api_key', value: elevenLabs.apiKey },
  ];
}
