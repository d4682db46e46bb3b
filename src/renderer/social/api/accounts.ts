/** The owner's accounts on social platforms, and the boards of those on Pinterest. */

import type { QueryClient } from '@tanstack/react-query';
import { socialAccountRoutes as routes, socialSignInRoutes } from '#common/api/social.ts';
import type { SocialAccount } from '#common/social.ts';
import { MINUTE_MS } from '#common/times.ts';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useSocialAccounts = (enabled = true) =>
  useApiQuery(routes.listAccounts, enabled ? {} : null, { staleTime: MINUTE_MS / 2 });

/** The platform no longer accepts its connection. */
export const accountNeedsReconnect = ({ isActive, lastError }: SocialAccount): boolean =>
  !isActive || Boolean(lastError);

export const accountName = ({ displayName, platformUserId }: SocialAccount): string =>
  displayName || platformUserId;

/** Boards that can't be read until Pinterest is connected anew. */
export const isPinterestReconnectError = (error: unknown): boolean =>
  error instanceof Error && /reconnect|expired|authoriz|authentic|401/i.test(error.message);

export const usePinterestBoards = (accountId: string | null | undefined, enabled = true) =>
  useApiQuery(socialSignInRoutes.listBoards, enabled && accountId ? { id: accountId } : null, {
    staleTime: MINUTE_MS,
    retries: 1,
    select: ({ boards }) => boards,
    // The owner comes back from the browser, where the connection was renewed.
    refetchOnWindowFocus: true,
  });

/** Accounts were connected, renewed or disconnected. */
export const reloadAccounts = (queryClient: QueryClient) =>
  reload(queryClient, routes.listAccounts, socialSignInRoutes.listBoards);
