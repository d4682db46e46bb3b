/**
 * Links that decide without a sign-in, as mails and Slack carry them, and how a Slack workspace is
 * connected.
 */

import { createHmac } from 'node:crypto';
import { fieldsOf } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { askedOnce, requestJson } from '#node/request.ts';
import { isSameText } from '#node/same-text.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';

export type SignedDecisionLink = { approveUrl: string; rejectUrl: string };

const SIGNATURE_LENGTH = 32;

type Signed = { actionId: string; ownerEmail: string };

/** Null without a secret: then anyone could sign. */
export function signSlackAction({ actionId, ownerEmail }: Signed): string | null {
  const { actionSigningSecret } = config.cofounder;
  if (!actionSigningSecret) return null;
  return createHmac('sha256', actionSigningSecret)
    .update(`${actionId}:${ownerEmail}`)
    .digest('hex')
    .slice(0, SIGNATURE_LENGTH);
}

/** A suggestion's id is `patch:` and that of its patch, so that no action's link decides it. */
export function verifySlackActionSignature(link: Signed & { signature: string }): boolean {
  const expected = signSlackAction(link);
  return expected !== null && isSameText(link.signature, expected);
}

/** Null where links can't be signed or lead nowhere: the owner then decides in the application. */
export function signedActionDecisionUrls({
  actionId,
  ownerEmail,
  channel,
}: Signed & { channel?: 'email' }): SignedDecisionLink | null {
  return linksOf(`actions/${actionId}`, 'approve', {
    sig: signSlackAction({ actionId, ownerEmail }),
    owner: ownerEmail,
    // Mail programs open links by themselves, so these ask once more.
    ...(channel && { ch: channel }),
  });
}

export function signedPatchDecisionUrls({
  patchId,
  ownerEmail,
}: {
  patchId: string;
  ownerEmail: string;
}): SignedDecisionLink | null {
  const sig = signSlackAction({ actionId: `patch:${patchId}`, ownerEmail });
  return linksOf(`suggestions/${patchId}`, 'apply', { sig, owner: ownerEmail, ch: 'email' });
}

function linksOf(
  subject: string,
  accept: 'approve' | 'apply',
  { sig, ...others }: { sig: string | null; owner: string; ch?: string },
): SignedDecisionLink | null {
  const { baseUrl } = config.cofounder;
  if (!sig || !baseUrl) return null;
  const query = new URLSearchParams({ sig, ...others });
  const link = (verb: string) => `${baseUrl}/v1/cofounder/${subject}/${verb}?${query}`;
  return { approveUrl: link(accept), rejectUrl: link('reject') };
}

/** Slack's part of the sign-in at other services. */
export const slackProvider = {
  id: 'slack',

  buildAuthorizeUrl({ state, redirectUri }: { state: string; redirectUri: string }): string {
    const { clientId, botScopes, userScopes } = config.oauth.slack;
    const query = new URLSearchParams({
      client_id: clientId,
      scope: botScopes,
      redirect_uri: redirectUri,
      state,
      ...(userScopes && { user_scope: userScopes }),
    });
    return `${serviceAddress('slack-web')}/oauth/v2/authorize?${query}`;
  },

  async exchangeCode({ code, redirectUri }: { code: string; redirectUri: string }) {
    const { clientId, clientSecret } = config.oauth.slack;
    const reply = await requestJson('slack', '/oauth.v2.access', {
      ...askedOnce,
      method: 'POST',
      body: new URLSearchParams({
        client_id: clientId,
        client_secret: clientSecret,
        code,
        redirect_uri: redirectUri,
      }),
    });
    const { ok, access_token, error, scope, token_type, bot_user_id } = reply;
    if (ok !== true || typeof access_token !== 'string') {
      const reason = typeof error === 'string' ? error : 'Slack token exchange returned ok:false';
      throw new ServiceError('Slack', 200, reason, reason, { kind: 'rejected' });
    }
    const text = (value: unknown) => (typeof value === 'string' ? value : '');
    const team = fieldsOf(reply.team);
    return {
      accessToken: access_token,
      scope: text(scope),
      tokenType: text(token_type) || 'bearer',
      externalId: text(team.id),
      accountLabel: text(team.name) || 'Slack workspace',
      extraCredentials: { botUserId: text(bot_user_id), teamId: text(team.id) },
    };
  },
} as const;
