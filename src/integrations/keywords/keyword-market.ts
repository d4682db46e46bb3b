/** What is told of many measured terms: reckoned seldom, and where they are measured. */

import type { Route } from '#common/api/route.ts';
import { cache } from '#server/cache.ts';
import { isWebApiElsewhere, orvantaApiFetch } from '#server/web-api.ts';

/** A hosted service measures the terms itself, so beside one the tables here are empty, and it is asked. */
export function readMarket<Input extends object, Reply>(
  route: Route<Input, Reply>,
  input: NoInfer<Input>,
  ttlMs: number,
  reckon: () => Promise<NoInfer<Reply>>,
): Promise<Reply> {
  const read = async () => {
    if (!isWebApiElsewhere()) return reckon();
    // The signed-in user's own credential goes along.
    const reply = await orvantaApiFetch(route, input, '');
    if (reply === null) throw new Error("The keywords can't be read just now.");
    return reply;
  };
  const key = `keyword-market:${route.path}:${JSON.stringify(input)}`;
  return cache.get(key, ttlMs, read, { singleflight: {} });
}
