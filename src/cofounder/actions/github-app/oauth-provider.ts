/**
 * Connecting GitHub by signing in there. GitHub's answer names an installation, but anybody can write
 * one into an address: what counts is what GitHub lists for the user who signed in.
 */

import { trimmedText } from '#common/loose-values.ts';
import { listUserInstallations, readGithubUser } from '#integrations/github.ts';
import { askedOnce, requestJson } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';
import { optional } from '#server/optional.ts';
import type { GithubInstallation } from './installations.ts';

/** The browser has to go to `installUrl` next, and comes back with the same state. */
export class GithubInstallRequiredError extends Error {
  override readonly name = 'GithubInstallRequiredError';
  readonly installUrl: string;

  constructor(installUrl: string) {
    super('GitHub App is not installed on any account this user can access');
    this.installUrl = installUrl;
  }
}

type Callback = {
  code: string;
  redirectUri: string;
  state: string;
  /** What GitHub adds to the address. */
  extraParams: Readonly<Record<string, string | undefined>>;
};

type GithubConnection = {
  accessToken: string;
  tokenType: 'github_app_installation';
  externalId: string;
  accountLabel: string;
  githubInstallations: GithubInstallation[];
  extraCredentials: { installationId: string; accessToken: string };
  extraConfig: {
    setupAction: string;
    installationAccountType: string;
    authorizedByLogin?: string;
  };
};

function pageOf(path: string, query: Record<string, string>): string {
  const page = new URL(serviceAddress('github-web') + path);
  for (const [name, value] of Object.entries(query)) page.searchParams.set(name, value);
  return page.href;
}

const buildAuthorizeUrl = ({ state }: { state: string }): string =>
  pageOf('/login/oauth/authorize', { client_id: config.oauth.github.clientId, state });

const buildInstallUrl = (state: string): string =>
  pageOf(`/apps/${encodeURIComponent(config.oauth.github.appSlug)}/installations/new`, { state });

async function exchangeCode({
  code,
  redirectUri,
  state,
  extraParams,
}: Callback): Promise<GithubConnection> {
  const { installation_id: named, setup_action: setupAction = 'link' } = extraParams;
  if (!code) {
    if (!named) throw new Error('GitHub App callback missing installation_id');
    // Installing it needs no sign-in, but nobody knows who it was.
    throw new GithubInstallRequiredError(buildAuthorizeUrl({ state }));
  }
  const accessToken = await exchangeUserCode(code, redirectUri);
  const installations = await listUserInstallations(accessToken);
  const [first] = installations;
  const primary = installations.find(({ installationId }) => installationId === named) ?? first;
  if (!primary) throw new GithubInstallRequiredError(buildInstallUrl(state));
  const user = await optional('who signed in at GitHub', null, readGithubUser(accessToken));
  const { installationId, login, type } = primary;
  return {
    accessToken,
    tokenType: 'github_app_installation',
    externalId: installationId,
    accountLabel: login,
    githubInstallations: installations.map((one) => ({
      installationId: one.installationId,
      accountLogin: one.login,
    })),
    extraCredentials: { installationId, accessToken },
    extraConfig: {
      setupAction,
      installationAccountType: type,
      ...(user && { authorizedByLogin: user.login }),
    },
  };
}

async function exchangeUserCode(code: string, redirectUri: string): Promise<string> {
  const { clientId, clientSecret } = config.oauth.github;
  const answer = await requestJson('github-web', '/login/oauth/access_token', {
    ...askedOnce,
    method: 'POST',
    body: { client_id: clientId, client_secret: clientSecret, code, redirect_uri: redirectUri },
  });
  const token = trimmedText(answer.access_token);
  if (!token) throw new Error('GitHub did not return a user token');
  return token;
}

export const githubProvider = {
  id: 'github',
  /** Whoever installs the App comes back without one. */
  codeOptional: true,
  buildAuthorizeUrl,
  buildInstallUrl,
  exchangeCode,
} as const;
