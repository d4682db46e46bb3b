/** A memory that was exported as JSON, as the owner pastes it. */

import type { ImportPreview, MemoryImport } from '#common/api/memory.ts';
import { counted } from '#common/counted.ts';
import { fieldsOf } from '#common/loose-values.ts';

type MemoryPack = Pick<MemoryImport, 'facts' | 'episodes'>;

/** Null for what is no JSON. */
export function readPack(text: string): MemoryPack | null {
  try {
    const { facts, episodes } = fieldsOf(JSON.parse(text));
    return {
      ...(Array.isArray(facts) && { facts }),
      ...(Array.isArray(episodes) && { episodes }),
    };
  } catch {
    return null;
  }
}

/** "0 new, 0 changed, 12 the same, 3 episodes". */
export function describePreview({ summary }: ImportPreview): string {
  const { factsToInsert, factsToUpdate, factsUnchanged, episodesToInsert } = summary;
  const facts = `${factsToInsert} new, ${factsToUpdate} changed, ${factsUnchanged} the same`;
  return `${facts}, ${counted(episodesToInsert, 'new episode')}`;
}
