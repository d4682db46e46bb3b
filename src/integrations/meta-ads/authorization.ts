/** How an owner connects Meta in the browser, which needs the service's own app at Meta. */

import { type LooseRecord, parseNumber, trimmedText } from '#common/loose-values.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';
import { graphFetch, MetaMarketingError } from './transport.ts';

type MetaTokenGrant = {
  accessToken: string;
  tokenType: string;
  /** In seconds; null for a token without an end. */
  expiresIn: number | null;
  expiresAt: string | null;
};

export function buildMetaMarketingAuthorizeUrl(asked: {
  redirectUri: string;
  state: string;
  scopes?: string;
}): string {
  const address = new URL(
    `${serviceAddress('meta-web')}/${config.metaAdLibrary.graphApiVersion}/dialog/oauth`,
  );
  const { appId, scopes } = config.metaMarketing;
  address.search = new URLSearchParams({
    client_id: appId,
    redirect_uri: asked.redirectUri,
    state: asked.state,
    response_type: 'code',
    scope: asked.scopes ?? scopes,
  }).toString();
  return address.href;
}

export const exchangeMetaMarketingCode = (asked: { redirectUri: string; code: string }) =>
  grantFor({ redirect_uri: asked.redirectUri, code: asked.code }, 'Meta OAuth');

/** For one that lasts two months instead of an hour. */
export const exchangeMetaLongLivedToken = (shortLivedToken: string) =>
  grantFor(
    { grant_type: 'fb_exchange_token', fb_exchange_token: shortLivedToken },
    'Meta long-lived token',
  );

async function grantFor(query: LooseRecord, what: string): Promise<MetaTokenGrant> {
  const { appId, appSecret } = config.metaMarketing;
  const client = { client_id: appId, client_secret: appSecret };
  const answer = await graphFetch(null, '/oauth/access_token', { query: { ...client, ...query } });
  const accessToken = trimmedText(answer.access_token);
  if (!accessToken) {
    const message = `${what} response missing access_token.`;
    throw new MetaMarketingError(502, 'META_TOKEN_MISSING', message);
  }
  const expiresIn = parseNumber(answer.expires_in);
  return {
    accessToken,
    tokenType: trimmedText(answer.token_type) ?? 'bearer',
    expiresIn,
    expiresAt: expiresIn === null ? null : new Date(Date.now() + expiresIn * 1000).toISOString(),
  };
}
