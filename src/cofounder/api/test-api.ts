/** The co-founder's API as a page would call it, for tests. */

import { Hono } from 'hono';
import type { WorkspaceRole } from '#common/workspace-roles.ts';
import { errorHandler } from '#server/api/errors.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { registerCofounderRoutes } from './routes.ts';

const MAX_BODY_BYTES = 10_000_000;

export function testApi(ownerEmail: string) {
  /** Who calls; a test may change all of it. */
  const caller = {
    email: ownerEmail,
    /** The apps of the caller's seat; null for all. */
    seat: null as string[] | null,
    role: 'owner' as WorkspaceRole,
  };
  const app = new Hono<ServerEnv>();
  app.use(jsonBody(MAX_BODY_BYTES));
  registerCofounderRoutes(app, async (c, next) => {
    c.set('orvantaWebUser', { id: 'user', email: caller.email });
    c.set('workspace', { role: caller.role, storeAppIds: caller.seat } as WorkspaceContext);
    await next();
  });
  app.onError(errorHandler);

  /** The reply's data, or its status with what was wrong. */
  async function call(method: string, path: string, body?: object, more: HeadersInit = {}) {
    const headers = { 'Content-Type': 'application/json', ...more };
    const init = { method, headers, ...(body && { body: JSON.stringify(body) }) };
    const reply = await app.request(`/cofounder${path}`, init);
    const { data, error } = await reply.json();
    return error ? { status: reply.status, ...error } : data;
  }
  /** A page of it, as a browser that nobody is signed in with gets it. */
  async function open(path: string, method = 'GET') {
    const reply = await app.request(`/cofounder${path}`, { method });
    const text = (await reply.text()).replace(/<style>.*<\/style>/s, '');
    return { status: reply.status, location: reply.headers.get('location'), text };
  }
  return { call, open, caller };
}
