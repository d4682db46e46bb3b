/** Hands a page's call on to the worker, which asks for its own token instead of the user's sign-in. */

import { request as startRequest } from 'node:http';
import type { ApiProxyResult, AuthenticatedRequest } from '#bridge/hosted-service.ts';
import { parseBody } from '#main/account/hosted-api.ts';
import type { RunningWorker } from './worker-process.ts';

export async function forwardRequest(
  { url, token, tokenHeader }: RunningWorker,
  { method, path, body }: AuthenticatedRequest,
): Promise<ApiProxyResult> {
  const text =
    body !== undefined && method.toUpperCase() !== 'GET' ? JSON.stringify(body) : undefined;
  const headers = {
    Accept: 'application/json',
    [tokenHeader]: token,
    ...(text !== undefined && {
      'Content-Type': 'application/json',
      // Nobody adds it to a deletion, and what follows that would be taken for another request.
      'Content-Length': String(Buffer.byteLength(text)),
    }),
  };
  const address = new URL(`${url}${path.startsWith('/') ? '' : '/'}${path}`);
  const reply = await send(address, { method, headers }, text).catch((cause) => {
    throw new Error('The local co-founder stopped before it answered. Please try again.', {
      cause,
    });
  });
  const { status } = reply;
  const data = parseBody(reply.text);
  if (data === undefined) {
    throw new Error(`The local co-founder's answer (${status}) could not be read.`);
  }
  return { ok: status >= 200 && status < 300, status, data };
}

/** Without the time limit that `fetch` has: an answer may take the model many steps, and minutes. */
function send(
  address: URL,
  options: { method: string; headers: Record<string, string> },
  body: string | undefined,
): Promise<{ status: number; text: string }> {
  return new Promise((resolve, reject) => {
    const request = startRequest(address, options, async (response) => {
      try {
        const text = Buffer.concat(await response.toArray()).toString('utf8');
        resolve({ status: response.statusCode ?? 0, text });
      } catch (error) {
        reject(error);
      }
    });
    request.on('error', reject);
    request.end(body);
  });
}
