/** The two families of calls behind the social screens. */

import type { SocialPageMeta } from '#bridge/social.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { send } from '#renderer/data/api/call.ts';
import { callOrvantaApi } from '#renderer/data/hosted-api/calls.ts';

export const callSocial = <Payload = unknown>(method: string, path: string, body?: object) =>
  callOrvantaApi<Payload>(method, `/social${path}`, body, 'api');

export const callSocialConnect = <Payload = unknown>(method: string, path: string, body?: object) =>
  callOrvantaApi<Payload>(method, `/connect/social${path}`, body, 'api');

type SocialPage<Row> = { data: Row[]; meta: SocialPageMeta };

/** A plain list counts as all there is. */
export async function readSocialPage<Row>(
  path: string,
  { page, limit, ...filters }: { page: number; limit: number } & Record<string, unknown>,
  rowOf: (row: unknown) => Row,
): Promise<SocialPage<Row>> {
  const query = new URLSearchParams({ page: String(page), limit: String(limit) });
  for (const [name, value] of Object.entries(filters)) if (value) query.set(name, String(value));
  const answer = await send({
    apiBase: 'api',
    method: 'GET',
    path: `/social${path}?${query}`,
  });
  const { data, meta } = fieldsOf(answer);
  const rows = asArray(data ?? answer).map(rowOf);
  const known = fieldsOf(meta);
  return {
    data: rows,
    meta: {
      page: Number(known.page ?? page),
      limit: Number(known.limit ?? limit),
      total: Number(known.total ?? rows.length),
    },
  };
}
