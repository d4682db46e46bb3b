/**
 * What the syncs share: the saved accounts, and how much they ask at once. With it the lookups that the
 * connector passes straight through to the stores.
 */

import {
  type AscList,
  type AscSingle,
  getApp,
  listApps,
  listCustomerReviews,
} from '#integrations/app-store-connect/client/resources.ts';
import type { AscCredentials } from '#integrations/app-store-connect/client/token.ts';
import {
  type GooglePlayServiceAccount,
  parseServiceAccountJson,
} from '#integrations/google-play/access-token.ts';
import {
  type GooglePlayReviewsPage,
  listReviews,
  searchAccessibleApps,
} from '#integrations/google-play/client.ts';
import { getCredentials } from '#main/databases/connector-store.ts';

/** How many requests run at once, within what the stores allow. */
export const APP_CONCURRENCY = 3;
export const REPORT_CONCURRENCY = 5;
export const DATE_CONCURRENCY = 4;

export async function getAscCreds(): Promise<AscCredentials | null> {
  const { issuerId, keyId, privateKey } = (await getCredentials())?.appStoreConnect ?? {};
  return issuerId && keyId && privateKey ? { issuerId, keyId, privateKey } : null;
}

export async function requireAscCreds(): Promise<AscCredentials> {
  const credentials = await getAscCreds();
  if (credentials) return credentials;
  throw new Error(
    'No App Store Connect credentials found. Add your key in Settings → Connections.',
  );
}

export async function getAscVendorNumber(): Promise<string | null> {
  return (await getCredentials())?.appStoreConnect?.vendorNumber || null;
}

export async function requireVendorNumber(): Promise<string> {
  const vendorNumber = await getAscVendorNumber();
  if (vendorNumber) return vendorNumber;
  throw new Error(
    'No App Store Connect vendor number configured. Add it in Settings → Connections.',
  );
}

/** Throws the parser's sentence when the saved file is no service account. */
export async function getGooglePlayCreds(): Promise<GooglePlayServiceAccount | null> {
  const json = (await getCredentials())?.googlePlay?.serviceAccountJson;
  return json ? parseServiceAccountJson(json) : null;
}

export async function requireGooglePlayCreds(): Promise<GooglePlayServiceAccount> {
  const credentials = await getGooglePlayCreds();
  if (credentials) return credentials;
  throw new Error('No Google Play service account found. Add it in Settings → Connections.');
}

export async function localListApps(
  options: { limit?: number; cursor?: string; bundleId?: string } = {},
): Promise<AscList> {
  return listApps(await requireAscCreds(), options);
}

export async function localGetApp(appId: string): Promise<AscSingle> {
  return getApp(await requireAscCreds(), appId);
}

export async function localListCustomerReviews(
  appId: string,
  options: { limit?: number; cursor?: string } = {},
): Promise<AscList> {
  return listCustomerReviews(await requireAscCreds(), appId, options);
}

export async function localSearchApps(options: { pageSize?: number; pageToken?: string } = {}) {
  return searchAccessibleApps(await requireGooglePlayCreds(), options);
}

export async function localListReviews(
  packageName: string,
  options: { maxResults?: number; pageToken?: string; translationLanguage?: string } = {},
): Promise<GooglePlayReviewsPage> {
  return listReviews(await requireGooglePlayCreds(), packageName, options);
}
