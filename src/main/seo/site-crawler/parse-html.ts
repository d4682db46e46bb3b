/** What an audit wants to know of a page. */

import type { CheerioAPI } from 'cheerio/slim';
import { cutText } from '#common/short-text.ts';
import { loadPage } from '#server/page-tree.ts';
import { normalizeCrawlUrl } from './crawl-url.ts';

export type ParsedPage = {
  title: string | null;
  metaDescription: string | null;
  /** The first of them. */
  h1: string | null;
  h1Count: number;
  canonical: string | null;
  noindex: boolean;
  lang: string | null;
  hasViewport: boolean;
  wordCount: number;
  imagesMissingAlt: number;
  /** Each once, in their order. */
  links: string[];
};

type Document = NonNullable<ReturnType<CheerioAPI['root']>[0]>;
type PageNode = Document | Document['children'][number];

/** What the elements around a node say of it. */
type Place = {
  isShown: boolean;
  isInHead: boolean;
  /** Of the title or heading that it belongs to. */
  texts: string[] | null;
};

/** What they hold is no text for readers. */
const HIDDEN = new Set(['script', 'style', 'noscript', 'template', 'svg']);

/** Of a title, a heading or a description; far longer than any that is right. */
const MAX_TEXT_CHARS = 1000;

/** Honest pages have some hundred. */
const MAX_LINKS = 5000;

const collapsed = (texts: readonly string[] = []) =>
  cutText(texts.join('').replace(/\s+/g, ' ').trim(), MAX_TEXT_CHARS);

/** In one walk: selectors take time by the square, and a long page would hold everything up for minutes. */
export async function parseHtml(html: string, pageUrl: string): Promise<ParsedPage> {
  const metas = new Map<string, string>();
  const titles: { isInHead: boolean; texts: string[] }[] = [];
  const headings: string[][] = [];
  const canonicals: string[] = [];
  const languages: string[] = [];
  const links = new Set<string>();
  let imagesMissingAlt = 0;
  let wordCount = 0;

  function read(name: string, attribs: Record<string, string>, around: Place): Place {
    const place = { ...around, isShown: around.isShown && !HIDDEN.has(name) };
    switch (name) {
      case 'html':
        languages.push(attribs.lang?.trim() ?? '');
        return place;
      case 'head':
        return { ...place, isInHead: true };
      case 'meta': {
        // Of several of one name the first counts.
        const meta = attribs.name?.toLowerCase();
        if (meta && !metas.has(meta)) metas.set(meta, attribs.content ?? '');
        return place;
      }
      case 'link':
        if (attribs.rel?.toLowerCase() === 'canonical') canonicals.push(attribs.href ?? '');
        return place;
      case 'a': {
        const link = links.size < MAX_LINKS && followed(attribs, pageUrl);
        if (link) links.add(link);
        return place;
      }
      case 'img':
        if (!('alt' in attribs)) imagesMissingAlt += 1;
        return place;
      case 'title': {
        const texts: string[] = [];
        if (place.isShown) titles.push({ isInHead: place.isInHead, texts });
        return { ...place, isInHead: true, texts };
      }
      case 'h1': {
        const texts: string[] = [];
        if (place.isShown) headings.push(texts);
        return { ...place, texts };
      }
      default:
        return place;
    }
  }

  const start: Place = { isShown: true, isInHead: false, texts: null };
  const $ = await loadPage(html);
  const waiting = $.root()
    .toArray()
    .map((node): [PageNode, Place] => [node, start]);
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [node, around] = next;
    if (node.type === 'text' && around.isShown) {
      around.texts?.push(node.data);
      if (!around.isInHead) wordCount += node.data.match(/\S+/g)?.length ?? 0;
    }
    if (!('children' in node)) continue;
    const place = 'attribs' in node ? read(node.name, node.attribs, around) : around;
    for (const child of node.children.toReversed()) waiting.push([child, place]);
  }

  const title = titles.find(({ isInHead }) => isInHead) ?? titles[0];
  const [canonical] = canonicals;
  const h1s = headings.flatMap((texts) => collapsed(texts) || []);
  return {
    title: collapsed(title?.texts) || null,
    metaDescription: collapsed([metas.get('description') ?? '']) || null,
    h1: h1s[0] ?? null,
    h1Count: h1s.length,
    canonical: canonical ? normalizeCrawlUrl(canonical, pageUrl) : null,
    noindex: [metas.get('robots'), metas.get('googlebot')]
      .join(',')
      .toLowerCase()
      .includes('noindex'),
    lang: languages[0] || null,
    hasViewport: metas.has('viewport'),
    wordCount,
    imagesMissingAlt,
    links: [...links],
  };
}

/** The address that a link leads to; null for one that crawlers don't follow. */
function followed({ href, rel = '' }: Record<string, string>, pageUrl: string): string | null {
  const target = href?.trim() ?? '#';
  if (/^(?:mailto:|tel:|javascript:|#)/i.test(target) || /nofollow/i.test(rel)) return null;
  return normalizeCrawlUrl(target, pageUrl);
}
