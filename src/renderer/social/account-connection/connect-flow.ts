/** Connecting an account in the system's browser, where the platforms ask for consent. */

import type { QueryClient } from '@tanstack/react-query';
import { socialAccountRoutes, socialSignInRoutes } from '#common/api/social.ts';
import type { SocialAccount } from '#common/social.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { wait } from '#renderer/ui/wait.ts';
import { accountNeedsReconnect, reloadAccounts } from '../api/accounts.ts';

/** People look for passwords meanwhile. */
const CONNECT_TIMEOUT_MS = 5 * 60_000;
const CONNECT_POLL_MS = 2500;

/** When each account of the platform that works was last connected. */
const healthySnapshot = (accounts: readonly SocialAccount[], platform: string) =>
  new Map(
    accounts
      .filter((account) => account.platform === platform && !accountNeedsReconnect(account))
      .map(({ id, updatedAt }) => [id, updatedAt]),
  );

/** False when the wait ran out or was stopped. */
export async function connectSocialInBrowser(
  platform: string,
  cache: QueryClient,
  { signal }: { signal?: AbortSignal } = {},
): Promise<boolean> {
  // Without this list, every account that was there would look like a new one.
  const before = healthySnapshot(await callApi(socialAccountRoutes.listAccounts, {}), platform);
  const { connected, authorizeUrl } = await callApi(socialSignInRoutes.startSignIn, { platform });
  let isConnected = connected === true;
  if (!isConnected) {
    if (!authorizeUrl) throw new Error('This platform did not return a connect URL.');
    await desktop().openExternal(authorizeUrl);
  }
  const end = Date.now() + CONNECT_TIMEOUT_MS;
  while (!isConnected && Date.now() < end && !signal?.aborted) {
    await wait(CONNECT_POLL_MS);
    // A list that can't be read now is there the next time.
    const now = healthySnapshot(
      await callApi(socialAccountRoutes.listAccounts, {}).catch(() => []),
      platform,
    );
    isConnected = [...now].some(([id, updatedAt]) => before.get(id) !== updatedAt);
  }
  await reloadAccounts(cache);
  return isConnected;
}
