/** What the core API does with the owner's accounts elsewhere. */

import { Hono } from 'hono';
import { adsSignInRoutes, metaAdsRoutes, tiktokAdsRoutes } from '#common/api/ad-networks.ts';
import { storeTextRoutes } from '#common/api/store-texts.ts';
import { area, serve } from '#server/api/area.ts';
import { outsideErrorHandler } from '#server/api/errors.ts';
import type { ServerEnv } from '#server/http.ts';
import { adsSignIn } from './ads-sign-in.ts';
import { storeTexts } from './localizations.ts';
import { metaAds } from './meta-ads.ts';
import { tiktokAds } from './tiktok-ads.ts';

export const connectApi = new Hono<ServerEnv>().onError(outsideErrorHandler);
serve(connectApi, [
  ...area(adsSignInRoutes, async () => adsSignIn),
  ...area(metaAdsRoutes, async () => metaAds),
  ...area(tiktokAdsRoutes, async () => tiktokAds),
  ...area(storeTextRoutes, async () => storeTexts),
]);
