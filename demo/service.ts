/**
 * What every made-up outside service shares: a free port of its own, a record of what was asked, and
 * failures that a test orders in advance.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { type HttpBindings, serve } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import type { Hono } from 'hono';

export type Failure = {
  /** A part of `GET /path?query`; every request fails when left out. */
  on?: string;
  /** How many requests fail; one when left out. */
  times?: number;
  /** Answers with this status and the service's own form of an error. */
  status?: number;
  /** Seconds to wait, as `Retry-After`: 0 when left out, so that no test waits; null names none. */
  retryAfter?: number | null;
  /** Answers with this text in place of the service's own error, such as a proxy's HTML page. */
  body?: string;
  /** Answers late, then as usual unless something else is ordered too. */
  delayMs?: number;
  /** The connection breaks in the middle of the answer. */
  cut?: boolean;
  /** Gives the first of these answers again and again: pages that never advance. */
  repeat?: boolean;
};

export type DemoService = {
  address: string;
  fail: (failure: Failure) => void;
  /** Drops the failures that are still due, and answers at once what was to be answered late. */
  recover: () => void;
  /** Every request as `GET /path?query`, in order. */
  requests: string[];
  close: () => Promise<void>;
};

/** `errorBody` gives the service's own form of an error of that status. */
export async function startService<Env extends { Bindings: HttpBindings }>(
  app: Hono<Env>,
  errorBody: (status: number) => unknown,
): Promise<DemoService> {
  const requests: string[] = [];
  let failures: (Failure & { times: number; answer?: Response })[] = [];
  let delays = new AbortController();

  async function answer(request: Request, bindings: HttpBindings): Promise<Response> {
    const { pathname, search } = new URL(request.url);
    const asked = `${request.method} ${pathname}${search}`;
    requests.push(asked);
    const failure = failures.find((one) => one.times > 0 && asked.includes(one.on ?? ''));
    if (!failure) return app.fetch(request, bindings);
    failure.times -= 1;
    const { signal } = delays;
    if (failure.delayMs) await wait(failure.delayMs, null, { signal }).catch(() => undefined);
    if (failure.status) return refusal(failure, failure.status, errorBody);
    if (failure.repeat) {
      failure.answer ??= await app.fetch(request, bindings);
      return failure.answer.clone();
    }
    const response = await app.fetch(request, bindings);
    return failure.cut ? cutShort(response, bindings) : response;
  }

  const server = serve({
    fetch: (request, bindings) => answer(request, bindings as HttpBindings),
    hostname: '127.0.0.1',
    port: 0,
  });
  if (!server.listening) await new Promise((resolve) => server.once('listening', resolve));
  const place = server.address();
  return {
    address: `http://127.0.0.1:${typeof place === 'object' && place ? place.port : 0}`,
    fail: (failure) => failures.push({ ...failure, times: failure.times ?? 1 }),
    recover: () => {
      failures = [];
      delays.abort();
      delays = new AbortController();
    },
    requests,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        if ('closeAllConnections' in server) server.closeAllConnections();
      }),
  };
}

function refusal(
  failure: Failure,
  status: number,
  errorBody: (status: number) => unknown,
): Response {
  const headers = new Headers({
    'content-type': failure.body === undefined ? 'application/json' : 'text/html',
  });
  const { retryAfter = 0 } = failure;
  if (retryAfter !== null) headers.set('retry-after', String(retryAfter));
  return new Response(failure.body ?? JSON.stringify(errorBody(status)), { status, headers });
}

/** Promises the whole answer, sends half of it and hangs up. */
async function cutShort(response: Response, { outgoing }: HttpBindings): Promise<Response> {
  const bytes = Buffer.from(await response.arrayBuffer());
  outgoing.writeHead(response.status, { 'content-length': bytes.length + 1 });
  outgoing.write(bytes.subarray(0, Math.floor(bytes.length / 2)), () => outgoing.destroy());
  return RESPONSE_ALREADY_SENT;
}
