/** The end of the studio's engine: whatever waits or renders then stops, and writes nothing more. */

import { setTimeout as wait } from 'node:timers/promises';
import { closeUgcDb } from './ugc-database.ts';

const end = new AbortController();

/** Given to all that takes time. Its work goes on after the next start. */
export const engineEnd: AbortSignal = end.signal;

const orders = new Set<Promise<unknown>>();

/**
 * For what is paid for as soon as it is sent. It isn't cut off: whoever doesn't hear the answer would send
 * it, and pay, again after the next start. So `send` also keeps the answer.
 */
export async function order<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  engineEnd.throwIfAborted();
  const answer = send();
  orders.add(answer);
  try {
    return await answer;
  } finally {
    orders.delete(answer);
  }
}

export async function endEngine(): Promise<void> {
  end.abort(new Error('The video studio has ended.'));
  await Promise.allSettled(orders);
  closeUgcDb();
}

export const sleep = (ms: number): Promise<void> =>
  wait(ms, undefined, { signal: engineEnd, ref: false });
