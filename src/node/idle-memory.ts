/**
 * Gives memory back while a process waits. Starting, an import or a long answer leaves garbage that
 * would otherwise lie there until the next busy time.
 */

import { performance } from 'node:perf_hooks';
import { getHeapStatistics, setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

type Collect = (how: { type: 'major'; flavor: 'last-resort' }) => void;

const LOOK_MS = 1000;

/** Busy for a smaller part of the time than this, a process only waits. */
const QUIET = 0.1;

/** Less isn't worth the pause, which somebody might just then notice. */
const WORTH_BYTES = 16 * 1024 * 1024;

export function giveIdleMemoryBack(): void {
  setFlagsFromString('--expose-gc');
  const collect: Collect = runInNewContext('gc');
  // What an earlier run has compiled is good only for the same flags.
  setFlagsFromString('--no-expose-gc');
  const heapSize = () => getHeapStatistics().total_heap_size;
  let needed = 0;
  let before = performance.eventLoopUtilization();
  const look = () => {
    const now = performance.eventLoopUtilization();
    const { utilization } = performance.eventLoopUtilization(now, before);
    before = now;
    if (utilization > QUIET || heapSize() < needed + WORTH_BYTES) return;
    // Only this one also shrinks the heap.
    collect({ type: 'major', flavor: 'last-resort' });
    needed = heapSize();
  };
  setInterval(look, LOOK_MS).unref();
}
