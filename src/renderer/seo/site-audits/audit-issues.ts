/** What an audit can find, by the codes of the crawler, and how each is mended. */

import type { AuditIssueCode } from '#common/seo.ts';

export const AUDIT_ISSUE_INFO: Readonly<Record<AuditIssueCode, { label: string; fix: string }>> = {
  http_4xx: {
    label: 'Page not found (4xx)',
    fix: 'Restore the page or redirect it to the closest live page.',
  },
  http_5xx: {
    label: 'Server error (5xx)',
    fix: 'Check the server logs; crawlers drop pages that keep failing.',
  },
  fetch_failed: {
    label: "Page didn't load",
    fix: 'The request timed out or the connection failed. Check the URL loads.',
  },
  broken_internal_link: {
    label: 'Broken internal link',
    fix: 'Point the link at a live page or remove it.',
  },
  missing_title: {
    label: 'Missing title',
    fix: "Add a unique <title> with the page's main keyword.",
  },
  duplicate_title: {
    label: 'Duplicate title',
    fix: "Give every page its own title so they don't compete.",
  },
  title_too_long: {
    label: 'Title too long',
    fix: "Keep titles under 60 characters so Google doesn't cut them.",
  },
  title_too_short: {
    label: 'Title too short',
    fix: 'Describe the page in 10–60 characters.',
  },
  missing_meta_description: {
    label: 'Missing meta description',
    fix: 'Add a 120–160 character summary that earns the click.',
  },
  duplicate_meta_description: {
    label: 'Duplicate meta description',
    fix: 'Write a description specific to each page.',
  },
  meta_description_too_long: {
    label: 'Meta description too long',
    fix: 'Keep it under 160 characters.',
  },
  missing_h1: {
    label: 'Missing H1',
    fix: 'Add one H1 that states what the page is about.',
  },
  multiple_h1: {
    label: 'Multiple H1s',
    fix: 'Use a single H1 and H2s for the sections.',
  },
  noindex: {
    label: 'Blocked from indexing',
    fix: 'Remove noindex if this page should appear in search.',
  },
  canonical_elsewhere: {
    label: 'Canonical points elsewhere',
    fix: 'Fine for duplicates; otherwise make the page canonical to itself.',
  },
  missing_canonical: {
    label: 'No canonical tag',
    fix: 'Add a self-referencing canonical to avoid duplicate URLs.',
  },
  redirect: {
    label: 'Redirect',
    fix: 'Link straight to the final URL instead of the redirect.',
  },
  slow_response: {
    label: 'Slow response',
    fix: 'Pages over 1.5 s hurt rankings and conversions. Cache or speed up the server.',
  },
  large_page: {
    label: 'Heavy page',
    fix: 'The HTML is over 2 MB. Trim inline scripts and data.',
  },
  thin_content: {
    label: 'Thin content',
    fix: 'Pages under 200 words rarely rank. Expand or merge them.',
  },
  images_missing_alt: {
    label: 'Images without alt text',
    fix: 'Describe each image in its alt attribute.',
  },
  missing_viewport: {
    label: 'No mobile viewport',
    fix: 'Add <meta name="viewport" content="width=device-width, initial-scale=1">.',
  },
  missing_lang: {
    label: 'No language set',
    fix: 'Add a lang attribute to <html>, like lang="en".',
  },
  insecure_url: {
    label: 'Not HTTPS',
    fix: 'Serve the page over HTTPS and redirect HTTP to it.',
  },
  missing_robots_txt: {
    label: 'No robots.txt',
    fix: 'Add /robots.txt with a link to your sitemap.',
  },
  missing_sitemap: {
    label: 'No sitemap',
    fix: 'Publish /sitemap.xml so search engines find every page.',
  },
};
