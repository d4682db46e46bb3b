/** Hands a page's call on to the worker, which asks for its own token instead of the user's sign-in. */

import { request as startRequest } from 'node:http';
import type { ApiProxyResult, AuthenticatedRequest } from '#bridge/hosted-service.ts';
import { sumOf } from '#common/figures.ts';
import { parseBody } from '#main/account/hosted-api.ts';
import { handOn, unreadIn, withUnread } from '#node/unread-json.ts';
import type { RunningWorker } from './worker-process.ts';

/** From here on parsing it would hold up the other pages. */
const LARGE_BYTES = 200_000;

export async function forwardRequest(
  { url, token, tokenHeader }: RunningWorker,
  request: AuthenticatedRequest,
): Promise<ApiProxyResult> {
  const { method, path } = request;
  const body = method.toUpperCase() === 'GET' ? [] : bodyOf(request);
  const headers = {
    Accept: 'application/json',
    [tokenHeader]: token,
    ...(body.length > 0 && {
      'Content-Type': 'application/json',
      // Nobody adds it to a deletion, and what follows that would be taken for another request.
      'Content-Length': String(sizeOf(body)),
    }),
  };
  const address = new URL(`${url}${path.startsWith('/') ? '' : '/'}${path}`);
  const reply = await send(address, { method, headers }, body).catch((cause) => {
    throw new Error('The local co-founder stopped before it answered. Please try again.', {
      cause,
    });
  });
  const { status, pieces } = reply;
  const ok = status >= 200 && status < 300;
  if (sizeOf(pieces) > LARGE_BYTES) {
    return withUnread({ ok, status }, 'data', pieces);
  }
  const data = parseBody(Buffer.concat(pieces).toString('utf8'));
  if (data === undefined) {
    throw new Error(`The local co-founder's answer (${status}) could not be read.`);
  }
  return { ok, status, data };
}

const sizeOf = (pieces: readonly Buffer[]) => sumOf(pieces.map(({ length }) => length));

function bodyOf(request: AuthenticatedRequest): readonly Buffer[] {
  const unread = unreadIn(request);
  if (unread) return unread.pieces;
  return request.body === undefined ? [] : [Buffer.from(JSON.stringify(request.body))];
}

/** Without the time limit that `fetch` has: an answer may take the model many steps, and minutes. */
function send(
  address: URL,
  options: { method: string; headers: Record<string, string> },
  body: readonly Buffer[],
): Promise<{ status: number; pieces: Buffer[] }> {
  return new Promise((resolve, reject) => {
    const request = startRequest(address, options, async (response) => {
      try {
        const pieces = await response.toArray();
        resolve({ status: response.statusCode ?? 0, pieces });
      } catch (error) {
        reject(error);
      }
    });
    request.on('error', reject);
    handOn(body, (piece) => request.write(piece)).then(() => request.end(), reject);
  });
}
