/** Connecting an account by signing in there, which needs an app of the service's own at that place. */

import { Hono } from 'hono';
import { showCallbackPage } from '#cofounder/api/oauth/callback-page.ts';
import type { adsSignInRoutes } from '#common/api/ad-networks.ts';
import { errorMessage } from '#common/error-message.ts';
import { trimmedText } from '#common/loose-values.ts';
import { ownerOfOAuthState, type StateTable } from '#integrations/ad-connections.ts';
import {
  buildMetaMarketingAuthorizeUrl,
  exchangeMetaLongLivedToken,
  exchangeMetaMarketingCode,
} from '#integrations/meta-ads/authorization.ts';
import {
  consumeMetaAdsOAuthState,
  createMetaAdsOAuthState,
  purgeExpiredMetaAdsOAuthStates,
} from '#integrations/meta-ads/connection-store.ts';
import {
  buildRevenueCatAuthorizeUrl,
  consumeRevenueCatOAuthState,
  createRevenueCatOAuthState,
  exchangeRevenueCatCode,
  purgeExpiredRevenueCatOAuthStates,
  saveRevenueCatOAuthConnection,
} from '#integrations/revenuecat/oauth.ts';
import {
  consumeTikTokAdsOAuthState,
  createTikTokAdsOAuthState,
  purgeExpiredTikTokAdsOAuthStates,
  saveTikTokAdsConnection,
  upsertTikTokAdvertisers,
} from '#integrations/tiktok-ads/connection-store.ts';
import {
  buildTikTokAuthorizeUrl,
  exchangeTikTokAuthCode,
  getTikTokAdvertiserInfo,
} from '#integrations/tiktok-ads/marketing-client.ts';
import { createLogger } from '#node/logger.ts';
import type { Handlers } from '#server/api/area.ts';
import { missing, ownAddress, ownerOf, refuseBelow } from '#server/api/requests.ts';
import { config } from '#server/config/config.ts';
import { error, ok, type ServerEnv } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { connectMetaAds } from './meta-ads.ts';

const log = createLogger('ads-sign-in');

type Flow = { ownerEmail: string; redirectUri: string };

type Network = {
  name: string;
  /** What the network calls the code with which it sends the browser back. */
  codeMember: string;
  isConfigured: () => boolean;
  forgetOldStates: () => Promise<void>;
  createState: (flow: Flow) => Promise<{ state: string }>;
  states: StateTable;
  /** Null for one that is unknown, used or too old. */
  consumeState: (
    state: string,
  ) => Promise<{ owner_email: string; redirect_uri: string | null } | null>;
  buildAuthorizeUrl: (asked: { state: string; redirectUri: string }) => string;
  connect: (flow: Flow, code: string) => Promise<void>;
};

const NETWORKS: Readonly<Record<string, Network>> = {
  'meta-ads': {
    name: 'Meta',
    codeMember: 'code',
    isConfigured: () => Boolean(config.metaMarketing.appId && config.metaMarketing.appSecret),
    forgetOldStates: purgeExpiredMetaAdsOAuthStates,
    createState: createMetaAdsOAuthState,
    states: 'meta_ads_oauth_states',
    consumeState: consumeMetaAdsOAuthState,
    buildAuthorizeUrl: buildMetaMarketingAuthorizeUrl,
    connect: async ({ ownerEmail, redirectUri }, code) => {
      const { accessToken: short } = await exchangeMetaMarketingCode({ redirectUri, code });
      const { accessToken, tokenType, expiresAt } = await exchangeMetaLongLivedToken(short);
      await connectMetaAds({ ownerEmail, accessToken, tokenType, expiresAt });
    },
  },
  'tiktok-ads': {
    name: 'TikTok',
    codeMember: 'auth_code',
    isConfigured: () => Boolean(config.tiktokMarketing.appId && config.tiktokMarketing.appSecret),
    forgetOldStates: purgeExpiredTikTokAdsOAuthStates,
    createState: createTikTokAdsOAuthState,
    states: 'tiktok_ads_oauth_states',
    consumeState: consumeTikTokAdsOAuthState,
    buildAuthorizeUrl: buildTikTokAuthorizeUrl,
    connect: async ({ ownerEmail }, code) => {
      const { advertiserIds, scope, ...grant } = await exchangeTikTokAuthCode(code);
      const advertisers = await getTikTokAdvertiserInfo(grant, advertiserIds);
      const [first] = advertisers;
      await saveTikTokAdsConnection({
        ownerEmail,
        ...grant,
        scopes: scope,
        defaultAdvertiserId: trimmedText(first?.advertiser_id),
        defaultAdvertiserName: trimmedText(first?.name),
      });
      await upsertTikTokAdvertisers(ownerEmail, advertisers);
    },
  },
  revenuecat: {
    name: 'RevenueCat',
    codeMember: 'code',
    isConfigured: () =>
      Boolean(config.oauth.revenuecat.clientId && config.oauth.revenuecat.clientSecret),
    forgetOldStates: purgeExpiredRevenueCatOAuthStates,
    createState: createRevenueCatOAuthState,
    states: 'revenuecat_oauth_states',
    consumeState: consumeRevenueCatOAuthState,
    buildAuthorizeUrl: buildRevenueCatAuthorizeUrl,
    connect: async ({ ownerEmail, redirectUri }, code) => {
      const tokens = await exchangeRevenueCatCode(code, redirectUri);
      await saveRevenueCatOAuthConnection({ ownerEmail, tokens });
    },
  },
};

function networkOf(id: unknown): Network {
  const [, network] = Object.entries(NETWORKS).find(([one]) => one === id) ?? [];
  return network ?? missing('Sign-in');
}

export const adsSignIn: Handlers<typeof adsSignInRoutes> = {
  startSignIn: async (c, { network: id }) => {
    const network = networkOf(id);
    if (!network.isConfigured()) {
      const message = `${network.name} OAuth client is not configured on the server.`;
      return error(c, 'OAUTH_NOT_CONFIGURED', message, 503);
    }
    const refusal = refuseBelow(c, 'admin');
    if (refusal) return refusal;
    void optional('old OAuth states', undefined, network.forgetOldStates());
    const redirectUri = `${ownAddress(c)}/v1/connect/${id}/oauth/callback`;
    const { state } = await network.createState({ ownerEmail: ownerOf(c), redirectUri });
    return ok(c, { authorizeUrl: network.buildAuthorizeUrl({ state, redirectUri }) });
  },
};

/**
 * Nobody is signed in here: the state says for whom the browser comes back. A stranger may have started
 * this and sent the link on, so nothing is exchanged before the button of the first page is pressed.
 */
export const adsCallbackRoutes = new Hono<ServerEnv>().on(
  ['GET', 'POST'],
  '/:network/oauth/callback',
  async (c) => {
    const network = networkOf(c.req.param('network'));
    const {
      state = '',
      error: refused,
      error_description: errorDescription = null,
    } = c.req.query();
    const provider = network.name;
    const code = c.req.query(network.codeMember);
    if (refused || !code) {
      const kind = refused ? 'denied' : 'error';
      const errorCode = refused ?? 'invalid_request';
      return showCallbackPage(c, { kind, provider, errorCode, errorDescription }, 400);
    }
    const unknown = 'Unknown or expired state';
    try {
      if (c.req.method === 'GET') {
        const account = await ownerOfOAuthState(network.states, state);
        if (!account) throw new Error(unknown);
        return showCallbackPage(c, { kind: 'question', provider, account }, 200);
      }
      const flow = await network.consumeState(state);
      if (!flow) throw new Error(unknown);
      const { owner_email: ownerEmail, redirect_uri: redirectUri } = flow;
      await network.connect({ ownerEmail, redirectUri: redirectUri ?? '' }, code);
      return showCallbackPage(c, { kind: 'success', provider }, 200);
    } catch (failure) {
      log.warn(`${network.name} was not connected`, failure);
      const errorCode = errorMessage(failure);
      return showCallbackPage(c, { kind: 'error', provider, errorCode }, 400);
    }
  },
);
