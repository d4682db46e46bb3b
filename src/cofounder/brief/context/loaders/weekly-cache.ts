/** Keeps what is slow to get and changes little, such as the judgement of a store listing. */

import { DAY_MS } from '#common/times.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';

const FOUND_MS = 7 * DAY_MS;

/** What wasn't there yesterday may be there today. */
const MISSING_MS = DAY_MS;

export async function weeklyCached<Value>(
  key: string,
  fetch: () => Promise<Value | null>,
): Promise<Value | null> {
  const lookup = cache.getIfPresent<{ v: Value | null }>(key, FOUND_MS);
  const known = await optional('the cache', undefined, lookup);
  if (known) return known.v;
  const found = await fetch();
  cache.set(key, { v: found }, found === null ? MISSING_MS : FOUND_MS);
  return found;
}
