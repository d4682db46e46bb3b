/** What an audit wants to know of a page. */

import type { CheerioAPI } from 'cheerio/slim';
import { normalizeCrawlUrl } from './crawl-url.ts';

export type ParsedPage = {
  title: string | null;
  metaDescription: string | null;
  h1s: string[];
  canonical: string | null;
  noindex: boolean;
  lang: string | null;
  hasViewport: boolean;
  wordCount: number;
  imagesMissingAlt: number;
  /** Each once, in their order. */
  links: string[];
};

const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim();

export async function parseHtml(html: string, pageUrl: string): Promise<ParsedPage> {
  // Loads for half a second, and few ever audit a site.
  const { load } = await import('cheerio/slim');
  const $ = load(html);
  const { metas, canonical } = headOf($, pageUrl);
  const links = linksOf($, pageUrl);
  let imagesMissingAlt = 0;
  for (const image of $('img').toArray()) if (!('alt' in image.attribs)) imagesMissingAlt += 1;

  $('script, style, noscript, template, svg').remove();
  const titles = $('head title');
  return {
    title: collapsed((titles.length > 0 ? titles : $('title')).first().text()) || null,
    metaDescription: metas.get('description')?.trim() || null,
    h1s: $('h1')
      .toArray()
      .flatMap((heading) => collapsed($(heading).text()) || []),
    canonical,
    noindex: [metas.get('robots'), metas.get('googlebot')]
      .join(',')
      .toLowerCase()
      .includes('noindex'),
    lang: $('html').attr('lang')?.trim() || null,
    hasViewport: metas.has('viewport'),
    wordCount: countWords($),
    imagesMissingAlt,
    links,
  };
}

/** Text by text: pages without white space between their elements would run together. */
function countWords($: CheerioAPI): number {
  let words = 0;
  const waiting = $('body')
    .toArray()
    .flatMap(({ children }) => children);
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (node.type === 'text') words += node.data.match(/\S+/g)?.length ?? 0;
    else if ('children' in node) for (const child of node.children) waiting.push(child);
  }
  return words;
}

/** Of several of one name the first counts. */
function headOf($: CheerioAPI, pageUrl: string) {
  const metas = new Map<string, string>();
  for (const { attribs } of $('meta[name]').toArray()) {
    const name = attribs.name?.toLowerCase() ?? '';
    if (!metas.has(name)) metas.set(name, attribs.content ?? '');
  }
  const link = $('link[rel]')
    .toArray()
    .find(({ attribs }) => attribs.rel?.toLowerCase() === 'canonical');
  const href = link?.attribs.href;
  return { metas, canonical: href ? normalizeCrawlUrl(href, pageUrl) : null };
}

/** In a plain loop: a page can have tens of thousands. */
function linksOf($: CheerioAPI, pageUrl: string): string[] {
  const links = new Set<string>();
  for (const { attribs } of $('a[href]').toArray()) {
    const href = attribs.href?.trim() ?? '';
    if (/^(?:mailto:|tel:|javascript:|#)/i.test(href) || /nofollow/i.test(attribs.rel ?? ''))
      continue;
    const link = normalizeCrawlUrl(href, pageUrl);
    if (link) links.add(link);
  }
  return [...links];
}
