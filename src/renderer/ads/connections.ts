/** The owner's connections to Meta and TikTok, which the service that the owner signs in to keeps. */

import { type QueryClient, useQuery } from '@tanstack/react-query';
import type {
  AdNetwork,
  MetaAdsConnectionStatus,
  TikTokAdsConnectionStatus,
} from '#common/ad-connections.ts';
import { adsSignInRoutes, metaAdsRoutes, tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import type { Route } from '#common/api/route.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey, reload } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { wait } from '#renderer/ui/wait.ts';

export type AdsConnectStatus = {
  meta_ads: MetaAdsConnectionStatus;
  tiktok_ads: TikTokAdsConnectionStatus;
};

/** What both have. */
type ConnectionRoutes<Status> = {
  getStatus: Route<object, Status>;
  saveToken: Route<{ accessToken: string; advertiserId?: string }, unknown>;
  disconnect: Route<object, null>;
};

const ROUTES: { [Network in AdNetwork]: ConnectionRoutes<AdsConnectStatus[Network]> } = {
  meta_ads: metaAdsRoutes,
  tiktok_ads: tiktokAdsRoutes,
};

const FRESH_MS = 60_000;

export function useAdsConnectStatus<Network extends AdNetwork>(network: Network, enabled = true) {
  return useQuery({
    queryKey: apiKey(ROUTES[network].getStatus),
    queryFn: () => readStatus(network),
    staleTime: FRESH_MS,
    retry: 1,
    enabled,
  });
}

/** Syncs run only where this machine knows of the connection, so every reading notes it here. */
async function readStatus<Network extends AdNetwork>(
  network: Network,
): Promise<AdsConnectStatus[Network]> {
  const status = await callApi(ROUTES[network].getStatus, {});
  await noteConnection(network, status);
  return status;
}

async function noteConnection(
  provider: AdNetwork,
  status: MetaAdsConnectionStatus | TikTokAdsConnectionStatus,
): Promise<void> {
  if (!status.connected) return desktop().clearOAuthConnection(provider);
  const [name, id] =
    'defaultAdvertiserId' in status
      ? [status.defaultAdvertiserName, status.defaultAdvertiserId]
      : [status.defaultAdAccountName, status.defaultAdAccountId];
  const accountLabel = name ?? id;
  await desktop().markOAuthConnected({ provider, ...(accountLabel && { accountLabel }) });
}

/** As Meta lists them now, else as they were last seen. */
export function useMetaAdAccounts() {
  return useQuery({
    queryKey: apiKey(metaAdsRoutes.listAdAccounts),
    queryFn: async () => {
      const listed = await callApi(metaAdsRoutes.listAdAccounts, {}).catch(() => null);
      return listed?.data.length ? listed.data : callApi(metaAdsRoutes.listStoredAdAccounts, {});
    },
    staleTime: FRESH_MS,
    retry: 1,
  });
}

/** Those that the owner's sign-in reaches. */
export const useTikTokAdvertisers = () =>
  useQuery({
    queryKey: apiKey(tiktokAdsRoutes.listAdvertisers),
    queryFn: () => callApi(tiktokAdsRoutes.listAdvertisers, {}),
    staleTime: FRESH_MS,
    retry: 1,
  });

// Connecting

/** A token of the owner's own, which is checked before it is kept. */
export const saveAdsToken = (
  network: AdNetwork,
  token: { accessToken: string; advertiserId?: string },
): Promise<unknown> => callApi(ROUTES[network].saveToken, token);

const POLL_MS = 5000;
const MAX_POLLS = 60;

/** In the browser, where the owner may take some minutes, or never come back. */
export async function connectInBrowser(
  network: AdNetwork,
  name: string,
  isLeft: () => boolean,
): Promise<void> {
  const start = await callApi(adsSignInRoutes.startSignIn, {
    network: network === 'meta_ads' ? 'meta-ads' : 'tiktok-ads',
  });
  if (start.connected || start.alreadyConnected) return;
  const address = start.authorizeUrl?.trim();
  if (!address) throw new Error(`${name} did not return a connect URL.`);
  await desktop().openExternal(address);
  for (let poll = 0; poll < MAX_POLLS; poll += 1) {
    await wait(POLL_MS);
    if (isLeft() || (await readStatus(network)).connected) return;
  }
}

export const disconnectAds = (network: AdNetwork): Promise<unknown> =>
  callApi(ROUTES[network].disconnect, {});

/** Answered by the network itself, over several requests. */
export const LIVE_ADS_KEY = ['live-ads'];

/** After a change of the connection everything that stands on it is read again. */
export const reloadAds = (queryClient: QueryClient): Promise<void> =>
  reload(queryClient, metaAdsRoutes, tiktokAdsRoutes, LIVE_ADS_KEY);
