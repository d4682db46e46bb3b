import type { UseMutationResult } from '@tanstack/react-query';
import { InlineError } from '#renderer/ui/states.tsx';

type FailedChangeProps = {
  /** As it stands within a sentence. */
  what: string;
  changes: readonly Pick<UseMutationResult, 'error' | 'submittedAt'>[];
};

/** Why the last of several changes failed, if it did: an earlier failure has been seen by then. */
export function FailedChange({ what, changes }: FailedChangeProps) {
  const { error } = changes.reduce((one, other) =>
    other.submittedAt > one.submittedAt ? other : one,
  );
  if (!error) return null;
  return (
    <InlineError className="justify-start">
      Couldn't change {what}: {error.message}
    </InlineError>
  );
}
