/** Walks a website as a search engine would, from its start page and its sitemaps on. */

import { setTimeout as wait } from 'node:timers/promises';
import { errorMessage } from '#common/error-message.ts';
import type { AuditPage } from '#common/seo.ts';
import { badRequest } from '../errors.ts';
import { normalizeCrawlUrl, siteKey } from './crawl-url.ts';
import { fetchFollowing, readSiteFile, readSitemaps, type SiteFinding } from './follow.ts';
import type { FetchOnce } from './page-fetch.ts';
import { type ParsedPage, parseHtml } from './parse-html.ts';
import { isDisallowed, parseRobotsDisallow } from './robots.ts';

export type CrawlPage = AuditPage & {
  /** Of the page's HTML. */
  bytes: number | null;
  metaDescription: string | null;
  h1: string | null;
  canonical: string | null;
  noindex: boolean;
  internalLinks: number;
  /** Links away from the start page. */
  depth: number;
};

/** A site can have a million links: they aren't kept. */
export type PageFacts = Omit<ParsedPage, 'links'>;

export type CrawlRecord = {
  /** In the order in which they were read. */
  results: { page: CrawlPage; parsed: PageFacts | null }[];
  /** Who links to a page that is visited. */
  incoming: ReadonlyMap<string, readonly string[]>;
  /** Of the last redirect; null for what couldn't be fetched. */
  statuses: ReadonlyMap<string, number | null>;
  failures: ReadonlyMap<string, string>;
  siteFindings: SiteFinding[];
  isSecure: boolean;
};

type CrawlOptions = {
  startUrl: string;
  maxPages: number;
  concurrency?: number;
  fetchOnce: FetchOnce;
  /** Called with the number of pages that are read. */
  onProgress?: (pages: number) => void;
};

const MAX_SOURCES = 20;
const IDLE_MS = 25;

/** Links to them are no pages. */
const SKIP_EXTENSIONS =
  /\.(?:jpe?g|png|gif|webp|avif|svg|ico|css|js|mjs|json|xml|txt|pdf|zip|gz|dmg|exe|apk|mp[34]|mov|webm|wav|woff2?|ttf|docx?|xlsx?|pptx?)$/i;

const isHtml = (contentType: string | null) =>
  contentType === null || /^\s*(?:text\/html|application\/xhtml\+xml)/i.test(contentType);

export async function crawlSite(options: CrawlOptions): Promise<CrawlRecord> {
  const { fetchOnce, concurrency = 4, onProgress } = options;
  const startUrl = normalizeCrawlUrl(options.startUrl);
  if (!startUrl) throw badRequest('Enter a valid http(s) URL to audit.');
  const maxPages = Math.max(options.maxPages, 1);
  const site = siteKey(startUrl);
  const { rules, pages: listed, siteFindings } = await readSiteFiles(fetchOnce, startUrl);

  const queue: { url: string; depth: number }[] = [];
  const seen = new Set<string>();
  const results: CrawlRecord['results'] = [];
  const incoming = new Map<string, string[]>();
  const statuses = new Map<string, number | null>();
  const failures = new Map<string, string>();
  const enqueue = (url: string, depth: number) => {
    if (seen.has(url)) return;
    seen.add(url);
    queue.push({ url, depth });
  };
  enqueue(startUrl, 0);
  for (const url of listed) if (!isDisallowed(url, rules)) enqueue(url, 1);

  async function visit({ url, depth }: { url: string; depth: number }): Promise<void> {
    const page = emptyPage(url, depth);
    let parsed: PageFacts | null = null;
    try {
      const { response, finalUrl, isRedirected, ms } = await fetchFollowing(fetchOnce, url);
      const { status } = response;
      page.redirectTo = finalUrl === url ? null : finalUrl;
      if (status === 200 && !isRedirected && isHtml(response.headers.get('content-type'))) {
        const html = await response.text();
        const { links, ...facts } = await parseHtml(html, finalUrl);
        parsed = facts;
        Object.assign(page, factsOf(facts), { bytes: Buffer.byteLength(html) });
        page.internalLinks = follow(url, depth, links);
      } else {
        await response.discard();
        if (isRedirected && siteKey(finalUrl) === site) enqueue(finalUrl, depth);
      }
      page.status = status;
      page.responseMs = ms;
    } catch (error) {
      failures.set(url, errorMessage(error));
    }
    statuses.set(url, page.status);
    results.push({ page, parsed });
  }

  /** Answers how many lead to pages of the site. */
  function follow(source: string, depth: number, links: readonly string[]): number {
    const internal = links.filter((link) => siteKey(link) === site);
    for (const link of internal) {
      if (!seen.has(link)) {
        // No more are visited than are asked for.
        if (seen.size >= maxPages) continue;
        if (SKIP_EXTENSIONS.test(new URL(link).pathname) || isDisallowed(link, rules)) continue;
        enqueue(link, depth + 1);
      }
      const sources = incoming.getOrInsertComputed(link, () => []);
      if (sources.length < MAX_SOURCES) sources.push(source);
    }
    return internal.length;
  }

  let started = 0;
  let inFlight = 0;
  async function work(): Promise<void> {
    while (started < maxPages) {
      const next = queue.shift();
      if (next) {
        started += 1;
        inFlight += 1;
        await visit(next);
        inFlight -= 1;
        onProgress?.(results.length);
      } else if (inFlight === 0) return;
      // A page that is being read may still bring links.
      else await wait(IDLE_MS);
    }
  }
  await Promise.all(Array.from({ length: Math.min(Math.max(concurrency, 1), 8) }, work));

  const failure = failures.get(startUrl);
  if (failure !== undefined) throw new Error(`Couldn't load ${startUrl}: ${failure}`);
  return {
    results,
    incoming,
    statuses,
    failures,
    siteFindings,
    isSecure: startUrl.startsWith('https:'),
  };
}

/** What the site tells crawlers, and what is wrong with that. */
async function readSiteFiles(fetchOnce: FetchOnce, startUrl: string) {
  const robotsUrl = new URL('/robots.txt', startUrl).href;
  const robots = await readSiteFile(fetchOnce, robotsUrl, 'missing_robots_txt');
  const { rules, sitemaps } = parseRobotsDisallow(robots.text);
  const { pages, findings } = await readSitemaps(fetchOnce, sitemaps, startUrl);
  return { rules, pages, siteFindings: robots.finding ? [robots.finding, ...findings] : findings };
}

const emptyPage = (url: string, depth: number): CrawlPage => ({
  url,
  status: null,
  responseMs: null,
  redirectTo: null,
  title: null,
  wordCount: null,
  issueCount: 0,
  bytes: null,
  metaDescription: null,
  h1: null,
  canonical: null,
  noindex: false,
  internalLinks: 0,
  depth,
});

const factsOf = ({ title, metaDescription, h1, wordCount, canonical, noindex }: PageFacts) => ({
  title,
  metaDescription,
  h1,
  wordCount,
  canonical,
  noindex,
});
