/**
 * Gives memory back while a process waits. Starting, an import or a long answer leaves garbage that
 * would otherwise lie there until the next busy time.
 */

import { performance } from 'node:perf_hooks';
import { getHeapStatistics, setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

type Collect = (how: { type: 'major'; execution: 'async' }) => Promise<void>;

const LOOK_MS = 1000;

/** Busy for a smaller part of the time than this, a process only waits. */
const QUIET = 0.1;

const WORTH_BYTES = 16 * 1024 * 1024;

/** Only the second one shrinks the part where new things begin. Each takes some ms, the most thorough one 50. */
const ROUNDS = 2;

export function giveIdleMemoryBack(): void {
  setFlagsFromString('--expose-gc');
  const collect: Collect = runInNewContext('gc');
  // What an earlier run has compiled is good only for the same flags.
  setFlagsFromString('--no-expose-gc');
  const heapSize = () => getHeapStatistics().total_heap_size;
  let needed = 0;
  let roundsLeft = 0;
  let before = performance.eventLoopUtilization();
  const look = async () => {
    const now = performance.eventLoopUtilization();
    const { utilization } = performance.eventLoopUtilization(now, before);
    before = now;
    if (utilization > QUIET) return;
    if (heapSize() >= needed + WORTH_BYTES) roundsLeft = ROUNDS;
    if (roundsLeft === 0) return;
    roundsLeft -= 1;
    await collect({ type: 'major', execution: 'async' });
    needed = heapSize();
  };
  setInterval(look, LOOK_MS).unref();
}
