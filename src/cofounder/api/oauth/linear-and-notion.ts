/** Signing in at Linear and at Notion. */

import { asArray, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { askedOnce, type RequestOptions, requestJson } from '#node/request.ts';
import { serviceAddress, serviceName } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';
import { optional } from '#server/optional.ts';
import type { OAuthProvider } from './providers.ts';

const VIEWER_QUERY = `query {
  viewer { id name }
  organization { id name urlKey }
  teams(first: 1) { nodes { id key name } }
}`;

export const linearProvider: OAuthProvider = {
  id: 'linear',

  buildAuthorizeUrl({ state, redirectUri }) {
    const { clientId, scopes } = config.oauth.linear;
    const query = new URLSearchParams({
      client_id: clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: scopes,
      state,
      // Else whoever has signed in before can't choose another workspace.
      prompt: 'consent',
    });
    return `${serviceAddress('linear-web')}/oauth/authorize?${query}`;
  },

  async exchangeCode({ code, redirectUri }) {
    const { clientId, clientSecret } = config.oauth.linear;
    const { accessToken, answer } = await exchange('linear', ['error'], {
      body: new URLSearchParams({
        client_id: clientId,
        client_secret: clientSecret,
        redirect_uri: redirectUri,
        code,
        grant_type: 'authorization_code',
      }),
    });
    const workspace = await optional('the workspace in Linear', null, fetchViewer(accessToken));
    const refreshToken = trimmedText(answer.refresh_token);
    const scope = trimmedText(answer.scope);
    return {
      accessToken,
      ...(refreshToken && { refreshToken }),
      ...(scope && { scope }),
      tokenType: trimmedText(answer.token_type) ?? 'bearer',
      ...(typeof answer.expires_in === 'number' && { expiresIn: answer.expires_in }),
      ...(workspace && { externalId: workspace.id }),
      accountLabel: workspace?.name ?? 'Linear workspace',
      extraConfig: workspace?.teamId ? { teamId: workspace.teamId } : {},
    };
  },
};

/** What is wrong stands in the members of the answer named by `reasons`, whatever its status. */
async function exchange(
  service: 'linear' | 'notion',
  reasons: readonly string[],
  request: Pick<RequestOptions, 'headers' | 'body'>,
): Promise<{ accessToken: string; answer: LooseRecord }> {
  const refusalOf = (status: number | null, answer: LooseRecord | null, otherwise: string) => {
    const reason = reasons.map((name) => trimmedText(answer?.[name])).find(Boolean) ?? otherwise;
    return new ServiceError(serviceName(service), status, reason, reason, { kind: 'rejected' });
  };
  const answer = await requestJson(service, '/oauth/token', {
    ...askedOnce,
    method: 'POST',
    ...request,
    toError: ({ status, body, message }) => refusalOf(status, body, message),
  });
  const accessToken = trimmedText(answer.access_token);
  if (accessToken) return { accessToken, answer };
  const nothing = `${serviceName(service)} token exchange returned no access_token`;
  throw refusalOf(200, answer, nothing);
}

async function fetchViewer(accessToken: string) {
  const { data } = await requestJson('linear', '/graphql', {
    method: 'POST',
    isRead: true,
    headers: { Authorization: `Bearer ${accessToken}` },
    body: { query: VIEWER_QUERY },
  });
  const { organization, teams } = fieldsOf(data);
  const { id, name } = fieldsOf(organization);
  if (typeof id !== 'string') return null;
  const [team] = asArray(fieldsOf(teams).nodes);
  return { id, name: trimmedText(name), teamId: trimmedText(fieldsOf(team).id) };
}

export const notionProvider: OAuthProvider = {
  id: 'notion',

  buildAuthorizeUrl({ state, redirectUri }) {
    const query = new URLSearchParams({
      client_id: config.oauth.notion.clientId,
      response_type: 'code',
      owner: 'user',
      redirect_uri: redirectUri,
      state,
    });
    return `${serviceAddress('notion')}/oauth/authorize?${query}`;
  },

  async exchangeCode({ code, redirectUri }) {
    const { clientId, clientSecret } = config.oauth.notion;
    const client = Buffer.from(`${clientId}:${clientSecret}`).toString('base64');
    const { accessToken, answer } = await exchange('notion', ['error_description', 'error'], {
      headers: { Authorization: `Basic ${client}`, 'Notion-Version': '2022-06-28' },
      body: { grant_type: 'authorization_code', code, redirect_uri: redirectUri },
    });
    const externalId = trimmedText(answer.workspace_id);
    const workspaceIcon = trimmedText(answer.workspace_icon);
    return {
      accessToken,
      tokenType: trimmedText(answer.token_type) ?? 'bearer',
      ...(externalId && { externalId }),
      accountLabel: trimmedText(answer.workspace_name) ?? 'Notion workspace',
      extraCredentials: { botId: trimmedText(answer.bot_id) ?? '' },
      extraConfig: workspaceIcon ? { workspaceIcon } : {},
    };
  },
};
