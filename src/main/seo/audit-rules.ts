/** What is wrong with the pages of a website, and how well it does as a whole. */

import { counted } from '#common/counted.ts';
import { sumOf } from '#common/figures.ts';
import type {
  AuditIssue,
  AuditIssueCode,
  AuditSeverity,
  SeoSiteAudit,
  SeoSiteAuditDetail,
} from '#common/seo.ts';
import type { CrawlPage, CrawlRecord, PageFacts } from './site-crawler/crawl-site.ts';

const ISSUE_SEVERITY: Readonly<Record<AuditIssueCode, AuditSeverity>> = {
  fetch_failed: 'error',
  http_5xx: 'error',
  http_4xx: 'error',
  redirect: 'notice',
  insecure_url: 'warning',
  slow_response: 'warning',
  large_page: 'warning',
  noindex: 'warning',
  missing_title: 'error',
  title_too_long: 'notice',
  title_too_short: 'notice',
  missing_meta_description: 'warning',
  meta_description_too_long: 'notice',
  missing_h1: 'warning',
  multiple_h1: 'notice',
  missing_canonical: 'notice',
  canonical_elsewhere: 'notice',
  thin_content: 'warning',
  images_missing_alt: 'warning',
  missing_viewport: 'warning',
  missing_lang: 'notice',
  duplicate_title: 'warning',
  duplicate_meta_description: 'warning',
  broken_internal_link: 'error',
  missing_robots_txt: 'notice',
  missing_sitemap: 'notice',
};

const SEVERITIES: readonly AuditSeverity[] = ['error', 'warning', 'notice'];

// The screen's advice names the same figures.
const TITLE_MAX = 60;
const TITLE_MIN = 10;
const META_DESCRIPTION_MAX = 160;
const SLOW_RESPONSE_MS = 1500;
const LARGE_PAGE_BYTES = 2 * 2 ** 20;
const THIN_CONTENT_WORDS = 200;

type Finding = [code: AuditIssueCode, detail: string | null];

export type CrawlResult = Pick<SeoSiteAudit, 'summary' | 'issueCounts'> & {
  healthScore: number;
  pages: CrawlPage[];
  issues: SeoSiteAuditDetail['issues'];
};

export function analyze(crawl: CrawlRecord): CrawlResult {
  const issues = [
    ...crawl.siteFindings.map(({ url, code, detail }) => issueAt(url, [code, detail])),
    ...crawl.results.flatMap(({ page, parsed }) =>
      findingsOf(crawl, page, parsed).map((finding) => issueAt(page.url, finding)),
    ),
    ...duplicates(crawl, 'duplicate_title', 'title', ({ title }) => title),
    ...duplicates(
      crawl,
      'duplicate_meta_description',
      'description',
      (page) => page.metaDescription,
    ),
    ...brokenLinks(crawl),
  ];
  const byUrl = Map.groupBy(issues, ({ url }) => url);
  const pages = crawl.results.map(({ page }) => {
    return { ...page, issueCount: byUrl.get(page.url)?.length ?? 0 };
  });
  const penalties = pages.map(({ url }) => penaltyOf(byUrl.get(url) ?? []));
  const share = pages.length > 0 ? sumOf(penalties) / pages.length : 1;
  return {
    pages: pages.sort(
      (one, other) =>
        one.depth - other.depth ||
        other.issueCount - one.issueCount ||
        (one.url < other.url ? -1 : 1),
    ),
    issues,
    summary: summaryOf(issues),
    issueCounts: Object.fromEntries(
      SEVERITIES.map((severity) => [
        severity,
        issues.filter((issue) => issue.severity === severity).length,
      ]),
    ) as CrawlResult['issueCounts'],
    healthScore: Math.max(Math.round(100 * (1 - share)), 0),
  };
}

const issueAt = (url: string, [code, detail]: Finding): AuditIssue => ({
  code,
  severity: ISSUE_SEVERITY[code],
  url,
  detail,
});

function findingsOf(
  { failures, isSecure }: CrawlRecord,
  page: CrawlPage,
  parsed: PageFacts | null,
): Finding[] {
  const failure = failures.get(page.url);
  if (failure !== undefined) return [['fetch_failed', failure || null]];
  const { status, responseMs, bytes } = page;
  const found: Finding[] = [];
  const check = (applies: boolean, code: AuditIssueCode, detail: string | null = null) => {
    if (applies) found.push([code, detail]);
  };
  const isClientError = status !== null && status >= 400 && status < 500;
  check(status !== null && status >= 500, 'http_5xx', `HTTP ${status}`);
  check(isClientError, 'http_4xx', `HTTP ${status}`);
  check(page.redirectTo !== null, 'redirect', page.redirectTo);
  check(isSecure && page.url.startsWith('http:'), 'insecure_url');
  check((responseMs ?? 0) > SLOW_RESPONSE_MS, 'slow_response', `${responseMs} ms`);
  if (!parsed) return found;

  const size = bytes ?? 0;
  check(size > LARGE_PAGE_BYTES, 'large_page', `${Math.round(size / 1024)} KB`);
  check(parsed.noindex, 'noindex');
  if (!parsed.noindex) {
    const { title, metaDescription, h1Count, canonical, wordCount } = parsed;
    const titleLength = title?.length ?? 0;
    const descriptionLength = metaDescription?.length ?? 0;
    check(!title, 'missing_title');
    check(titleLength > TITLE_MAX, 'title_too_long', `${titleLength} characters`);
    check(
      titleLength > 0 && titleLength < TITLE_MIN,
      'title_too_short',
      `${titleLength} characters`,
    );
    check(!metaDescription, 'missing_meta_description');
    check(
      descriptionLength > META_DESCRIPTION_MAX,
      'meta_description_too_long',
      `${descriptionLength} characters`,
    );
    check(h1Count === 0, 'missing_h1');
    check(h1Count > 1, 'multiple_h1', `${h1Count} H1 tags`);
    check(!canonical, 'missing_canonical');
    check(canonical !== null && canonical !== page.url, 'canonical_elsewhere', canonical);
    check(wordCount < THIN_CONTENT_WORDS, 'thin_content', `${wordCount} words`);
  }
  const images = parsed.imagesMissingAlt;
  check(images > 0, 'images_missing_alt', `${images} images`);
  check(!parsed.hasViewport, 'missing_viewport');
  check(!parsed.lang, 'missing_lang');
  return found;
}

/** Only pages that search engines may list compete with each other. */
function duplicates(
  { results }: CrawlRecord,
  code: AuditIssueCode,
  noun: string,
  textOf: (parsed: PageFacts) => string | null,
): AuditIssue[] {
  const pages = results.flatMap(({ page, parsed }) => {
    const text = parsed && !parsed.noindex && textOf(parsed)?.toLowerCase();
    return text ? [{ url: page.url, text }] : [];
  });
  return [...Map.groupBy(pages, ({ text }) => text).values()].flatMap((group) => {
    if (group.length < 2) return [];
    const detail = `Same ${noun} on ${counted(group.length - 1, 'other page')}`;
    return group.map(({ url }) => issueAt(url, [code, detail]));
  });
}

function brokenLinks({ incoming, statuses }: CrawlRecord): AuditIssue[] {
  return [...incoming].flatMap(([target, sources]) => {
    const status = statuses.get(target) ?? 0;
    if (status < 400) return [];
    const detail = `${target} (HTTP ${status})`;
    return sources.map((source) => issueAt(source, ['broken_internal_link', detail]));
  });
}

function penaltyOf(issues: readonly AuditIssue[]): number {
  if (issues.some(({ severity }) => severity === 'error')) return 1;
  return issues.some(({ severity }) => severity === 'warning') ? 0.5 : 0;
}

function summaryOf(issues: readonly AuditIssue[]): CrawlResult['summary'] {
  return [...Map.groupBy(issues, ({ code }) => code)]
    .map(([code, found]) => ({ code, severity: ISSUE_SEVERITY[code], count: found.length }))
    .sort(
      (one, other) =>
        SEVERITIES.indexOf(one.severity) - SEVERITIES.indexOf(other.severity) ||
        other.count - one.count,
    );
}
