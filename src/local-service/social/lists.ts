/** Pages of lists, which say how many rows there are in all. */

import type { Page } from '#common/api/route.ts';
import type { Answer } from '#common/database.ts';
import { trimmedText } from '#common/loose-values.ts';
import { limitOf } from '#server/api/requests.ts';
import { okPage, type Reply, type ServerContext } from '#server/http.ts';

const USUAL_ROWS = 24;
const MOST_ROWS = 100;

/** For texts that have the searched one in them; null for none. */
export function searchPattern(search: unknown): string | null {
  const wanted = trimmedText(search);
  return wanted && `%${wanted.replace(/[\\%_]/g, '\\$&')}%`;
}

export async function listReply<Row, Shown>(
  c: ServerContext,
  asked: { page?: unknown; limit?: unknown },
  read: (from: number, to: number) => PromiseLike<Answer<Row[]>>,
  shown: (rows: Row[]) => Promise<Shown[]>,
): Promise<Reply<Page<Shown>>> {
  const limit = limitOf(asked.limit, USUAL_ROWS, MOST_ROWS);
  const page = Math.max(Math.trunc(Number(asked.page)) || 1, 1);
  const { data, count } = await read((page - 1) * limit, page * limit - 1);
  return okPage(c, { data: await shown(data), meta: { page, limit, total: count ?? data.length } });
}
