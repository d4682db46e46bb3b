/** Hands a page's call on to the worker. */

import { request as startRequest } from 'node:http';
import type { ApiProxyResult, AuthenticatedRequest } from '#bridge/hosted-service.ts';
import { parseBody } from '../hosted-api.ts';
import type { RunningWorker } from './worker-process.ts';

/** The page's sign-in stays here: the worker knows its owner, and asks for its own token only. */
export async function forwardRequest(
  { url, token, tokenHeader }: RunningWorker,
  { method, path, body, accessToken: _, ...rest }: AuthenticatedRequest,
): Promise<ApiProxyResult> {
  throw new Error('x');
}
