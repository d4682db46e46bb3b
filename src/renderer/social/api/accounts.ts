/** The owner's accounts on social platforms, and the boards of those on Pinterest. */

import { type QueryClient, useQuery } from '@tanstack/react-query';
import type { PinterestBoard, SocialAccount, SocialPlatformAvailability } from '#bridge/social.ts';
import type { OwnKeyPlatform, SocialCredentials } from '#common/social-credentials.ts';
import { callSocialConnect } from './calls.ts';

const ACCOUNTS = 'social-accounts';
const BOARDS = 'pinterest-boards';

export const fetchSocialAccounts = () => callSocialConnect<SocialAccount[]>('GET', '/accounts');

export const useSocialAccounts = (enabled = true) =>
  useQuery({
    queryKey: [ACCOUNTS],
    queryFn: fetchSocialAccounts,
    staleTime: 30_000,
    enabled,
  });

export const useSocialPlatforms = () =>
  useQuery({
    queryKey: ['social-platforms'],
    queryFn: () =>
      callSocialConnect<{ platforms: SocialPlatformAvailability[] }>('GET', '/platforms'),
  });

/** The platform no longer accepts its connection. */
export const accountNeedsReconnect = ({ isActive, lastError }: SocialAccount): boolean =>
  !isActive || Boolean(lastError);

export const accountName = ({ displayName, platformUserId }: SocialAccount): string =>
  displayName || platformUserId;

/** Boards that can't be read until Pinterest is connected anew. */
export const isPinterestReconnectError = (error: unknown): boolean =>
  error instanceof Error && /reconnect|expired|authoriz|authentic|401/i.test(error.message);

const boardsPath = (accountId: string) =>
  `/accounts/${encodeURIComponent(accountId)}/pinterest/boards`;

export const usePinterestBoards = (accountId: string | null | undefined, enabled = true) =>
  useQuery({
    queryKey: [BOARDS, accountId],
    queryFn: async () => {
      const path = boardsPath(accountId ?? '');
      const answer = await callSocialConnect<{ boards?: PinterestBoard[] }>('GET', path);
      return answer.boards ?? [];
    },
    enabled: enabled && Boolean(accountId),
    staleTime: 60_000,
    retry: (failures, error) => failures < 1 && !isPinterestReconnectError(error),
    // The owner comes back from the browser, where the connection was renewed.
    refetchOnWindowFocus: true,
  });

export const createPinterestBoard = (
  accountId: string,
  board: { name: string; description: string },
) => callSocialConnect<PinterestBoard>('POST', boardsPath(accountId), board);

/** Of every account unless one is named. */
export async function invalidateSocialConnectCaches(
  cache: QueryClient,
  accountId?: string,
): Promise<void> {
  await cache.invalidateQueries({ queryKey: [ACCOUNTS] });
  cache.removeQueries({ queryKey: accountId ? [BOARDS, accountId] : [BOARDS] });
}

export const startSocialOAuth = (platform: string) =>
  callSocialConnect<{ connected?: boolean; authorizeUrl?: string }>(
    'POST',
    `/${encodeURIComponent(platform)}/start`,
  );

export const connectWithKeys = <Platform extends OwnKeyPlatform>(
  platform: Platform,
  credentials: SocialCredentials[Platform],
) => callSocialConnect<SocialAccount>('POST', '/accounts', { platform, credentials });

export const disconnectSocialAccount = (accountId: string) =>
  callSocialConnect('DELETE', `/accounts/${encodeURIComponent(accountId)}`);
