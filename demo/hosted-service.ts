/**
 * The hosted service, made up. An application that is started with its `variables` stands beside it as
 * beside the real one; a program of the hosted service itself runs with its `environment`.
 */

import { randomBytes } from 'node:crypto';
import path from 'node:path';
import type { SocialCredentials } from '#common/social-credentials.ts';
import { listenOnKeptPort } from '#node/kept-port.ts';
import { createLogger } from '#node/logger.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { startChild } from '#shell/child-process.ts';
import type { Company } from './company.ts';
import { freePort } from './free-port.ts';
import type { OutsideServices } from './outside-services.ts';

const PROGRAM = path.resolve(import.meta.dirname, 'hosted-service-program.ts');

/** With it comes the listening server that the process takes over. */
export type StartHostedService = {
  type: 'start';
  folder: string;
  company: Company;
  dataForSeo: { login: string; password: string };
  studioKeys: { fal: string; elevenlabs: string };
  socialKeys: SocialCredentials;
  callbackUrl: string;
  clientKey: string;
};

export type HostedService = {
  address: string;
  variables: Record<string, string>;
  environment: Record<string, string>;
  close: () => Promise<void>;
};

export async function startHostedService(
  folder: string,
  {
    company,
    dataForSeo,
    fal,
    elevenLabs,
    revenueCat,
    variables: outside,
    slack,
    linear,
    notion,
    github,
    metaAds,
    tiktokAds,
    adsPartner,
    resend,
    telegram,
    x,
    linkedIn,
  }: OutsideServices,
): Promise<HostedService> {
  const { server, port } = await listenOnKeptPort(path.join(folder, 'settings.json'));
  const address = `http://127.0.0.1:${port}`;
  const authPort = await freePort();
  const clientKey = 'made-up-client-key';
  const serviceKey = randomBytes(24).toString('base64url');
  const environment = {
    ...outside,
    ...addressVariables({ 'trigger-dev': `${address}/trigger-dev` }),
    SUPABASE_URL: address,
    SUPABASE_SERVICE_ROLE_KEY: serviceKey,
    ORVANT_WEB_SUPABASE_URL: address,
    ORVANT_WEB_SUPABASE_SERVICE_ROLE_KEY: serviceKey,
    ORVANTA_WEB_API_URL: `${address}/api`,
    ORVANTA_INTERNAL_API_KEY: 'orv_made-up-internal-key',
    INTERNAL_SERVICE_EMAILS: 'agent@orvanta.example',
    TRIGGER_SECRET_KEY: 'made-up-trigger-key',
    ANALYTICS_CLOUD_URL: `${address}/analytics-cloud`,
    ANALYTICS_CLOUD_SERVICE_TOKEN: 'made-up-analytics-token',
    CRON_SECRET: 'made-up-cron-secret',
    COFOUNDER_CREDENTIALS_SECRET: 'made-up-credentials-secret',
    COFOUNDER_BASE_URL: address,
    COFOUNDER_ACTION_SIGNING_SECRET: 'made-up-signing-secret',
    COFOUNDER_OAUTH_BASE_URL: address,
    COFOUNDER_OAUTH_DEFAULT_RETURN_TO: `${address}/dashboard`,
    COFOUNDER_OAUTH_RETURN_TO_ALLOWLIST: address,
    BRIEF_ART_BASE_URL: `${address}/pictures/paintings`,
    EMAIL_PICTURES_BASE_URL: `${address}/pictures/logos`,
    EMAIL_DASHBOARD_URL: address,
    EMAIL_COFOUNDER_URL: `${address}/dashboard/co-founder`,
    EMAIL_FROM_ADDRESS: `orvanta@${resend.verifiedDomain}`,
    RESEND_API_KEY: resend.apiKey,
    TELEGRAM_BOT_TOKEN: telegram.hostedBot.token,
    TELEGRAM_BOT_USERNAME: telegram.hostedBot.username,
    TELEGRAM_WEBHOOK_SECRET: 'made-up-webhook-secret',
    DATAFORSEO_LOGIN: dataForSeo.login,
    DATAFORSEO_PASSWORD: dataForSeo.password,
    SLACK_CLIENT_ID: slack.oauth.clientId,
    SLACK_CLIENT_SECRET: slack.oauth.clientSecret,
    LINEAR_CLIENT_ID: linear.oauth.clientId,
    LINEAR_CLIENT_SECRET: linear.oauth.clientSecret,
    NOTION_CLIENT_ID: notion.oauth.clientId,
    NOTION_CLIENT_SECRET: notion.oauth.clientSecret,
    META_APP_ID: metaAds.app.id,
    META_APP_SECRET: metaAds.app.secret,
    ZERNIO_API_KEY: adsPartner.apiKey,
    TIKTOK_APP_ID: tiktokAds.app.id,
    TIKTOK_APP_SECRET: tiktokAds.app.secret,
    REVENUECAT_CLIENT_ID: revenueCat.app.id,
    REVENUECAT_CLIENT_SECRET: revenueCat.app.secret,
    GITHUB_CLIENT_ID: github.app.clientId,
    GITHUB_CLIENT_SECRET: github.app.clientSecret,
    GITHUB_APP_ID: github.app.id,
    GITHUB_APP_PRIVATE_KEY: github.app.privateKey,
    GITHUB_APP_SLUG: 'launchmate',
  };

  github.app.callbackUrl = `${address}/v1/cofounder/oauth/github/callback`;

  const { PATH = '', LOG_LEVEL = 'warn' } = process.env;
  // What it keeps as the application would stays apart from the user's own.
  const own = {
    HOME: path.join(folder, 'home'),
    ORVANTA_USER_DATA: path.join(folder, 'user-data'),
    ORVANTA_KEYCHAIN: 'file',
  };
  const child = startChild<StartHostedService, never>({
    program: PROGRAM,
    folder: process.cwd(),
    environment: { ...own, PATH, LOG_LEVEL, ...environment },
    log: createLogger('hosted-service'),
  });
  const callbackUrl = `http://127.0.0.1:${authPort}/auth/callback`;
  const accounts = {
    dataForSeo: { login: dataForSeo.login, password: dataForSeo.password },
    studioKeys: { fal: fal.apiKey, elevenlabs: elevenLabs.apiKey },
    socialKeys: { twitter: x.keys, linkedin: { accessToken: linkedIn.accessToken } },
  };
  child.send({ type: 'start', folder, company, ...accounts, callbackUrl, clientKey }, server);
  return {
    address,
    variables: {
      SUPABASE_URL: address,
      SUPABASE_PUBLISHABLE_KEY: clientKey,
      ORVANTA_WEB_API_URL: `${address}/api`,
      ORVANTA_CORE_API_URL: address,
      ORVANTA_AUTH_PORT: String(authPort),
    },
    environment,
    close: () => child.stop(),
  };
}
