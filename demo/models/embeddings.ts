/** Vectors of texts: the more words two texts share, the closer they lie. */

import { noise } from '../noise.ts';

const DIMENSIONS = 1536;

export function embed(text: string, dimensions = DIMENSIONS): number[] {
  const vector = new Float64Array(dimensions);
  for (const word of text.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu) ?? ['']) {
    // A few places for each word, so that different words seldom meet.
    for (let place = 0; place < 8; place += 1) {
      const index = Math.floor(noise(`${word} ${place}`) * dimensions);
      vector[index] = (vector[index] ?? 0) + noise(`${place} ${word}`) - 0.5;
    }
  }
  const length = Math.hypot(...vector) || 1;
  return [...vector].map((value) => value / length);
}
