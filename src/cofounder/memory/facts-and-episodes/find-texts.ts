import type { Answer } from '#common/database.ts';
import { optional } from '#server/optional.ts';
import { embeddingOf } from './embeddings.ts';

const SIMILARITY_FLOOR = 0.2;

type Search = {
  ownerEmail: string;
  /** Null searches all of the owner's apps. */
  appId: string | null;
  text: string;
  limit: number;
};

const meaningOf = (embedding: string, { ownerEmail, appId, limit }: Search) => ({
  query_embedding: embedding,
  owner: ownerEmail,
  target_app: appId,
  match_count: limit,
  similarity_floor: SIMILARITY_FLOOR,
});

/**
 * The rows nearest in meaning and those with the most of the text's words, what is among both first. Only
 * the words find what was written before there was a key for vectors, or with another provider's.
 */
export async function findTexts<Near extends { id: string }, Worded extends { id: string }>(
  search: Search,
  {
    byMeaning,
    byWords,
  }: {
    byMeaning: (meaning: ReturnType<typeof meaningOf>) => PromiseLike<Answer<Near[]>>;
    byWords: (words: { owner: string; wanted: string }) => PromiseLike<Answer<Worded[]>>;
  },
): Promise<(Near | Worded)[]> {
  const { ownerEmail, text, limit } = search;
  if (!text.trim()) return [];
  const embedding = await embeddingOf(ownerEmail, text);
  const [near, worded] = await Promise.all([
    embedding === null ? null : optional('meaning', null, byMeaning(meaningOf(embedding, search))),
    byWords({ owner: ownerEmail, wanted: text }),
  ]);
  return bestOfBoth(near?.data ?? [], worded.data).slice(0, limit);
}

/** The usual constant of this ranking: being in both lists counts more than a place ahead in one. */
const RANK_OFFSET = 60;

function bestOfBoth<One extends { id: string }, Other extends { id: string }>(
  first: readonly One[],
  second: readonly Other[],
): (One | Other)[] {
  const ranked = new Map<string, { row: One | Other; score: number }>();
  for (const rows of [first, second]) {
    for (const [place, row] of rows.entries()) {
      const known = ranked.get(row.id);
      const score = 1 / (RANK_OFFSET + place) + (known?.score ?? 0);
      ranked.set(row.id, { row: known?.row ?? row, score });
    }
  }
  return [...ranked.values()].sort((a, b) => b.score - a.score).map(({ row }) => row);
}
