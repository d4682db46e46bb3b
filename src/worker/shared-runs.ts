/** Calls that come while a run is under way share the next one, which sees everything that made them ask. */
export function sharedRuns<Result>(run: () => Promise<Result>): () => Promise<Result> {
  let current: Promise<Result> | null = null;
  let next: Promise<Result> | null = null;

  function start(): Promise<Result> {
    next = null;
    const started = run().finally(() => {
      if (!next) current = null;
    });
    current = started;
    return started;
  }
  return () => {
    if (!current) return start();
    next ??= current.then(start, start);
    return next;
  };
}
