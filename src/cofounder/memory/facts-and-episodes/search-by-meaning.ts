import { supabase } from '#server/database/client.ts';
import { embedMemoryText, toVectorLiteral } from './embeddings.ts';

const SIMILARITY_FLOOR = 0.2;

export type MeaningQuery = {
  ownerEmail: string;
  /** Null searches all of the owner's apps. */
  appId: string | null;
  /** Not blank. */
  text: string;
  limit: number;
};

/**
 * The rows nearest in meaning, best first. None when nothing comes near, when there is no vector for
 * the text, or when the search fails, which `onFailure` hears of: callers then look for the words.
 */
export async function searchByMeaning<Row>(
  search: 'match_memory_facts' | 'match_memory_episodes' | 'match_cofounder_documents',
  { ownerEmail, appId, text, limit }: MeaningQuery,
  onFailure: (message: string) => void,
): Promise<Row[]> {
  const vector = await embedMemoryText(text);
  if (!vector) return [];
  const { data, error } = await supabase.rpc(search, {
    query_embedding: toVectorLiteral(vector),
    owner: ownerEmail,
    target_app: appId,
    match_count: limit,
    similarity_floor: SIMILARITY_FLOOR,
  });
  if (error) onFailure(error.message);
  return data ?? [];
}
