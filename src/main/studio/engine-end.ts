/** The end of the studio's engine: whatever waits or renders then stops, and writes nothing more. */

import { setTimeout as wait } from 'node:timers/promises';
import { closeUgcDb } from './ugc-database.ts';

const end = new AbortController();

/** Given to all that takes time. Its work goes on after the next start. */
export const engineEnd: AbortSignal = end.signal;

export function endEngine(): void {
  end.abort(new Error('The video studio has ended.'));
  closeUgcDb();
}

export const sleep = (ms: number): Promise<void> =>
  wait(ms, undefined, { signal: engineEnd, ref: false });
