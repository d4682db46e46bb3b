/** Chance that repeats: the same key always gives the same number. */

/** From 0 up to but without 1. */
export function noise(key: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < key.length; at += 1) {
    hash = Math.imul(hash ^ key.charCodeAt(at), 0x01000193);
  }
  // Neighbouring keys differ in their last letters only: mix until that shows everywhere.
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
}

export function between(low: number, high: number, key: string): number {
  return low + (high - low) * noise(key);
}

/** A whole number around the expected one. */
export function count(expected: number, key: string): number {
  return Math.round(expected * between(0.8, 1.2, key));
}
