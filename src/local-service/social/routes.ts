/** What the core API does for the owner's posts, and for the accounts on which they appear. */

import { Hono } from 'hono';
import {
  socialAccountRoutes,
  socialAutomationListRoute,
  socialMediaRoutes,
  socialPostRoutes,
} from '#common/api/social.ts';
import { area, serve } from '#server/api/area.ts';
import { outsideErrorHandler } from '#server/api/errors.ts';
import { ok, type ServerEnv } from '#server/http.ts';
import { accounts } from './accounts.ts';
import { mediaHandlers, takeUpload } from './media-library.ts';
import { postHandlers } from './posts.ts';

export function socialRoutes(mediaFolder: string): Hono<ServerEnv> {
  const app = new Hono<ServerEnv>();
  app.post('/social/media/upload', takeUpload(mediaFolder));
  serve(app, [
    ...area(socialPostRoutes, async () => postHandlers(mediaFolder)),
    ...area(socialMediaRoutes, async () => mediaHandlers(mediaFolder)),
    ...area(socialAccountRoutes, async () => accounts),
    ...area(socialAutomationListRoute, async () => ({ listAutomations: (c) => ok(c, []) })),
  ]);
  return app.onError(outsideErrorHandler);
}
