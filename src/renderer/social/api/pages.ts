import type { Page } from '#common/api/route.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';

/** The hosted service answers some lists without saying how many rows there are: that counts as all. */
export function pageOf<Row>(reply: Page<Row>, rowOf: (row: Row) => Row): Page<Row> {
  const rows = (asArray(fieldsOf(reply).data ?? reply) as Row[]).map(rowOf);
  return { data: rows, meta: reply.meta ?? { page: 1, limit: rows.length, total: rows.length } };
}
