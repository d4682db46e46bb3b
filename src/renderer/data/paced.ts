/** Dozens of jobs may end at once, and after each a page reads all that it shows again. */
const PAUSE_MS = 3000;

/** Runs at once, and then again after a pause if it was called meanwhile, however often. */
export function paced(run: () => void): () => void {
  let isResting = false;
  let isWanted = false;
  const call = () => {
    isWanted = isResting;
    if (isResting) return;
    isResting = true;
    setTimeout(() => {
      isResting = false;
      if (isWanted) call();
    }, PAUSE_MS);
    run();
  };
  return call;
}
