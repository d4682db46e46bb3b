/** What a fact or a source was derived from, supports or contradicts. */

import type { MemoryItemType, MemoryLink } from '#common/api/memory.ts';
import { supabase } from '#server/database/client.ts';

const COLUMNS =
  'id, ownerEmail:owner_email, sourceType:source_type, sourceId:source_id, targetType:target_type, targetId:target_id, relation, weight, notes, createdAt:created_at';

const links = () => supabase.from('cofounder_memory_links');

type NewLink = Pick<
  MemoryLink,
  'ownerEmail' | 'sourceType' | 'sourceId' | 'targetType' | 'targetId' | 'relation'
> &
  Partial<Pick<MemoryLink, 'weight' | 'notes'>>;

/** One that is there stays as it is. */
export async function createLinks(given: readonly NewLink[]): Promise<void> {
  await links().upsert(
    given.map((link) => ({
      owner_email: link.ownerEmail,
      source_type: link.sourceType,
      source_id: link.sourceId,
      target_type: link.targetType,
      target_id: link.targetId,
      relation: link.relation,
      weight: link.weight ?? 1,
      notes: link.notes ?? null,
    })),
    {
      onConflict: 'owner_email,source_type,source_id,target_type,target_id,relation',
      ignoreDuplicates: true,
    },
  );
}

/** Newest first. */
export async function listLinks(ownerEmail: string, limit = 1000): Promise<MemoryLink[]> {
  const { data } = await links()
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .order('created_at', { ascending: false })
    .limit(limit)
    .overrideTypes<MemoryLink>();
  return data;
}

/** Such as the facts that were derived from a source. */
export async function listLinksTo(
  ownerEmail: string,
  targetType: MemoryItemType,
  targetId: string,
  relation: MemoryLink['relation'],
): Promise<MemoryLink[]> {
  const { data } = await links()
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .eq('target_type', targetType)
    .eq('target_id', targetId)
    .eq('relation', relation)
    .overrideTypes<MemoryLink>();
  return data;
}

/** From it and to it. */
export async function deleteLinksOf(
  ownerEmail: string,
  type: MemoryItemType,
  id: string,
): Promise<void> {
  await links().delete().match({ owner_email: ownerEmail, source_type: type, source_id: id });
  await links().delete().match({ owner_email: ownerEmail, target_type: type, target_id: id });
}
