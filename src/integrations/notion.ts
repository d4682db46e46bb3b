/** Notion's interface, with what the owner shared with the integration. */

import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { type RequestFailure, type RequestOptions, requestJson } from '#node/request.ts';

/** The first that knows databases with several data sources. */
const VERSION = '2025-09-03';
const LARGEST_PAGE = 100;

export const askNotion = (token: string, path: string, options: RequestOptions = {}) =>
  requestJson('notion', path, {
    headers: { Authorization: `Bearer ${token}`, 'Notion-Version': VERSION },
    toError: failureOf,
    ...options,
  });

function failureOf(failure: RequestFailure): ServiceError {
  const { status, body, message } = failure;
  const words = status === null ? message : `Notion API: ${body?.message ?? status}`;
  return new ServiceError('Notion', status, String(body?.code ?? ''), words, failure);
}

type Search = { kind: 'data_source' | 'page'; query: string; limit: number };

/** The last edited first. */
export async function searchNotion(
  token: string,
  { kind, query, limit }: Search,
): Promise<LooseRecord[]> {
  const found: LooseRecord[] = [];
  let cursor: unknown;
  do {
    const { results, has_more, next_cursor } = await askNotion(token, '/search', {
      method: 'POST',
      isRead: true,
      body: {
        filter: { property: 'object', value: kind },
        sort: { direction: 'descending', timestamp: 'last_edited_time' },
        page_size: Math.min(limit - found.length, LARGEST_PAGE),
        ...(query.trim() && { query: query.trim() }),
        ...(cursor ? { start_cursor: cursor } : {}),
      },
    });
    found.push(...asArray(results).map(fieldsOf));
    cursor = has_more ? next_cursor : null;
  } while (cursor && found.length < limit);
  return found;
}

export const wordsOf = (pieces: unknown): string =>
  asArray(pieces)
    .map((piece) => fieldsOf(piece).plain_text ?? '')
    .join('')
    .trim();

/** Pages of a database have their title under a name that the owner chose. */
export function titleOfPage({ properties }: LooseRecord): string {
  const title = Object.values(fieldsOf(properties))
    .map(fieldsOf)
    .find(({ type }) => type === 'title');
  return wordsOf(title?.title);
}

export const readNotionRecord = (token: string, pageId: string): Promise<LooseRecord> =>
  askNotion(token, `/pages/${encodeURIComponent(pageId)}`);

/** These are documents of their own. */
const OTHER_PAGES = ['child_page', 'child_database'];

/** Line by line, nested blocks after the one that holds them; whoever stops asking ends the reading. */
export async function* linesOfNotionPage(token: string, blockId: string): AsyncGenerator<string> {
  const path = `/blocks/${encodeURIComponent(blockId)}/children`;
  let cursor: unknown;
  do {
    const { results, has_more, next_cursor } = await askNotion(token, path, {
      query: { page_size: LARGEST_PAGE, ...(cursor ? { start_cursor: String(cursor) } : {}) },
    });
    for (const block of asArray(results).map(fieldsOf)) {
      const type = String(block.type);
      const line = textOfBlock(fieldsOf(block[type]));
      if (line) yield line;
      if (block.has_children && !OTHER_PAGES.includes(type)) {
        yield* linesOfNotionPage(token, String(block.id));
      }
    }
    cursor = has_more ? next_cursor : null;
  } while (cursor);
}

function textOfBlock({ rich_text, cells, expression, title }: LooseRecord): string {
  const row = asArray(cells).map(wordsOf).join(' | ');
  return wordsOf(rich_text) || row || String(expression ?? title ?? '').trim();
}
