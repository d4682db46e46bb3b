/** What the web API's handlers read from a request alike. */

import type { Context } from 'hono';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { error } from '#server/http.ts';
import { findOwnerApp, loadAppsOfUser, type OwnerApp } from '#server/owner-apps.ts';

export type WebApiEnv = { Variables: { userId: string } };
export type WebApiContext = Context<WebApiEnv>;

/** Empty for a body that is no record. */
export const bodyOf = async (c: WebApiContext): Promise<LooseRecord> =>
  asRecord(await c.req.json().catch(() => null)) ?? {};

export const notFound = (c: WebApiContext, what: string): Response =>
  error(c, 'NOT_FOUND', `${what} not found`, 404);

/** Answers for the app that the path names, when it is one of the user's. */
export const ofApp =
  (answer: (c: WebApiContext, app: OwnerApp) => Promise<Response>) =>
  async (c: WebApiContext): Promise<Response> => {
    const apps = await loadAppsOfUser(c.get('userId'));
    const app = findOwnerApp(apps, c.req.param('app') ?? '');
    return app ? answer(c, app) : notFound(c, 'App');
  };
