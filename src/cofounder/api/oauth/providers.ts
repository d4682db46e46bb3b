/** The services where an owner can sign in to connect them. */

import type { OAuthProviderId } from '#common/api/oauth.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import type { GithubInstallation } from '../../actions/github-app/installations.ts';

export type OAuthTokenResult = {
  accessToken: string;
  refreshToken?: string;
  scope?: string;
  tokenType?: string;
  /** In seconds. */
  expiresIn?: number;
  /** Of the workspace, organization or installation. */
  externalId?: string;
  accountLabel?: string;
  extraCredentials?: LooseRecord;
  extraConfig?: LooseRecord;
  /** Every account that GitHub lists for the user who signed in. */
  githubInstallations?: GithubInstallation[];
};

export type OAuthProvider = {
  id: OAuthProviderId;
  usesPKCE?: boolean;
  /** The browser may come back without a code. */
  codeOptional?: boolean;
  buildAuthorizeUrl: (asked: {
    state: string;
    redirectUri: string;
    codeChallenge?: string;
  }) => string;
  /** Where the owner picks a further account; who has agreed before isn't asked by the other page. */
  buildInstallUrl?: (state: string) => string;
  /** What it raises is shown to the owner. */
  exchangeCode: (callback: {
    code: string;
    redirectUri: string;
    codeVerifier?: string;
    state: string;
    /** What else the service added to the address. */
    extraParams: Readonly<Record<string, string | undefined>>;
  }) => Promise<OAuthTokenResult>;
};

/** Each loads when it is first used. */
export const PROVIDERS: Readonly<Record<OAuthProviderId, () => Promise<OAuthProvider>>> = {
  slack: async () => (await import('../../messaging/decision-links-and-slack.ts')).slackProvider,
  linear: async () => (await import('./linear-and-notion.ts')).linearProvider,
  github: async () => (await import('../../actions/github-app/oauth-provider.ts')).githubProvider,
  notion: async () => (await import('./linear-and-notion.ts')).notionProvider,
};
