import { cx } from './cx.ts';
import { getErrorMessage, InlineError } from './states.tsx';

type FailureProps = {
  error: unknown;
  /** Stands before the reason, such as "Couldn't save the goal". */
  what?: string;
  /** In place of a reason that has no words. */
  otherwise?: string;
  className?: string;
};

/** Why something that the user did has failed, if it has: stands where it was done. */
export function Failure({ error, what, otherwise, className }: FailureProps) {
  if (!error) return null;
  const parts = [what, getErrorMessage(error) ?? otherwise].filter(Boolean);
  return (
    <InlineError className={cx('justify-start', className)}>
      {parts.join(': ') || 'This did not work.'}
    </InlineError>
  );
}

/** What the last of several changes failed with, if it did: an earlier failure has been seen by then. */
export const latestError = (
  ...changes: readonly { error: Error | null; submittedAt: number }[]
): Error | null | undefined =>
  changes.toSorted((one, other) => other.submittedAt - one.submittedAt)[0]?.error;
