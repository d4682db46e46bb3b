/** What every HTTP server here shares: whom a request acts for, its JSON body and the reply envelope. */

import type { Context, MiddlewareHandler } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { Page } from '#common/api/route.ts';
import type { WorkspaceContext } from './auth/workspace.ts';

export type RequestUser = { id: string; email: string };

export type ServerEnv = {
  Variables: {
    /** The owner whose data the request reads and writes. */
    orvantaWebUser: RequestUser;
    /** Who called: the owner, or a member of the owner's workspace. */
    actor: RequestUser;
    workspace: WorkspaceContext;
    /** Set by `jsonBody`; a request without a JSON body has an empty record. */
    body: Record<string, unknown>;
    /** The same body as it came, for signatures over it. */
    rawBody: Uint8Array;
  };
};

export type ServerContext = Context<ServerEnv>;

declare const answered: unique symbol;

/** A response with this data; a refusal has none, and stands for any. */
export type Reply<Data> = Response & { readonly [answered]: Data };

export const ok = <Data>(c: Context, data: Data, status: ContentfulStatusCode = 200) =>
  c.json({ data: data ?? null }, status) as Response as Reply<Data>;

/** Some rows of a list, with how many there are in all. */
export const okPage = <Row>(c: Context, { data, meta }: Page<Row>) =>
  c.json({ data, meta }) as Response as Reply<Page<Row>>;

export function error(
  c: Context,
  code: string,
  message: string,
  status: ContentfulStatusCode,
  details?: object,
): Reply<never> {
  return c.json({ error: { code, message, details } }, status) as Response as Reply<never>;
}

const JSON_TYPE = /^application\/json\s*(?:;|$)/i;

/** Reads JSON bodies before any handler runs; one that can't be read raises with its status. */
export function jsonBody(maxBytes: number): MiddlewareHandler<ServerEnv> {
  const limit = bodyLimit({ maxSize: maxBytes, onError: refuseTooLarge });
  return async (c, next) => {
    c.set('body', {});
    c.set('rawBody', new Uint8Array());
    if (JSON_TYPE.test(c.req.header('content-type') ?? '')) {
      await limit(c, async () => {
        const bytes = await c.req.bytes();
        c.set('rawBody', bytes);
        if (bytes.length > 0) c.set('body', parseBody(new TextDecoder().decode(bytes)));
      });
    }
    await next();
  };
}

function refuseTooLarge(): never {
  throw Object.assign(new Error('The request body is too large.'), {
    status: 413,
    code: 'BODY_TOO_LARGE',
  });
}

function parseBody(text: string): Record<string, unknown> {
  const parsed = parseJson(text);
  if (typeof parsed === 'object' && parsed !== null) return parsed as Record<string, unknown>;
  throw Object.assign(new SyntaxError('The request body is not valid JSON.'), {
    status: 400,
    body: text,
  });
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
