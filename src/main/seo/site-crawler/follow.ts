/** Follows redirects, and reads the files that a site has for crawlers. */

import type { AuditIssue, AuditIssueCode } from '#bridge/seo.ts';
import { errorMessage } from '#common/error-message.ts';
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

export type SiteFinding = Omit<AuditIssue, 'severity'>;

/** Without text where the finding says why. A file that failed to load may well be there. */
export async function readSiteFile(
  fetchOnce: FetchOnce,
  url: string,
  whenRefused: AuditIssueCode,
): Promise<{ text: string; finding: SiteFinding | null }> {
  const nothing = (code: AuditIssueCode, detail: string) => ({
    text: '',
    finding: { code, url, detail },
  });
  try {
    const { response } = await fetchFollowing(fetchOnce, url);
    const { status } = response;
    if (status === 200) return { text: await response.text(), finding: null };
    await response.discard();
    return nothing(status >= 500 ? 'http_5xx' : whenRefused, `HTTP ${status}`);
  } catch (error) {
    return nothing('fetch_failed', errorMessage(error));
  }
}

/** Pages of the site alone, and what is wrong with its sitemaps. */
export async function readSitemaps(
  fetchOnce: FetchOnce,
  named: readonly string[],
  startUrl: string,
): Promise<{ pages: string[]; findings: SiteFinding[] }> {
  const { load } = await import('cheerio/slim');
  const site = siteKey(startUrl);
  const usual = new URL('/sitemap.xml', startUrl).href;
  const queue = named.length > 0 ? [...named] : [usual];
  const findings: SiteFinding[] = [];
  const pages = new Set<string>();
  for (let files = 0; files < MAX_NESTED_SITEMAPS && pages.size < MAX_SITEMAP_URLS; files += 1) {
    const sitemap = queue.shift();
    if (!sitemap) break;
    // One that the site names should be there.
    const whenRefused = sitemap === usual ? 'missing_sitemap' : 'http_4xx';
    const { text, finding } = await readSiteFile(fetchOnce, sitemap, whenRefused);
    if (finding) findings.push(finding);
    const $ = load(text, { xml: true });
    for (const place of $('sitemap > loc').toArray()) queue.push($(place).text().trim());
    for (const place of $('url > loc').toArray()) {
      const url = normalizeCrawlUrl($(place).text().trim());
      if (url && siteKey(url) === site) pages.add(url);
    }
  }
  if (pages.size === 0 && findings.length === 0) {
    findings.push({ code: 'missing_sitemap', url: named[0] ?? usual, detail: null });
  }
  return { pages: [...pages].slice(0, MAX_SITEMAP_URLS), findings };
}
