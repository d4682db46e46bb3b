/** A refresh token is good for one use, and several processes may want to renew a sign-in at once. */

import { setTimeout as wait } from 'node:timers/promises';

const PATIENCE_MS = 2000;
const PAUSE_MS = 100;

/** What a faster process stores, which takes it a moment; null when there was none. */
export async function renewedElsewhere<Stored>(
  read: () => Promise<Stored | null>,
  isRenewed: (stored: Stored) => boolean,
): Promise<Stored | null> {
  const end = Date.now() + PATIENCE_MS;
  while (Date.now() < end) {
    const stored = await read();
    if (!stored || isRenewed(stored)) return stored;
    await wait(PAUSE_MS);
  }
  return null;
}
