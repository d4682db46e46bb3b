import { cx } from './cx.ts';
import { getErrorMessage, InlineError } from './states.tsx';

/** A change, such as a mutation, or whatever else can fail. */
type Attempt = { error: unknown; submittedAt?: number };

type FailureProps = {
  /** Of several the latest counts: an earlier failure has been seen by then. */
  of: Attempt | readonly Attempt[];
  /** Stands before the reason, such as "Couldn't save the goal". */
  what?: string;
  className?: string;
};

/** Why something that the user did has failed, if it has: stands where it was done. */
export function Failure({ of, what, className }: FailureProps) {
  const { error } = [of]
    .flat()
    .reduce((one, other) => ((other.submittedAt ?? 0) > (one.submittedAt ?? 0) ? other : one));
  if (!error) return null;
  const parts = [what, getErrorMessage(error)].filter(Boolean);
  return (
    <InlineError className={cx('justify-start', className)}>
      {parts.join(': ') || 'This did not work.'}
    </InlineError>
  );
}
