/** What the core API does for the owner's posts. */

import { Hono } from 'hono';
import { ok, type ServerEnv } from '#server/http.ts';
import { mediaRoutes } from './media-library.ts';
import { postRoutes } from './posts.ts';

export const socialRoutes = (mediaFolder: string) =>
  new Hono<ServerEnv>()
    .route('/', postRoutes(mediaFolder))
    .route('/', mediaRoutes(mediaFolder))
    // The hosted service alone writes and illustrates posts by itself.
    .get('/automations', (c) => ok(c, []));
