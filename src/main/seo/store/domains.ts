/** Pages of the app stores, and the platforms among websites. */

import { addressOf, normalizeDomain } from '#common/domains.ts';

const PLAY_STORE_HOSTS = new Set(['play.google.com', 'market.android.com']);
const STORE_HOSTS = new Set([...PLAY_STORE_HOSTS, 'apps.apple.com', 'itunes.apple.com']);

export const isAppStoreUrl = (url: string): boolean => STORE_HOSTS.has(normalizeDomain(url) ?? '');

/** The App Store's id or the package name. */
export function extractStoreAppId(url: string): string | null {
  const address = addressOf(url.trim());
  if (!address) return null;
  if (PLAY_STORE_HOSTS.has(normalizeDomain(url) ?? '')) return address.searchParams.get('id');
  return /\/id(\d+)/.exec(address.pathname)?.[1] ?? null;
}

/** Platforms that rank for everything and compete with nobody, each with all its countries. */
const PLATFORMS = new Set(
  (
    'apple google youtube bing yahoo msn duckduckgo facebook instagram twitter x tiktok reddit quora ' +
    'pinterest linkedin tumblr snapchat discord telegram whatsapp medium substack wordpress blogspot ' +
    'wikipedia wikimedia wiktionary wikihow fandom britannica imdb amazon ebay etsy aliexpress walmart ' +
    'github gitlab stackoverflow stackexchange microsoft archive softonic uptodown apkpure apkmirror ' +
    'malavida cnet trustpilot capterra g2 producthunt alternativeto yelp tripadvisor'
  ).split(' '),
);

/** The endings of countries have up to two parts: "amazon.co.uk". */
export function isNoiseCompetitorDomain(domain: string): boolean {
  const labels = domain.toLowerCase().split('.');
  const isCountryPart = labels.length > 2 && /^(com?|org|net)$/.test(labels.at(-2) ?? '');
  return PLATFORMS.has(labels.at(isCountryPart ? -3 : -2) ?? '');
}
