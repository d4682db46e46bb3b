/** What a web page says, without what stands around it. */

import { errorMessage } from '#common/error-message.ts';
import { decodedPage, readPageBytes } from '#server/page-bytes.ts';
import { loadPage } from '#server/page-tree.ts';
import { safePublicFetch, UnsafeFetchError } from '#server/safe-public-fetch.ts';

const TIMEOUT_MS = 20_000;

/** What helps to find the way around a site, and what nobody reads. */
const ASIDE =
  'head, title, script, style, noscript, template, svg, iframe, form, nav, header, footer, aside, [hidden], [aria-hidden="true"]';
const BLOCKS =
  'address, article, blockquote, dd, div, dt, figcaption, h1, h2, h3, h4, h5, h6, li, main, p, pre, section, td, th, tr';

type WebPage = { title: string | null; text: string };

/** Raises a sentence for whoever gave the address. */
export async function readWebPage(url: string): Promise<WebPage> {
  const response = await open(url);
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`URL returned HTTP ${response.status}`);
  }
  const type = response.headers.get('content-type') ?? 'text/html';
  if (!/^(?:text\/|application\/xhtml)/i.test(type)) {
    await response.body?.cancel();
    throw new Error('URL did not return an HTML page.');
  }
  const bytes = await readPageBytes(response);
  const written = decodedPage(bytes, type);
  const page = /html/i.test(type) ? await readHtml(written) : { title: null, text: written.trim() };
  if (!page.text) throw new Error('No readable text found at that URL.');
  return page;
}

async function open(url: string): Promise<Response> {
  try {
    const headers = { Accept: 'text/html, text/plain;q=0.9' };
    return await safePublicFetch(url, { headers, signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch (error) {
    if (error instanceof UnsafeFetchError) throw error;
    throw new Error("Couldn't fetch the URL.", { cause: errorMessage(error) });
  }
}

async function readHtml(html: string): Promise<WebPage> {
  const $ = await loadPage(html);
  const title = $('title').first().text().replace(/\s+/g, ' ').trim();
  $(ASIDE).remove();
  $('br').replaceWith('\n');
  $(BLOCKS).append('\n');
  const article = $('article, main').first();
  const text = lines(article.text()) || lines($.root().text());
  return { title: title || null, text };
}

const lines = (text: string): string =>
  text
    .split('\n')
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join('\n');
