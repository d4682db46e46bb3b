/** Long lists in pieces: a request takes only so much. */

/** The items in their order, at most so many together. */
export const inChunks = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, place) =>
    items.slice(place * size, (place + 1) * size),
  );

/** Hands over one chunk after another, and puts their results together. */
export async function mapChunks<Item, Result>(
  items: readonly Item[],
  size: number,
  handle: (chunk: Item[]) => Promise<readonly Result[]>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const chunk of inChunks(items, size)) results.push(...(await handle(chunk)));
  return results;
}
