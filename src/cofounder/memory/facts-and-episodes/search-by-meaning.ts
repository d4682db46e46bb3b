import type { Answer } from '#common/database.ts';
import { optional } from '#server/optional.ts';
import { embedMemoryText, toVectorLiteral } from './embeddings.ts';

const SIMILARITY_FLOOR = 0.2;

type MeaningQuery = {
  ownerEmail: string;
  /** Null searches all of the owner's apps. */
  appId: string | null;
  /** Not blank. */
  text: string;
  limit: number;
};

const meaningOf = (vector: number[], { ownerEmail, appId, limit }: MeaningQuery) => ({
  query_embedding: toVectorLiteral(vector),
  owner: ownerEmail,
  target_app: appId,
  match_count: limit,
  similarity_floor: SIMILARITY_FLOOR,
});

/**
 * The rows nearest in meaning, best first. None when nothing comes near, when there is no vector for
 * the text, or when the database knows none: callers then look for the words.
 */
export async function searchByMeaning<Row>(
  query: MeaningQuery,
  search: (meaning: ReturnType<typeof meaningOf>) => PromiseLike<Answer<Row[]>>,
): Promise<Row[]> {
  const vector = await embedMemoryText(query.text);
  if (!vector) return [];
  const found = await optional('a search by meaning', null, search(meaningOf(vector, query)));
  return found?.data ?? [];
}
