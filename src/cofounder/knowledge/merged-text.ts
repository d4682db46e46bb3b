/** Two write in one document at once: what one of them changed goes into what the other made of it. */

import { applyPatch, structuredPatch } from 'diff';

/** More would call changes of neighbouring lines a conflict. */
const CONTEXT_LINES = 1;

/** Where both have changed the same lines, `text` stands as it is. */
export function mergedText({
  text,
  base,
  stored,
}: {
  text: string;
  /** What `text` was made from. */
  base: string;
  /** What others have made of `base` since. */
  stored: string;
}): string {
  if (stored === base || stored === text) return text;
  const context = { context: CONTEXT_LINES };
  const changes = structuredPatch('', '', base, text, undefined, undefined, context);
  const merged = applyPatch(stored, changes);
  return merged === false ? text : merged;
}
