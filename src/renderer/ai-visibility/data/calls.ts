/** The AI visibility API, whoever answers it. */

import { ApiError } from '#renderer/data/api/error.ts';
import { fetchAiVisibility, sendAiVisibility } from '#renderer/data/hosted-api/calls.ts';

/** Every failure comes as one of these; screens show its message. */
export class AiVisibilityError extends Error {
  override readonly name = 'AiVisibilityError';
  readonly code: string;
  readonly status: number;

  constructor(cause: unknown) {
    super(cause instanceof Error ? cause.message : 'Request failed', { cause });
    const { status = 500, code = 'UPSTREAM_ERROR' } = cause instanceof ApiError ? cause : {};
    this.status = status;
    this.code = code;
  }
}

const fail = (cause: unknown): never => {
  throw new AiVisibilityError(cause);
};

export const apiGet = <Reply>(path: string): Promise<Reply> =>
  fetchAiVisibility<Reply>(path).catch(fail);

export const apiSend = <Reply>(
  method: 'POST' | 'PUT' | 'PATCH',
  path: string,
  body?: object,
): Promise<Reply> => sendAiVisibility<Reply>(method, path, body).catch(fail);
