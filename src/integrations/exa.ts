/** The web search service: pages of the open web, by a question or by their address. */

import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { cutText } from '#common/short-text.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { serviceAddress } from '#node/service-addresses.ts';

export const EXA_CATEGORIES = [
  'company',
  'news',
  'research paper',
  'github',
  'tweet',
  'pdf',
  'linkedin profile',
  'personal site',
  'financial report',
] as const;

export type WebPage = {
  title: string | null;
  url: string;
  publishedDate: string | null;
  author: string | null;
  text: string | null;
};

export type WebSearch = {
  query: string;
  numResults: number;
  category?: (typeof EXA_CATEGORIES)[number];
  /** Pages from that time on. */
  since?: Date;
};

type Access = { apiKey: string; signal?: AbortSignal };

const TIMEOUT_MS = 30_000;

/** Fails with the service's own words. */
export function searchWeb(
  { query, numResults, category, since }: WebSearch,
  maxCharacters: number,
  access: Access,
): Promise<WebPage[]> {
  const body = {
    query,
    numResults,
    type: 'auto',
    category,
    startPublishedDate: since?.toISOString(),
    contents: { text: { maxCharacters } },
  };
  return requestPages('search', body, maxCharacters, access);
}

/** Null when nothing can be read there. */
export async function readWebPage(
  url: string,
  maxCharacters: number,
  access: Access,
): Promise<WebPage | null> {
  const body = { urls: [url], text: { maxCharacters } };
  const [page] = await requestPages('contents', body, maxCharacters, access);
  return page ?? null;
}

async function requestPages(
  operation: 'search' | 'contents',
  body: LooseRecord,
  maxCharacters: number,
  { apiKey, signal }: Access,
): Promise<WebPage[]> {
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  const response = await fetch(`${serviceAddress('exa')}/${operation}`, {
    method: 'POST',
    headers: { 'x-api-key': apiKey, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
  const text = await response.text();
  const answer = parseRecord(text);
  if (!response.ok) {
    const reason = typeof answer?.error === 'string' ? answer.error : text;
    throw new Error(`Web search failed (${response.status}): ${sanitizeUserFacingError(reason)}`);
  }
  return asArray(answer?.results).map((result) => pageOf(asRecord(result) ?? {}, maxCharacters));
}

function pageOf(result: LooseRecord, maxCharacters: number): WebPage {
  const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null);
  const text = textOf(result.text);
  return {
    title: textOf(result.title),
    url: String(result.url ?? ''),
    publishedDate: textOf(result.publishedDate),
    author: textOf(result.author),
    text: text && cutText(text, maxCharacters),
  };
}
