/** The owner's connections to Meta and TikTok, which the service that the owner signs in to keeps. */

import { type QueryClient, useQuery } from '@tanstack/react-query';
import type {
  AdNetwork,
  MetaAdAccount,
  MetaAdsConnectionStatus,
  TikTokAdsConnectionStatus,
} from '#common/ad-connections.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { callOrvantaApi } from '#renderer/data/hosted-api/calls.ts';
import { wait } from '#renderer/ui/wait.ts';

export type AdsConnectStatus = {
  meta_ads: MetaAdsConnectionStatus;
  tiktok_ads: TikTokAdsConnectionStatus;
};

const PATHS: Readonly<Record<AdNetwork, string>> = {
  meta_ads: '/connect/meta-ads',
  tiktok_ads: '/connect/tiktok-ads',
};

export const connectApi = <Payload = unknown>(
  network: AdNetwork,
  method: string,
  path: string,
  body?: object,
): Promise<Payload> => callOrvantaApi(method, PATHS[network] + path, body, 'api');

const FRESH_MS = 60_000;

const adsConnectKeys = {
  status: (network: AdNetwork) => ['ads-connect', network],
  accounts: ['ads-connect', 'meta_ads', 'accounts'],
};

export function useAdsConnectStatus<Network extends AdNetwork>(network: Network, enabled = true) {
  return useQuery({
    queryKey: adsConnectKeys.status(network),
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
  const status = await connectApi<AdsConnectStatus[Network]>(network, 'GET', '/credentials/status');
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
    queryKey: adsConnectKeys.accounts,
    queryFn: async () => {
      const listed = await connectApi<{ data: MetaAdAccount[] }>(
        'meta_ads',
        'GET',
        '/ad-accounts?limit=200',
      ).catch(() => null);
      return listed?.data.length
        ? listed.data
        : connectApi<MetaAdAccount[]>('meta_ads', 'GET', '/ad-accounts/stored');
    },
    staleTime: FRESH_MS,
    retry: 1,
  });
}

// Connecting

/** A token of the owner's own, which is checked before it is kept. */
export const saveAdsToken = (
  network: AdNetwork,
  token: { accessToken: string; advertiserId?: string },
): Promise<unknown> => connectApi(network, 'POST', '/credentials', token);

const POLL_MS = 5000;
const MAX_POLLS = 60;

/** In the browser, where the owner may take some minutes, or never come back. */
export async function connectInBrowser(
  network: AdNetwork,
  name: string,
  isLeft: () => boolean,
): Promise<void> {
  type Start = { authorizeUrl?: string; connected?: boolean; alreadyConnected?: boolean };
  const start = await connectApi<Start>(network, 'GET', '/oauth/start');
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
  connectApi(network, 'DELETE', '/credentials');

export const setMetaAdAccountSelection = (
  adAccountIds: readonly string[],
  preferredDefaultId: string | undefined,
): Promise<unknown> =>
  connectApi('meta_ads', 'PUT', '/ad-accounts/selection', { adAccountIds, preferredDefaultId });

export const refreshTikTokAdsAdvertisers = (): Promise<unknown> =>
  connectApi('tiktok_ads', 'GET', '/advertisers');

/** After a change of the connection everything that stands on it is read again. */
export const reloadAds = (queryClient: QueryClient): Promise<unknown> =>
  Promise.all([
    queryClient.invalidateQueries({ queryKey: ['ads-connect'] }),
    queryClient.invalidateQueries({ queryKey: ['ads-intelligence'] }),
  ]);
