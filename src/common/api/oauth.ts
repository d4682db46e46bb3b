/** Connecting a service by signing in there. */

import { coreRoute } from './route.ts';

export const OAUTH_PROVIDERS = ['slack', 'linear', 'github', 'notion'] as const;

export type OAuthProviderId = (typeof OAUTH_PROVIDERS)[number];

export const isOAuthProvider = (id: unknown): id is OAuthProviderId =>
  OAUTH_PROVIDERS.some((provider) => provider === id);

export const oauthRoutes = {
  /**
   * The browser goes to `authorizeUrl`; `return_to` is where its last page leads. `another` adds an
   * account to those that are connected, where the service knows several.
   */
  startOAuth: coreRoute<
    { provider: string; return_to?: string; another?: boolean },
    { authorizeUrl: string; state: string; expiresAt: string }
  >()('GET', '/cofounder/oauth/:provider/start'),
};

export const oauthCallbackRoutes = {
  /**
   * The service sends the browser here, with whatever parameters it has. The page asks whether that
   * account is to be connected: a stranger may have started this, and sent the link on.
   */
  oauthCallback: coreRoute<{ provider: string; code?: string; state?: string }, never>()(
    'GET',
    '/cofounder/oauth/:provider/callback',
  ),
  /** The button of that page. */
  confirmOAuth: coreRoute<{ provider: string; code?: string; state?: string }, never>()(
    'POST',
    '/cofounder/oauth/:provider/callback',
  ),
};
