/** Follows redirects, and reads what a site's sitemaps list. */

import { normalizeCrawlUrl, siteKey } from './crawl-url.ts';
import type { CrawlResponse, FetchOnce } from './page-fetch.ts';

const MAX_REDIRECT_HOPS = 5;
const MAX_NESTED_SITEMAPS = 30;
const MAX_SITEMAP_URLS = 5000;

type Followed = { response: CrawlResponse; finalUrl: string; isRedirected: boolean; ms: number };

export async function fetchFollowing(fetchOnce: FetchOnce, url: string): Promise<Followed> {
  let finalUrl = url;
  let ms = 0;
  for (let hops = 0; ; hops += 1) {
    const response = await fetchOnce(finalUrl);
    ms += response.ms;
    const location = response.headers.get('location');
    if (response.status < 300 || response.status > 399 || !location) {
      return { response, finalUrl, isRedirected: hops > 0, ms };
    }
    await response.discard();
    if (hops === MAX_REDIRECT_HOPS) throw new Error('Too many redirects');
    const next = normalizeCrawlUrl(location, finalUrl);
    if (!next) throw new Error(`Invalid redirect target: ${location}`);
    finalUrl = next;
  }
}

/** Pages of the site alone; what can't be read lists none. */
export async function readSitemapUrls(
  fetchOnce: FetchOnce,
  sitemaps: readonly string[],
  site: string,
): Promise<string[]> {
  const { load } = await import('cheerio/slim');
  const queue = [...sitemaps];
  const pages = new Set<string>();
  for (let files = 0; files < MAX_NESTED_SITEMAPS && pages.size < MAX_SITEMAP_URLS; files += 1) {
    const sitemap = queue.shift();
    if (!sitemap) break;
    const xml = await readText(fetchOnce, sitemap);
    const $ = load(xml, { xml: true });
    for (const place of $('sitemap > loc').toArray()) queue.push($(place).text().trim());
    for (const place of $('url > loc').toArray()) {
      const url = normalizeCrawlUrl($(place).text().trim());
      if (url && siteKey(url) === site) pages.add(url);
    }
  }
  return [...pages].slice(0, MAX_SITEMAP_URLS);
}

async function readText(fetchOnce: FetchOnce, url: string): Promise<string> {
  try {
    const { response } = await fetchFollowing(fetchOnce, url);
    if (response.status === 200) return await response.text();
    await response.discard();
  } catch {
    // One that can't be read is none.
  }
  return '';
}
