/** The web search service: pages of the open web, by a question or by their address. */

import { asArray, asRecord, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import { sanitizeUserFacingError } from '#common/user-facing-error.ts';
import { requestJson } from '#node/request.ts';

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

type WebPage = {
  title: string | null;
  url: string;
  publishedDate: string | null;
  author: string | null;
  text: string | null;
};

type WebSearch = {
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
export async function readPageByExa(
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
  const answer = await requestJson('exa', `/${operation}`, {
    method: 'POST',
    isRead: true,
    headers: { 'x-api-key': apiKey },
    body,
    timeoutMs: TIMEOUT_MS,
    signal,
    toError: (failure) => {
      const { service, status, text, body: refusal, message } = failure;
      const reason = sanitizeUserFacingError(String(refusal?.error || text || message));
      const said = status === null ? message : `Web search failed (${status}): ${reason}`;
      return new ServiceError(service, status, 'WEB_SEARCH_FAILED', said, failure);
    },
  });
  return asArray(answer.results).map((result) => pageOf(asRecord(result) ?? {}, maxCharacters));
}

function pageOf(result: LooseRecord, maxCharacters: number): WebPage {
  const text = trimmedText(result.text);
  return {
    title: trimmedText(result.title),
    url: String(result.url ?? ''),
    publishedDate: trimmedText(result.publishedDate),
    author: trimmedText(result.author),
    text: text && cutText(text, maxCharacters),
  };
}
