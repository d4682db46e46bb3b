/** An orderly end: every step gets its time, and a second Ctrl-C cuts them short. */

import { createLogger } from '#node/logger.ts';

const log = createLogger('quit');

const STEP_MS = 5000;

export type QuitStep = { name: string; run: () => unknown };
export type Quit = () => Promise<void>;

/** `steps` is asked when the application quits, so it names what exists by then. */
export function quitWith(steps: () => QuitStep[]): Quit {
  let quitting: Promise<void> | null = null;
  const quit: Quit = () => {
    quitting ??= runSteps(steps()).then(() => process.exit());
    return quitting;
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (quitting && signal === 'SIGINT') process.exit(130);
      quit();
    });
  }
  return quit;
}

async function runSteps(steps: readonly QuitStep[], limitMs = STEP_MS): Promise<void> {
  for (const { name, run } of steps) {
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<'late'>((resolve) => {
      timer = setTimeout(() => resolve('late'), limitMs);
    });
    try {
      if ((await Promise.race([run(), limit])) === 'late') log.warn(`${name} took too long`);
    } catch (error) {
      log.error(`${name} failed`, error);
    } finally {
      clearTimeout(timer);
    }
  }
}
