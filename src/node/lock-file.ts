/** Locks between processes. The system takes one back when its process ends, however it ends. */

import { mkdirSync, truncateSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';

/** Returns what gives the lock back, or null while another holder has it. */
export function takeLock(file: string): (() => void) | null {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const lock = new DatabaseSync(file);
  try {
    lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
    return () => lock.close();
  } catch (error) {
    lock.close();
    if (/locked/.test(String(error))) return null;
    if (!/not a database/.test(String(error))) throw error;
    // Damaged. It holds nothing, and in its place another file could be locked twice.
    truncateSync(file);
    return takeLock(file);
  }
}

/** Asks again until the lock is free; null when it still isn't after `patienceMs`. */
export async function waitForLock(file: string, patienceMs: number): Promise<(() => void) | null> {
  for (const start = performance.now(); ; ) {
    const release = takeLock(file);
    if (release || performance.now() - start >= patienceMs) return release;
    await wait(100);
  }
}
