/** Follows redirects, and reads the files that a site has for crawlers. */

import { errorMessage } from '#common/error-message.ts';
import type { AuditIssue, AuditIssueCode } from '#common/seo.ts';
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
  listed: readonly string[],
  startUrl: string,
): Promise<{ pages: string[]; findings: SiteFinding[] }> {
  const site = siteKey(startUrl);
  const usual = new URL('/sitemap.xml', startUrl).href;
  const queue = listed.length > 0 ? [...listed] : [usual];
  const findings: SiteFinding[] = [];
  const pages = new Set<string>();
  for (let files = 0; files < MAX_NESTED_SITEMAPS && pages.size < MAX_SITEMAP_URLS; files += 1) {
    const sitemap = queue.shift();
    if (!sitemap) break;
    // One that the site names should be there.
    const whenRefused = sitemap === usual ? 'missing_sitemap' : 'http_4xx';
    const { text, finding } = await readSiteFile(fetchOnce, sitemap, whenRefused);
    if (finding) findings.push(finding);
    const named = await placesIn(text);
    queue.push(...named.sitemap);
    for (const place of named.url) {
      const url = normalizeCrawlUrl(place);
      if (url && siteKey(url) === site) pages.add(url);
    }
  }
  if (pages.size === 0 && findings.length === 0) {
    findings.push({ code: 'missing_sitemap', url: listed[0] ?? usual, detail: null });
  }
  return { pages: [...pages].slice(0, MAX_SITEMAP_URLS), findings };
}

/** A sitemap's own elements stand three deep. */
const MAX_SITEMAP_DEPTH = 20;

/** What a sitemap names, read in one go: its author may have made it large. */
async function placesIn(xml: string): Promise<Record<'sitemap' | 'url', string[]>> {
  const { Parser } = await import('htmlparser2');
  const places = { sitemap: [] as string[], url: [] as string[] };
  const around: string[] = [];
  let place = '';
  const parser = new Parser(
    {
      onopentagname: (name) => {
        around.push(name);
        place = '';
        if (around.length > MAX_SITEMAP_DEPTH) parser.pause();
      },
      ontext: (text) => {
        place += text;
      },
      onclosetag: (name) => {
        around.pop();
        const kind = around.at(-1);
        if (name !== 'loc' || (kind !== 'sitemap' && kind !== 'url')) return;
        if (places[kind].push(place.trim()) === MAX_SITEMAP_URLS) parser.pause();
      },
    },
    { xmlMode: true },
  );
  parser.end(xml);
  return places;
}
