/** What the core API does with the owner's accounts elsewhere. */

import { Hono } from 'hono';
import { outsideErrorHandler } from '#server/api/errors.ts';
import type { ServerEnv } from '#server/http.ts';
import { adsSignInRoutes } from './ads-sign-in.ts';
import { metaAdsRoutes } from './meta-ads.ts';
import { tiktokAdsRoutes } from './tiktok-ads.ts';

export const connectRoutes = new Hono<ServerEnv>()
  .route('/', adsSignInRoutes)
  .route('/meta-ads', metaAdsRoutes)
  .route('/tiktok-ads', tiktokAdsRoutes)
  .onError(outsideErrorHandler);
