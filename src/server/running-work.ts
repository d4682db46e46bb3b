/** Work that a process must not leave half done: whoever closes it waits a moment. */

import { within } from '#common/within.ts';

const running = new Set<Promise<unknown>>();

export function finishing<Result>(work: Promise<Result>): Promise<Result> {
  running.add(work);
  const forget = () => running.delete(work);
  work.then(forget, forget);
  return work;
}

export async function runningWorkDone(maxMs: number): Promise<void> {
  if (running.size === 0) return;
  await within(maxMs, Promise.allSettled(running));
}
