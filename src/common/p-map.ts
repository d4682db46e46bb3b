/** Runs the task for every item, `limit` at a time. The first failure ends it: tasks catch their own. */
export async function pMap<Item, Result>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = new Array(items.length);
  const queue = entriesOf(items);
  const work = async () => {
    for (const [place, item] of queue) results[place] = await task(item);
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
  return results;
}

/** A loop that fails closes its generator for all others; an array's own iterator it would leave open. */
function* entriesOf<Item>(items: readonly Item[]): Generator<[number, Item]> {
  yield* items.entries();
}
