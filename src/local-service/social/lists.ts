/** Pages of lists, which say how many rows there are in all. */

import type { SocialPageMeta } from '#bridge/social.ts';
import type { Answer } from '#common/database.ts';
import { limitOf } from '#server/api/requests.ts';
import type { ServerContext } from '#server/http.ts';

const USUAL_ROWS = 24;
const MOST_ROWS = 100;

export async function listReply<Row, Shown>(
  c: ServerContext,
  read: (from: number, to: number) => PromiseLike<Answer<Row[]>>,
  shown: (rows: Row[]) => Promise<Shown[]>,
): Promise<Response> {
  const limit = limitOf(c.req.query('limit'), USUAL_ROWS, MOST_ROWS);
  const page = Math.max(Math.trunc(Number(c.req.query('page'))) || 1, 1);
  const { data, count } = await read((page - 1) * limit, page * limit - 1);
  const meta: SocialPageMeta = { page, limit, total: count ?? data.length };
  return c.json({ data: await shown(data), meta });
}
