import { errorMessage } from '#common/error-message.ts';

/** Why a request got no answer: `fetch` itself only says that it failed, and keeps the reason inside. */
export function requestFailure(error: unknown): string {
  if (error instanceof Error && error.name === 'TimeoutError') {
    return 'The server took too long to answer.';
  }
  const cause = error instanceof Error ? error.cause : undefined;
  if (!(cause instanceof Error)) return errorMessage(error);
  const { code } = cause as NodeJS.ErrnoException;
  return cause.message || code || errorMessage(error);
}
