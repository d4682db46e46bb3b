/** What the public ad libraries tell of any app, and how its ads are put into words. */

import { useQuery } from '@tanstack/react-query';
import type {
  AppleAdAsset,
  AppleRepositoryAd,
  MetaAdStatus,
  MetaLibraryAd,
} from '#common/ad-libraries.ts';
import { adLibraryRoutes } from '#common/api/store-apps.ts';
import { MINUTE_MS } from '#common/times.ts';
import { fetchPublicWebApi } from '#renderer/data/api/call.ts';

/** The libraries change once a day and are slow to ask. */
const LIBRARY_QUERY = {
  staleTime: 30 * MINUTE_MS,
  gcTime: 60 * MINUTE_MS,
  refetchOnMount: false,
  refetchOnReconnect: false,
  retry: false,
} as const;

const KEY = 'app-ads-intelligence';

export const isAppStoreId = (appId: string): boolean => /^\d+$/.test(appId);

export const useAppleAds = (appId: string) =>
  useQuery({
    ...LIBRARY_QUERY,
    queryKey: [KEY, 'apple', appId],
    queryFn: () => fetchPublicWebApi(adLibraryRoutes.getAppleAds, { appId }),
    enabled: isAppStoreId(appId),
  });

export const useAppleAdVariations = (adId: string) =>
  useQuery({
    ...LIBRARY_QUERY,
    queryKey: [KEY, 'apple-variations', adId],
    queryFn: () => fetchPublicWebApi(adLibraryRoutes.getAppleAd, { adId }),
  });

const PLACEMENT_LABELS: Readonly<Record<string, string>> = {
  APPSTORE_SEARCH_RESULTS: 'Search results',
  APPSTORE_SEARCH_RESULT: 'Search results',
  APPSTORE_TODAY_TAB: 'Today tab',
  APPSTORE_SEARCH_TAB: 'Search tab',
  APPSTORE_PRODUCT_PAGE: 'Product pages',
};

export const placementLabel = (placement: string): string =>
  PLACEMENT_LABELS[placement] ?? placement;

const isAddress = (url: string | null | undefined): url is string => !!url && url !== 'null';

export const assetUrls = (assets: readonly AppleAdAsset[]): string[] =>
  assets.map(({ pictureUrl }) => pictureUrl).filter(isAddress);

export const videoUrl = (assets: readonly AppleAdAsset[]): string | undefined =>
  assets.map((asset) => asset.videoUrl).find(isAddress);

/** Whom the advertiser wants to reach. */
export function refinementLabel({ audienceRefinement: target }: AppleRepositoryAd): string {
  const customers = target?.customerTypeTarget;
  const parts = [
    target?.ageTarget && 'Age',
    target?.genderTarget && 'Gender',
    target?.locationTarget && 'Location',
    customers && customers !== 'ALL_USERS' && 'Customer type',
  ];
  return parts.filter(Boolean).join(', ') || 'None';
}

export const useMetaAds = (appId: string, country: string, status: MetaAdStatus) =>
  useQuery({
    ...LIBRARY_QUERY,
    queryKey: [KEY, 'meta', appId, country, status],
    queryFn: () => fetchPublicWebApi(adLibraryRoutes.getMetaAds, { appId, country, status }),
    // Another status comes without the app's list going blank; another app must not show this one's.
    placeholderData: (shown, query) => (query?.queryKey[2] === appId ? shown : undefined),
    enabled: appId !== '',
  });

const PUBLISHER_LABELS: Readonly<Record<string, string>> = {
  FACEBOOK: 'Facebook',
  INSTAGRAM: 'Instagram',
  MESSENGER: 'Messenger',
  AUDIENCE_NETWORK: 'Audience Network',
  THREADS: 'Threads',
  WHATSAPP: 'WhatsApp',
};

export const publisherLabel = (platform: string): string => PUBLISHER_LABELS[platform] ?? platform;

/** What the footer of a post calls its link. */
export function linkDomain({ creative }: MetaLibraryAd): string | null {
  const { captions, linkUrl } = creative;
  const host = linkUrl && URL.canParse(linkUrl) ? new URL(linkUrl).hostname : null;
  return captions[0] ?? host;
}
