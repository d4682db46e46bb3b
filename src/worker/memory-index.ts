/** Memories from before there was an index: they are brought into it a few at a time, so that questions go on. */

import { setTimeout as wait } from 'node:timers/promises';
import type { LocalDb } from '#server/database/connection.ts';
import { optional } from '#server/optional.ts';

const AT_ONCE = 20;
const PAUSE_MS = 100;

/** Returns what ends it; the next start goes on from there. */
export function startMemoryIndex(db: LocalDb): () => Promise<void> {
  let isStopped = false;
  const bringInAll = async () => {
    for (let hasBrought = false; !isStopped; hasBrought = true) {
      const { rows } = await db.query<{ found: boolean }>('select index_memories($1) as found', [
        AT_ONCE,
      ]);
      if (!rows[0]?.found) {
        // Searches would go on looking where the waiting ones were.
        if (hasBrought) await db.exec('analyze cofounder_memory_facts, cofounder_memory_episodes');
        return;
      }
      await wait(PAUSE_MS);
    }
  };
  const done = optional('memories in their index', undefined, bringInAll());
  return () => {
    isStopped = true;
    return done;
  };
}
