/** What the core API does with the owner's accounts elsewhere. */

import { Hono } from 'hono';
import { ServiceError } from '#common/service-error.ts';
import { errorHandler } from '#server/api/errors.ts';
import { error, type ServerEnv } from '#server/http.ts';
import { socialAccountRoutes } from '../social/accounts.ts';
import { adsSignInRoutes } from './ads-sign-in.ts';
import { localizationRoutes } from './localizations.ts';
import { metaAdsRoutes } from './meta-ads.ts';
import { tiktokAdsRoutes } from './tiktok-ads.ts';

export const connectRoutes = new Hono<ServerEnv>()
  .route('/', adsSignInRoutes)
  .route('/localizations', localizationRoutes)
  .route('/meta-ads', metaAdsRoutes)
  .route('/tiktok-ads', tiktokAdsRoutes)
  .route('/social', socialAccountRoutes)
  .onError((failure, c) => {
    if (!(failure instanceof ServiceError)) return errorHandler(failure, c);
    // A service that refuses its key has nothing against the caller's own.
    const status = failure.kind === 'rejected' ? 400 : 502;
    return error(c, failure.code, failure.message, status, { kind: failure.kind });
  });
