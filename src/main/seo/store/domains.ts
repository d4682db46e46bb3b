/** Websites and store pages, by their addresses. */

const PLAY_STORE_HOSTS = new Set(['play.google.com', 'market.android.com']);
const STORE_HOSTS = new Set([...PLAY_STORE_HOSTS, 'apps.apple.com', 'itunes.apple.com']);

/** Most people leave "https://" out. What stands before a port is a host. */
export const addressOf = (text: string): URL | null =>
  URL.parse(/^[a-z][a-z\d+.-]*:(?!\d)/i.test(text) ? text : `https://${text}`);

/** In lower case, without a leading "www."; null for what names no host. */
export function normalizeDomain(text: string | null | undefined): string | null {
  const typed = text?.trim();
  if (!typed) return null;
  const host = addressOf(typed)
    ?.hostname.toLowerCase()
    .replace(/\.$/, '')
    .replace(/^www\./, '');
  return host || null;
}

export const isAppStoreUrl = (url: string): boolean => STORE_HOSTS.has(normalizeDomain(url) ?? '');

/** The App Store's id or the package name. */
export function extractStoreAppId(url: string): string | null {
  const address = addressOf(url.trim());
  if (!address) return null;
  if (PLAY_STORE_HOSTS.has(normalizeDomain(url) ?? '')) return address.searchParams.get('id');
  return /\/id(\d+)/.exec(address.pathname)?.[1] ?? null;
}

/** A project's subdomains are its own too. */
export const domainMatches = (domain: string, own: string): boolean =>
  domain === own || domain.endsWith(`.${own}`);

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
