/**
 * The settings of the server side, read once from the environment. An empty field means that the
 * feature isn't configured: whoever needs it says so or does without.
 */

import { LLM_PLATFORM_KEY_VARIABLES } from '#common/llm-providers.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { loadEnvironmentFiles } from './environment-files.ts';
import { normalizePemPrivateKey } from './private-key.ts';

type ReadOnly<Value> = { readonly [Key in keyof Value]: ReadOnly<Value[Key]> };
export type ServerConfig = ReadOnly<ReturnType<typeof readConfig>>;

export function readConfig(environment: NodeJS.ProcessEnv) {
  const text = (name: string, fallback = '') => environment[name]?.trim() || fallback;
  const flag = (name: string, fallback: boolean) =>
    ({ true: true, '1': true, false: false, '0': false })[text(name).toLowerCase()] ?? fallback;
  const number = (name: string, fallback: number) => {
    const value = Number(text(name, String(fallback)));
    return Number.isFinite(value) ? value : fallback;
  };
  const list = (name: string) =>
    text(name)
      .split(',')
      .map((item) => item.trim())
      .filter(Boolean);

  const llmPlatformKeys: Readonly<Record<string, string>> = Object.fromEntries(
    Object.entries(LLM_PLATFORM_KEY_VARIABLES).map(([provider, name]) => [provider, text(name)]),
  );

  return {
    supabase: {
      url: text('SUPABASE_URL'),
      serviceRoleKey: text('SUPABASE_SERVICE_ROLE_KEY'),
    },
    redis: {
      url: text('REDIS_URL'),
      required: text('APP_ENV') === 'production',
    },
    openai: { apiKey: text('OPENAI_API_KEY') },
    llmPlatformKeys,
    aiVisibility: {
      anthropicApiKey: text('ANTHROPIC_API_KEY'),
      googleApiKey: text('GOOGLE_GENERATIVE_AI_API_KEY'),
      opsAlertEmail: text('OPS_ALERT_EMAIL'),
      /** Through it the hosted service asks the assistants. */
      dataForSeo: { login: text('DATAFORSEO_LOGIN'), password: text('DATAFORSEO_PASSWORD') },
    },
    exa: { apiKey: text('EXA_API_KEY') },
    /** Holds the files of posts, and the looks of creators. */
    socialMediaBucket: text('SOCIAL_MEDIA_STORAGE_BUCKET', 'social-media-uploads'),
    telegram: {
      botToken: text('TELEGRAM_BOT_TOKEN'),
      botUsername: text('TELEGRAM_BOT_USERNAME'),
      webhookSecret: text('TELEGRAM_WEBHOOK_SECRET'),
    },
    oauth: {
      baseUrl: text('COFOUNDER_OAUTH_BASE_URL'),
      defaultReturnTo: text('COFOUNDER_OAUTH_DEFAULT_RETURN_TO'),
      returnToAllowlist: list('COFOUNDER_OAUTH_RETURN_TO_ALLOWLIST'),
      slack: {
        clientId: text('SLACK_CLIENT_ID'),
        clientSecret: text('SLACK_CLIENT_SECRET'),
        botScopes: text(
          'SLACK_BOT_SCOPES',
          'chat:write,chat:write.public,incoming-webhook,app_mentions:read,im:history,im:write',
        ),
        userScopes: text('SLACK_USER_SCOPES'),
      },
      linear: {
        clientId: text('LINEAR_CLIENT_ID'),
        clientSecret: text('LINEAR_CLIENT_SECRET'),
        scopes: text('LINEAR_SCOPES', 'read,write,issues:create'),
      },
      notion: {
        clientId: text('NOTION_CLIENT_ID'),
        clientSecret: text('NOTION_CLIENT_SECRET'),
      },
      github: {
        clientId: text('GITHUB_CLIENT_ID'),
        clientSecret: text('GITHUB_CLIENT_SECRET'),
        appId: text('GITHUB_APP_ID'),
        privateKey: normalizePemPrivateKey(text('GITHUB_APP_PRIVATE_KEY')),
        appSlug: text('GITHUB_APP_SLUG'),
      },
      revenuecat: {
        clientId: text('REVENUECAT_CLIENT_ID'),
        clientSecret: text('REVENUECAT_CLIENT_SECRET'),
        scopes: text(
          'REVENUECAT_SCOPES',
          'project_configuration:projects:read project_configuration:apps:read project_configuration:products:read project_configuration:offerings:read_write charts_metrics:overview:read charts_metrics:charts:read customer_information:customers:read customer_information:subscriptions:read customer_information:purchases:read',
        ),
      },
    },
    metaAdLibrary: {
      accessToken: text('META_AD_LIBRARY_ACCESS_TOKEN'),
      graphApiVersion: text('META_GRAPH_API_VERSION', 'v24.0'),
      useOfficialApi: flag('META_AD_LIBRARY_USE_OFFICIAL_API', true),
      scraperEnabled: flag('META_AD_LIBRARY_SCRAPER_ENABLED', true),
      scraperPython: text('META_AD_LIBRARY_SCRAPER_PYTHON', 'python3'),
      scraperScriptPath: text('META_AD_LIBRARY_SCRAPER_SCRIPT'),
      scraperProxy: text('META_AD_LIBRARY_SCRAPER_PROXY'),
      scraperTimeoutMs: number('META_AD_LIBRARY_SCRAPER_TIMEOUT_MS', 90_000),
      scraperCacheTtlDays: Math.max(1, number('META_AD_LIBRARY_SCRAPER_CACHE_DAYS', 1)),
    },
    /** Each version lasts a year. */
    linkedin: { apiVersion: text('LINKEDIN_API_VERSION', '202605') },
    metaMarketing: {
      appId: text('META_APP_ID'),
      appSecret: text('META_APP_SECRET'),
      scopes: text('META_ADS_SCOPES', 'ads_read,ads_management,business_management'),
    },
    /** The platform through which owners connect Meta without a token of their own. */
    zernio: { apiKey: text('ZERNIO_API_KEY') },
    tiktokMarketing: {
      appId: text('TIKTOK_APP_ID'),
      appSecret: text('TIKTOK_APP_SECRET'),
      apiVersion: text('TIKTOK_API_VERSION', 'v1.3'),
    },
    analyticsCloud: {
      url: text('ANALYTICS_CLOUD_URL'),
      serviceToken: text('ANALYTICS_CLOUD_SERVICE_TOKEN'),
    },
    /** The model that judges keyword candidates; both thresholds lie between 0 and 1. */
    typesafe: {
      model: text('KEYWORD_JUDGE_MODEL', 'gpt-4.1-mini'),
      relevanceThreshold: number('KEYWORD_JUDGE_RELEVANCE_THRESHOLD', 0.5),
      suggestionThreshold: number('KEYWORD_JUDGE_SUGGESTION_THRESHOLD', 0.7),
    },
    urls: {
      itunesLookup: `${serviceAddress('app-store-lookup')}/lookup`,
      itunesSearch: `${serviceAddress('app-store-lookup')}/search`,
      itunesReviews: serviceAddress('app-store-lookup'),
      appleRss: serviceAddress('app-store-charts'),
      appleAdRepository: serviceAddress('apple-ad-repository'),
    },
    cofounder: {
      /** Where decision links lead. */
      baseUrl: text('COFOUNDER_BASE_URL', text('ORVANTA_WEB_API_URL')).replace(/\/+$/, ''),
      actionSigningSecret: text('COFOUNDER_ACTION_SIGNING_SECRET'),
      /** Lets a worker without a bot have the web API write to Telegram. */
      webInternalSecret: text('ORVANT_WEB_INTERNAL_SECRET'),
      triggerSecretKey: text('TRIGGER_SECRET_KEY'),
      /** Urgent events then start a briefing, but nobody is alerted. */
      isAlwaysOnDisabled: flag('COFOUNDER_ALWAYS_ON_DISABLED', false),
    },
    /** The product's web application, which carries out the blocks of deployed workflows. */
    workflowRunner: {
      webUrl: text('ORVANTA_WEB_URL', text('ORVANTA_WEB_API_URL').replace(/\/api\/*$/, '')).replace(
        /\/+$/,
        '',
      ),
      cronSecret: text('CRON_SECRET'),
    },
    email: {
      /** "resend", "cloudflare", or "off" to send nothing; else whoever has keys. */
      provider: text('EMAIL_PROVIDER').toLowerCase(),
      resendApiKey: text('RESEND_API_KEY'),
      cloudflareAccountId: text('CLOUDFLARE_ACCOUNT_ID'),
      cloudflareApiToken: text('CLOUDFLARE_EMAIL_API_TOKEN'),
      fromAddress: text('EMAIL_FROM_ADDRESS'),
      /** Only listed addresses get mail; a list alone restricts them too. */
      blocksOthers: ['true', '1', 'on', 'yes'].includes(text('EMAIL_GUARD').toLowerCase()),
      allowed: list('EMAIL_GUARD_ALLOW').map((address) => address.toLowerCase()),
      maxAttempts: Math.max(1, Math.trunc(number('EMAIL_MAX_ATTEMPTS', 4))),
    },
    /** Pages that e-mails link to. */
    emailLinks: {
      dashboardUrl: text('EMAIL_DASHBOARD_URL'),
      docsUrl: text('EMAIL_DOCS_URL'),
      appStoreUrl: text('EMAIL_APP_STORE_URL'),
      alertsUrl: text('EMAIL_ALERTS_URL'),
      connectUrl: text('EMAIL_CONNECT_URL'),
      cofounderUrl: text('EMAIL_COFOUNDER_URL'),
      cofounderIntegrationsUrl: text('EMAIL_COFOUNDER_INTEGRATIONS_URL'),
      productUrl: text('EMAIL_PRODUCT_URL'),
      supportEmail: text('EMAIL_SUPPORT_ADDRESS'),
    },
    briefEmail: {
      fromAddress: text('COFOUNDER_EMAIL_FROM_ADDRESS'),
      fromName: text('COFOUNDER_EMAIL_FROM_NAME', 'Your Co-founder at Orvanta'),
      /** Where replies reach the co-founder. */
      inboundAddress: text('COFOUNDER_INBOUND_EMAIL_ADDRESS'),
      contactAddress: text('EMAIL_CONTACT_ADDRESS'),
      isClassic: [text('COFOUNDER_CLASSIC_BRIEF_EMAIL'), text('EMAIL_CLASSIC_LAYOUT')].includes(
        '1',
      ),
    },
    /** Where logos and the product's mark lie; mails go without them when empty. */
    emailPicturesUrl: text('EMAIL_PICTURES_BASE_URL').replace(/\/+$/, ''),
    /** Where the paintings of briefing e-mails lie. */
    briefArtUrl: text('BRIEF_ART_BASE_URL').replace(/\/+$/, ''),
    orvanta: {
      apiKey: text('ORVANTA_INTERNAL_API_KEY'),
      baseUrl: text('ORVANTA_WEB_API_URL').replace(/\/+$/, ''),
    },
  };
}

loadEnvironmentFiles(process.cwd(), process.env);

export const config: ServerConfig = readConfig(process.env);

/** A server that stands on the hosted database calls this before it serves. */
export function validateConfig(settings: ServerConfig = config): void {
  if (!settings.supabase.url || !settings.supabase.serviceRoleKey) {
    throw new Error('Missing SUPABASE_URL or SUPABASE_SERVICE_ROLE_KEY. Check .env');
  }
}
