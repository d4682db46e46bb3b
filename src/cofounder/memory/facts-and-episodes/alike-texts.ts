import { supabase } from '#server/database/client.ts';
import { embedderOf, embedTexts } from './embeddings.ts';

/** With so many words in common two short texts say the same. */
const SAME_WORDS = 0.85;

type Likeness = {
  /** For each text how alike each of the others is, 0 to 1. */
  similarities: number[][];
  /** From here on two texts say the same. */
  sameFrom: number;
};

/** Compares short texts by their meaning, or by their words where nothing turns them into vectors. */
export async function compareTexts(
  ownerEmail: string,
  texts: readonly string[],
  others: readonly string[],
): Promise<Likeness> {
  const embedder = await embedderOf(ownerEmail);
  const vectors = embedder ? await embedTexts(embedder, [...texts, ...others]) : [];
  if (embedder && vectors.every((vector) => vector !== null)) {
    const { cosineSimilarity } = await import('ai');
    const compared = vectors.slice(texts.length);
    const similarities = vectors
      .slice(0, texts.length)
      .map((vector) => compared.map((other) => cosineSimilarity(vector, other)));
    return { similarities, sameFrom: embedder.sameFrom };
  }
  const similarities = await Promise.all(
    texts.map(async (content) => {
      const { data } = await supabase.rpc('common_words', { content, others: [...others] });
      return data ?? [];
    }),
  );
  return { similarities, sameFrom: SAME_WORDS };
}
