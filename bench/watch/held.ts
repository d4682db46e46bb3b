/**
 * Loaded into the application's main process ahead of its own program: prints how long that process was busy
 * without a pause, whenever it was for long. Pages wait for as long.
 */

const LONG_MS = 10;
/** Anything else that waits has its turn as soon. */
const TICK_MS = 1;
const MARK = 'busy without a pause: ';

/** In ms of processor time, which a busy machine changes least. */
export type Held = { ms: number; at: number };

export const heldOf = (output: string): Held[] =>
  output.split('\n').flatMap((line) => {
    const place = line.indexOf(MARK);
    return place < 0 ? [] : [JSON.parse(line.slice(place + MARK.length))];
  });

function watch(): void {
  let before = process.threadCpuUsage();
  const tick = () => {
    const { user, system } = process.threadCpuUsage(before);
    const held: Held = { ms: (user + system) / 1000, at: Date.now() };
    if (held.ms >= LONG_MS) console.log(`${MARK}${JSON.stringify(held)}`);
    before = process.threadCpuUsage();
  };
  setInterval(tick, TICK_MS).unref();
}

if (process.argv[1]?.endsWith('main/app/start.ts')) {
  // Its workers may compute for as long as they like.
  delete process.env.NODE_OPTIONS;
  watch();
}
