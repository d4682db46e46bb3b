/** The one reading of store platforms, store ids and storefront countries. */

export type StorePlatform = 'apple' | 'google';

const GOOGLE_NAMES = new Set(['google', 'android', 'google_play', 'play']);
const PACKAGE_NAME = /^[A-Za-z][A-Za-z0-9_]*(\.[A-Za-z][A-Za-z0-9_]*)+$/;
const DIGITS = /^\d+$/;

/** Whatever isn't written as Google's is Apple's, a missing value too. */
export function parseStorePlatform(value: unknown): StorePlatform {
  const name = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return GOOGLE_NAMES.has(name) ? 'google' : 'apple';
}

/** The form in which apps are stored. */
export function toPersistPlatform(platform: StorePlatform): 'ios' | 'android' {
  return platform === 'google' ? 'android' : 'ios';
}

/** The name of its store. */
export const platformLabel = (platform: StorePlatform): 'App Store' | 'Google Play' =>
  platform === 'google' ? 'Google Play' : 'App Store';

/** The owner's account there, by which its figures and reviews come. */
export const accountOfStore = (platform: StorePlatform): 'app_store_connect' | 'google_play' =>
  platform === 'google' ? 'google_play' : 'app_store_connect';

export function isValidStoreAppId(text: string, platform: StorePlatform): boolean {
  return (platform === 'google' ? PACKAGE_NAME : DIGITS).test(text);
}

export function isGooglePackageAppId(appId: string): boolean {
  return !DIGITS.test(appId.trim());
}

export function normalizeStoreCountry(
  country: string | null | undefined,
  platform: StorePlatform,
): string {
  const code = country?.trim() || 'us';
  return platform === 'google' ? code.toUpperCase() : code.toLowerCase();
}

export type StoreDevice = 'iphone' | 'android';

export function storeDevice(platform: StorePlatform): StoreDevice {
  return platform === 'google' ? 'android' : 'iphone';
}
