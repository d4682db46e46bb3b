/** How an API answers when something fails. */

import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { DatabaseError } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import { ServiceError } from '#common/service-error.ts';
import { createLogger } from '#node/logger.ts';
import { error, type Reply } from '#server/http.ts';
import { JobRunnerError } from '#server/jobs.ts';

const log = createLogger('API Error');

/** Members by which a failure says how it wants to be answered. */
type Failure = Error & {
  status?: number;
  statusCode?: number;
  code?: string;
  rcType?: string;
  body?: unknown;
};

/** For whatever escapes a handler. What nobody expected stays in the log. */
export function errorHandler(failure: Failure, c: Context): Response {
  if (failure instanceof SyntaxError && 'body' in failure && /json/i.test(failure.message)) {
    return error(
      c,
      'INVALID_JSON_BODY',
      'Malformed JSON body. Send valid JSON (use JSON.stringify on the client).',
      400,
    );
  }
  if (failure instanceof DatabaseError) {
    log.error(`${c.req.method} ${c.req.path}`, { error: failure });
    return error(c, 'DB_ERROR', failure.message, 500);
  }
  const status = failure.status ?? failure.statusCode ?? 500;
  const code = String(failure.code ?? failure.rcType ?? 'INTERNAL_ERROR');
  if (status === 500) {
    const { stack, cause } = failure;
    log.error(`${c.req.method} ${c.req.path}`, { error: failure, code, stack, cause });
    return error(c, code, 'Internal server error', 500);
  }
  return error(c, code, failure.message || 'Unknown error', status as ContentfulStatusCode);
}

/** The same for what asks outside services; a service that refuses its key has nothing against the caller's own. */
export function outsideErrorHandler(failure: Failure, c: Context): Response {
  if (!(failure instanceof ServiceError)) return errorHandler(failure, c);
  const status = failure.kind === 'rejected' ? 400 : 502;
  return error(c, failure.code, failure.message, status, { kind: failure.kind });
}

/** Answers for background work that didn't start; `prefix` says which, such as "Failed to trigger run". */
export function sendJobError(c: Context, failure: unknown, prefix: string): Reply<never> {
  if (failure instanceof JobRunnerError && failure.code === 'NOT_CONFIGURED') {
    const message = 'Co-founder Trigger.dev integration is not configured.';
    return error(c, 'NOT_CONFIGURED', message, 503);
  }
  return error(c, 'TRIGGER_ERROR', `${prefix}: ${errorMessage(failure)}`, 502);
}
