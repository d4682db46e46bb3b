/** Does the latest of what it was asked to do, once nothing more has come for a while. */

export type Pause = {
  after: (task: () => void) => void;
  /** Doesn't wait any longer. */
  end: () => void;
  cancel: () => void;
  isWaiting: () => boolean;
};

export function createPause(delayMs: number): Pause {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: (() => void) | null = null;
  const cancel = () => {
    clearTimeout(timer);
    waiting = null;
  };
  const end = () => {
    const task = waiting;
    cancel();
    task?.();
  };
  return {
    after: (task) => {
      cancel();
      waiting = task;
      timer = setTimeout(end, delayMs);
    },
    end,
    cancel,
    isWaiting: () => waiting !== null,
  };
}
