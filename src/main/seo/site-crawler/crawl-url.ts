/** Addresses of pages in one form, so that each page is visited once. */

const TRACKING = /^(?:utm_.*|mc_.*|fbclid|gclid|ref)$/i;

/** Longer ones are for no reader: a page could fill the memory with them. */
const MAX_URL_CHARS = 2000;

/** Null for what is no address of a web page. */
export function normalizeCrawlUrl(raw: string, base?: string): string | null {
  const url = URL.parse(raw, base);
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null;
  url.hash = '';
  url.username = '';
  url.password = '';
  const tracking = [...new Set(url.searchParams.keys())].filter((name) => TRACKING.test(name));
  for (const name of tracking) url.searchParams.delete(name);
  return url.href.length > MAX_URL_CHARS ? null : url.href;
}

/** The same for a site with and without "www.". */
export const siteKey = (url: string): string =>
  (URL.parse(url)?.host ?? '').toLowerCase().replace(/^www\./, '');
